/*
 * Runs grep with the real ripgrep on a temporary folder that fills up as the test proceeds. Files
 * written earlier stay for later searches, so the order of the steps and the words in each file
 * matter: a new file that holds an earlier word can change a later expectation.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { grep } from './project-search.ts';

test('a match is shown and reached also far along its line, in the order of the files and whatever its quotation marks, spaces, line breaks and accents', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'search-'));
  // Whoever searches in a terminal, too, may have it look for whole words there.
  const settings = `${folder}.ripgreprc`;
  const find = async (query: string, caseSensitive = false) => {
    const { signal } = new AbortController();
    // The settings file would turn patterns into fixed text and whole words; the searches below
    // pass only if grep ignores it.
    const env = { ...process.env, RIPGREP_CONFIG_PATH: settings };
    return await grep(folder, { query, caseSensitive }, env, signal);
  };
  try {
    writeFileSync(settings, '--fixed-strings\n--word-regexp\n');
    // Ripgrep counts bytes, and each é takes two, so it reports the second match at 1007. The
    // expected 507 is 500 letters, a space and the six characters of `const `. The preview starts
    // 12 characters before the match.
    writeFileSync(join(folder, 'a.txt'), `  const total = 1;\n${'é'.repeat(500)} const total = 2;\n`);
    expect((await find('total')).locations).toEqual([
      { path: 'a.txt', line: 1, character: 8, preview: 'const total = 1;' },
      { path: 'a.txt', line: 2, character: 507, preview: `…${'é'.repeat(5)} const total = 2;` },
    ]);
    // Twelve names show that numbers are sorted by value: Chapter 2 comes before Chapter 10.
    const chapters = Array.from({ length: 12 }, (_, index) => `Chapter ${index + 1}.md`);
    for (const name of chapters) writeFileSync(join(folder, name), '“It’s only paper (50% of it).”');
    expect((await find(`"it's only paper (50% of it)."`)).locations?.map(({ path }) => path)).toEqual(chapters);
    writeFileSync(join(folder, 'days.txt'), "п'ятниця\nп’ятниця\nпʼятниця");
    for (const query of ["п'ят", 'пʼят'])
      expect((await find(query)).locations?.map(({ line }) => line)).toEqual([1, 2, 3]);
    // What is typed as a plain space holds a French line together, and a path may stand within quotation marks.
    writeFileSync(join(folder, 'prix.ts'), "import '../prix/thé.ts'; // Total\u00A0: 1\u202F234,50\u00A0€ + [2]");
    // Plain spaces must match the no-break spaces of the file, and the wide space must too. The
    // plus sign and brackets are taken literally.
    for (const query of ["'../prix/thé.ts'", 'Total : 1 234,50 € + [2]', 'Total\u3000:', '../prix/'])
      expect((await find(query)).locations?.map(({ path }) => path)).toEqual(['prix.ts']);
    // The second line holds the same words with each accent as a character of its own.
    writeFileSync(join(folder, 'menu.txt'), `Crème brûlée\n${'Crème brûlée'.normalize('NFD')}`);
    expect((await find('CRÈME')).locations?.map(({ line }) => line)).toEqual([1, 2]);
    // Many leave accents out, as everywhere else in the app.
    const letter = 'Отчёт: L’œuvre d’un élève, e\u0301te\u0301 １２\nأغُسطس';
    writeFileSync(join(folder, 'letter.txt'), letter);
    for (const query of ['отчет', "l'oeuvre d'un eleve, ete 12", 'اغسطس', 'ÉLÈVE', 'un élevé'])
      expect((await find(query)).locations, query).toMatchObject([{ path: 'letter.txt' }]);
    // Case-sensitive search asks for the exact accents as well.
    expect((await find('eleve', true)).locations).toEqual([]);
    // These 6,000 characters exceed the length up to which accents are left open, so the text is
    // sought as typed and must end without a match or an error.
    expect((await find('eleve '.repeat(1_000))).locations).toEqual([]);
    const paragraph = 'Nobody had seen the captain\r\n  weep before.\n\nThe end, the end';
    writeFileSync(join(folder, 'frost.md'), `The captain weeps.\n${paragraph}\n> of the\n> captain. Weep not.`);
    // The second match runs over a line break. It is reported where it begins, after the 16
    // characters of `Nobody had seen `, and its preview joins both lines with one space.
    expect((await find('The captain weep')).locations).toEqual([
      { path: 'frost.md', line: 1, character: 0, preview: 'The captain weeps.' },
      { path: 'frost.md', line: 2, character: 16, preview: '…dy had seen the captain weep before.' },
    ]);
    // The quotation sign that opens the next line does not interrupt the match.
    expect((await find('of the captain')).locations).toMatchObject([{ line: 6 }]);
    // An empty line separates paragraphs, and a match must not cross it.
    expect((await find('before. The end')).locations).toEqual([]);
    writeFileSync(join(folder, 'school.txt'), 'école');
    expect((await find('école'.normalize('NFD'))).locations?.map(({ path }) => path)).toEqual(['school.txt']);
    for (const [made, name] of [
      ['.github', 'ci.yml'],
      ['.venv', 'platform.py'],
    ] as const) {
      mkdirSync(join(folder, made));
      writeFileSync(join(folder, made, name), 'runs-on: ubuntu');
    }
    // About 2.4 million bytes, which is above the limit of the second, smaller search but within
    // reach of the first.
    writeFileSync(join(folder, 'log.csv'), `${'1,2\n'.repeat(600_000)}ubuntu`);
    expect((await find('ubuntu')).locations?.map(({ path }) => path)).toEqual(['.github/ci.yml', 'log.csv']);
    // Its one line is more than can be read, and hides nothing that smaller files hold.
    writeFileSync(join(folder, 'whole.json'), 'ubuntu'.padEnd(12_000_000));
    expect(await find('runs-on')).toMatchObject({ locations: [{ path: '.github/ci.yml' }], truncated: false });
    // The huge line overflows the output of the first search. The second skips files above 2
    // megabytes, which leaves out log.csv too.
    expect(await find('ubuntu')).toMatchObject({ locations: [{ path: '.github/ci.yml' }], upToMegabytes: 2 });
    for (const name of ['log.csv', 'whole.json']) rmSync(join(folder, name));
    // A file that is full of it says that there is more.
    for (const [lines, truncated] of [
      [20, false],
      [21, true],
    ] as const) {
      // Ripgrep is asked for 21 lines of a file and 20 are shown, so the twenty-first only sets
      // truncated.
      writeFileSync(join(folder, 'hedge.txt'), 'hedge\n'.repeat(lines));
      expect(await find('hedge')).toEqual({ locations: expect.toSatisfy((all) => all.length === 20), truncated });
    }
    // Each file has its own, however alike their names.
    for (const names of [
      ['Resume.txt', 'Résumé.txt'],
      ['page01.txt', 'page1.txt'],
    ]) {
      for (const name of names) writeFileSync(join(folder, name), `${names[0]}\n`.repeat(12));
      const { locations = [], truncated } = await find(names[0] ?? '');
      const paths = locations.map(({ path }) => path);
      // Both files hold the same 12 lines. The first 12 answers must come from one file: if the
      // two were mixed, the limit of 20 for each file would also count wrongly, as it compares
      // answers 20 places apart.
      expect([new Set(paths.slice(0, 12)).size, paths.length, truncated]).toEqual([1, 24, false]);
    }
  } finally {
    rmSync(folder, { recursive: true });
    // It lies beside the folder, out of the search, and so has to be removed by itself.
    rmSync(settings);
  }
});
