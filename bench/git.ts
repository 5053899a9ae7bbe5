// Git in a repository of 50,000 files and 20,000 commits, beside the same commands alone: node bench/git.ts
import { execFileSync } from 'node:child_process';
import { setTimeout as pause } from 'node:timers/promises';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { RunningApp, TestHome } from '../test/running-app.ts';
import { TestRepository } from '../test/support/git-repository.ts';
import { printFigures } from './figures.ts';
import { workClockOf } from './support/window.ts';

declare const api: PageApi;

const FILES = 50_000;
const COMMITS = 20_000;
const ROUNDS = 9;
/** Every line changes, so the patch has twice as many. */
const CHANGED_LINES = 5_000;
const LONG_FILES = ['long-1.ts', 'long-2.ts', 'long-3.ts', 'long-4.ts', 'long-5.ts'];

/**
 * File 1,234 becomes area-9/part-234/file-1234.ts. As 25 divides 1,000, a part lies in a single
 * area, which makes 1,000 folders of 50 files.
 */
const pathOf = (file: number): string => `area-${file % 25}/part-${file % 1_000}/file-${file}.ts`;
const longText = (name: string, factor: number): string =>
  Array.from({ length: CHANGED_LINES }, (_, line) => `const ${name.at(5)}_value${line} = ${line} * ${factor};\n`).join(
    '',
  );

function fill(repo: TestRepository): void {
  // fast-import expects the length in bytes. The length of a string is the same only for ASCII, so
  // texts with other characters would break the stream.
  const data = (text: string): string => `data ${text.length}\n${text}\n`;
  const file = (path: string, text: string): string => `M 644 inline ${path}\n${data(text)}`;
  // No parent is named, so fast-import puts each commit on top of the last one on the branch.
  // Their times rise by one second.
  const commit = (count: number): string =>
    `commit refs/heads/main\ncommitter B <b@example.invalid> ${1_700_000_000 + count} +0000\n${data(`Change ${count}`)}`;
  // The first commit brings all the files and the other 19,999 each rewrite a different one. A
  // file line belongs to the commit before it, so the order of the stream is its meaning.
  const stream = [
    commit(0),
    ...Array.from({ length: FILES }, (_, index) => file(pathOf(index), 'export {};\n')),
    ...LONG_FILES.map((name) => file(name, longText(name, 2))),
    file('.gitignore', '.tdl/\n'),
    ...Array.from({ length: COMMITS - 1 }, (_, index) => commit(index + 1) + file(pathOf(index), `// ${index}\n`)),
  ];
  execFileSync('git', ['fast-import', '--quiet'], { cwd: repo.path, input: stream.join('') });
  // fast-import writes objects and the branch but neither index nor files. This puts both in
  // place.
  repo.git('reset', '--hard', '--quiet');
}

using home = new TestHome();
const repo = TestRepository.create(home.makeFolder('project'));
fill(repo);
// Files as young as the index would be read again by every status.
await pause(1_100);
// Lets Git bring its index up to date, so that the first measured status does not have to.
repo.git('status');
// The second text is 40,000 lines of 22 bytes, 880,000 bytes in all, for the cut diff at the end.
repo.write({ 'a.txt': 'small\n', 'too-large.txt': 'one line of very many\n'.repeat(40_000) });
repo.write(Object.fromEntries(LONG_FILES.map((name) => [name, longText(name, 3)])));
await using app = await RunningApp.start(home, { dialogAnswers: [[repo.path]] });
const { page } = app;
await page.getByRole('button', { name: /^Open a folder/ }).click();
await page.getByRole('tab', { name: 'Git' }).waitFor();
const projectId = await page.evaluate(
  async () => (await api.invoke('thread:listRecent', { limit: 1 }))[0]?.projectId ?? '',
);
// The app lists and watches a project that was just opened.
await pause(5_000);

for (const [name, channel, args] of [
  [
    'status',
    'git:status',
    ['--no-optional-locks', 'status', '--porcelain=v1', '--branch', '--untracked-files=all', '-z'],
  ],
  ['first page of history', 'git:log', ['log', '--max-count=50', '--decorate']],
] as const) {
  // Git alone and the app take turns within a round, so a change in the machine's load meets both.
  // The figure alone includes the start of a Git process.
  const [alone, inApp]: [number[], number[]] = [[], []];
  for (let round = 0; round < ROUNDS; round += 1) {
    const began = performance.now();
    repo.git(...args);
    alone.push(performance.now() - began);
    const took = await page.evaluate(
      async ([call, project]) => {
        const asked = performance.now();
        await api.invoke(call, project);
        return performance.now() - asked;
      },
      [channel, projectId] as const,
    );
    inApp.push(took);
  }
  printFigures(`${name}, git alone`, alone);
  printFigures(`${name}, in the page`, inApp);
}

await page.getByRole('tab', { name: 'Git' }).click();
// A small diff is opened first, so that the timed ones do not include the first opening of the
// panel.
await page.getByTitle('a.txt', { exact: true }).click();
const diff = page.getByRole('region', { name: 'Changes of the file' });
await diff.getByText('small').waitFor();
const worked = await workClockOf(page);
const [drawn, work]: [number[], number[]] = [[], []];
for (const name of LONG_FILES) {
  const before = await worked();
  const took = await page.getByTitle(name, { exact: true }).evaluate(
    async (line: HTMLElement, words) => {
      const began = performance.now();
      line.click();
      // Looks once a frame until an added line is visible and holds this file's own words.
      // Visibility alone would not do, because the diff of the file before may still be on the
      // screen.
      while (
        !document.querySelector('.diff .add')?.checkVisibility({ visibilityProperty: true }) ||
        !document.querySelector('.diff .add')?.textContent.includes(words)
      ) {
        await new Promise(requestAnimationFrame);
      }
      return performance.now() - began;
    },
    `${name.at(5)}_value`,
  );
  drawn.push(took);
  work.push((await worked()) - before);
  // Work that trails behind a diff can end here, before the next round reads its starting value.
  await pause(500);
}
printFigures('a diff of 10,000 lines on the screen', drawn);
printFigures("  the page's work for it", work);
// Not timed. It waits for the notice that the diff was cut and prints it, so a run without the
// notice fails instead of passing silently.
await page.getByTitle('too-large.txt', { exact: true }).click();
console.log(await page.getByText('This diff was cut').textContent());
