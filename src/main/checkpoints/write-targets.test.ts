/*
 * Checks what write-targets.ts reads out of a tool call's input against what such a call really
 * changes. For shell commands the expected answer is not written down: bash runs the command in a
 * throwaway folder, and the files that differ afterwards must equal the names derived from the
 * text alone. Both sides start from the same list of files, so a pattern can match the same names
 * in either. The later tests state their answers by hand, for scripts, git, patches, editor tools,
 * unreadable commands, path text and the record kept of a call.
 */
import { spawnSync } from 'node:child_process';
import { globSync, lstatSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { changedPathsFromTool, fileChangeSource, projectRelativePath, toolWriteTargets } from './write-targets.ts';

const FILES = ['a.txt', 'b.txt', 'c d.txt', 'web/a.txt', 'web/src/-x.txt', 'web/src/app.txt'];

/**
 * Holds just the fields that the reader takes. The status matters to `changedPathsFromTool` and
 * `fileChangeSource`; `toolWriteTargets` ignores it.
 */
const part = (
  tool: string,
  input: Record<string, unknown>,
  status: 'completed' | 'running' | 'aborted' = 'completed',
) => ({
  id: 'part',
  messageID: 'message',
  callID: 'call',
  tool,
  state: { status, input },
});

/** What a command really writes in a folder with some files. */
function run(command: string, folder = ''): string[] {
  const project = mkdtempSync(join(tmpdir(), 'writes-'));
  try {
    for (const file of FILES) {
      // `..` after the file's name yields its parent folder, and `recursive` accepts one that an
      // earlier file already made.
      mkdirSync(join(project, file, '..'), { recursive: true });
      // Each file holds its own path, so one moved or copied over another shows up as changed:
      // after `mv a.txt b.txt web`, web/a.txt says `first a.txt` instead of `first web/a.txt`.
      writeFileSync(join(project, file), `first ${file}\n`);
    }
    // The exit status is left unread, since some cases fail on purpose, such as `cp -r nothing`.
    // What counts is the state of the folder afterwards.
    spawnSync('bash', ['-c', command], { cwd: join(project, folder), stdio: 'ignore' });
    // `lstatSync` looks at a link itself, so a new link is listed as a file and one that leads
    // nowhere does not throw.
    const left = globSync('**/*', { cwd: project, exclude: ['**/.git'] }).filter(
      (path) => !lstatSync(join(project, path)).isDirectory(),
    );
    // The owner's execute bit. The `chmod` cases leave the content as it was, so this is the only
    // trace of them.
    const isExecutable = (path: string) => (lstatSync(join(project, path)).mode & 0o100) > 0;
    // The order of the checks matters: a new path is accepted before its content would be read, so
    // a new link is never followed. An old file rewritten with the same text counts as unchanged.
    const changed = left.filter(
      (path) =>
        !FILES.includes(path) || isExecutable(path) || readFileSync(join(project, path), 'utf8') !== `first ${path}\n`,
    );
    // A file that is gone counts as written too: `mv a.txt moved.txt` gives both a.txt and
    // moved.txt.
    return [...changed, ...FILES.filter((path) => !left.includes(path))].toSorted();
  } finally {
    rmSync(project, { recursive: true, force: true });
  }
}

/**
 * `spawnSync` does not throw for a program that is not installed; its status is then null, which
 * is not 0.
 */
const has = (program: string) => spawnSync(program, ['--version']).status === 0;

describe('a command is read as shells and interpreters run it', () => {
  const COMMANDS = [
    'bash -c "cd web && sed -i \'s/first/x/\' src/app.txt"',
    "f=web/src/app.txt && sed -i 's|first|b|' $f",
    'f="c d.txt"; echo x > "$f"; echo y >> "${f}.log"',
    "sed -i.bak -e 's/first/x/' a.txt b.txt",
    "perl -pi -e 's/first/x/' a.txt 'c d.txt'",
    "sed 's/first/x/' a.txt > out.txt 2>&1",
    "echo 'rm a.txt; touch z' > note.txt  # don't touch b.txt",
    'cat > new.txt <<EOF\nrm a.txt\n> b.txt\nEOF\ntouch after.txt',
    "echo \"$(cat <<'END'\nDon't (yet\nEND\n)\" > note.txt && touch after.txt",
    "cat <<-'END' | tee -a a.txt web/new.txt\n\t$x `y`\n\tEND",
    'mv a.txt moved.txt',
    'mv a.txt b.txt web',
    'mv a.txt web/src/',
    'cp a.txt b2.txt',
    'cp a.txt "c d.txt" web/src',
    'cp a.txt ./web/src/.',
    '(cd web && touch inside); touch outside',
    'cd web; cd ..; touch back',
    'cd web && touch inside; cd - && touch outside',
    'cd web\ntouch a\\ b',
    'touch 月次\u3000報告.txt Prix\u202f2026.txt',
    'touch -- -odd',
    'echo x &> all.txt; echo y >| forced.txt',
    'for f in 1 2; do echo; done; if true; then rm a.txt; fi',
    'A=1 B=2 touch env.txt',
    'true || true; rm -f a.txt b.txt',
    'sed -i s/first/x/ *.txt web/*/ap?.txt',
    'echo more >> c*.txt',
    'rm -r w*',
    'cd web/src && rm ./*',
    'grep -rl first web | xargs sed -i s/first/x/',
    "cd web && find . -name '*.txt' -type f -exec sed -i s/first/x/ {} \\; && touch b.log",
    "grep -rlZ --include='*.txt' first 2>/dev/null web | sort -z | xargs -0 -I {} sh -c 'rm \"{}\"'",
    'grep -rl first . | while IFS= read -r file; do new="$file.new"; sed s/first/x/ "$file" > "$new"; done',
    'for f in $(grep -l first web/*.txt) b.txt; do cp "$f" "$f.bak"; done; sed -i s/first/x/ $(find web/src -type f)',
    'rm [!b-z].txt; cp b.txt "[ab].txt"; cd web; for f in [a-b].t?t; do mv "$f" "1${f#[a-c]}"; done',
    'old=txt new=md; for f in *.$old; do g="${f// /_}"; mv "$f" "${g/$old/$new}"; done',
    'cd web; for f in src/app.txt a.txt; do n="${f##*/}"; cp "$f" "../${n%.*}.md"; mv "$f" ..; done',
    'for f in a.txt web/a.txt; do cp "$f" "${f////-}.old"; mv "$f" "${f/%/.md}"; done; f=b.txt; mv $f "${f/#/1-}"',
    'for n in $(seq 9 -1 8) 2; do cp a.txt "ch $((n+1)).txt"; done; for n in $(seq 3); do touch $n; done',
    'for n in {08..10}; do m=$(printf "%02d" $((10#$n - 1))); touch "$n.md" "$m.md"; done; for n in $(seq -w 9 10); do touch $n; done',
    'touch ch-{08..10}.md; cp a.txt{,.bak}; mv {a,b}.txt web/src; for f in web/{x,y{1,2}}.md; do touch $f; done',
    'x=1; touch ${x}{a,b} "{a,b}"',
    'find web -delete',
    'mv *.txt web/src',
    'cd web && cp *.txt src/; d=src; gzip "$d"/ap*.txt',
    'gzip -9 a.txt && gzip -c b.txt >/dev/null',
    'chmod +x a.txt && chmod 755 web/a.txt && chmod -w,u+x b.txt',
    'ln -s a.txt web/link; ln -sf ../../a.txt web/src/; cd web && ln -s src/app.txt',
    'tar czf all.tgz pdf web; tar -cf web/some.tar a.txt && tar tf all.tgz && tar xOf all.tgz > c.txt',
    'sort -o sorted.txt a.txt; sort a.txt --output=web/sorted.txt; grep -o a.txt b.txt',
    'grep first a.txt',
    'cat a.txt b.txt | wc -l >/dev/null',
    "sed -n '/first/p' a.txt",
    'touch /tmp 2>/dev/null',
    'echo "a > b.txt"',
    'cp -r nothing && touch $undefined/x 2>/dev/null',
    `node -e "require('fs').writeFileSync('made.txt', 'x')"`,
    `node <<'EOF'\nconst fs = require('node:fs');\nconst target = 'web/script.txt';\n// fs.writeFileSync('never.txt', '')\nfs.appendFileSync(target, "it's");\nconsole.log("fs.writeFileSync('b.txt', '')");\nEOF`,
  ];
  // Run only where python3 is installed, because `run` needs the real interpreter. The first one
  // mentions b.txt in a comment and in a printed string, and neither may count as a write.
  const PYTHON = [
    "python3 - <<'EOF'\ndef put(path, old, new):\n    text = open(path).read()\n    open(path, 'w').write(text.replace(old, new))\n\n# put('b.txt', 'a', 'b')\nprint(\"put('b.txt', 'a', 'b')\")\nput('a.txt', 'first', \"isn't\")\nEOF",
    "cd web && python3 -c \"open('py.txt', mode='w').write('x')\"",
    "python3 <<'EOF'\nfrom pathlib import Path\np = Path('web/a.txt')\np.write_text('x')\nPath(\"b.txt\").unlink()\nwith open('a.txt') as f: f.read()\nEOF",
    "python3 - <<'EOF'\nfrom pathlib import Path\nfor p in sorted(Path('web').rglob('*.txt')):\n    p.write_bytes(p.read_bytes().replace(b'first', b'x'))\nEOF",
    "python3 -c \"import glob\nfor f in glob.glob('*.txt') + glob.glob('web/*.txt') + glob.glob('web/src/*.txt'):\n    text = open(f).read()\n    with open(f, 'w') as out: out.write(text.upper())\"",
    "python3 <<'EOF'\nimport os\nnames = os.listdir('web')\nwith open('list.txt', 'w') as out: out.write(str(names))\nEOF",
  ];
  const cases = [...COMMANDS, ...(has('python3') ? PYTHON : [])];
  test.for(cases)('%s', (command) => {
    const project = '/p';
    const named = toolWriteTargets(project, part('Bash', { command }), FILES);
    // Who removes a folder names all that it holds.
    const files = named.flatMap((path) => [path, ...FILES.filter((file) => file.startsWith(`${path}/`))]);
    // `run` lists no folders, so `web` is dropped once its files stand in for it. If `rm -r w*` is
    // read as `web`, the step above adds web/a.txt, web/src/-x.txt and web/src/app.txt. Sorting
    // makes the order of the names irrelevant.
    expect(files.filter((path) => path !== 'web').toSorted()).toEqual(run(command));
  });

  test('in the folder it was started in', () => {
    // `cd ..` leaves web before either file is written, so both belong to the project's root:
    // beside.txt and up.txt, without `web/`.
    const command = "cd .. && touch up.txt && node -e \"fs.writeFileSync('beside.txt', '')\"";
    expect(toolWriteTargets('/p', part('Bash', { command, workdir: '/p/web' })).toSorted()).toEqual(
      run(command, 'web'),
    );
  });
});

// The time limit of five seconds at the end is as much the check as the count is.
test('a search through the files that another has found is read at once, however many they are', () => {
  const files = Array.from({ length: 10_000 }, (_, at) => `src/part${at % 50}/${at}.ts`);
  // None of the files exist, so what `grep` would match is unknown and each file that `find`
  // yields stays a candidate. The loop names each one 15 times, 150,000 mentions in all, yet the
  // result must hold 10,000 paths without duplicates.
  const command = `for f in $(grep -l x $(find src -name '*.ts')); do sed -i s/x/y/ ${'"$f" '.repeat(15)}; done`;
  expect(toolWriteTargets('/p', part('Bash', { command }), files)).toHaveLength(files.length);
}, 5_000);

test('a script writes what its file says, and what it was called with', () => {
  // A real folder is needed here, because the reader has to open the scripts that a command calls.
  const project = mkdtempSync(join(tmpdir(), 'scripts-'));
  try {
    writeFileSync(join(project, 'clean.sh'), 'sed -i s/1/yes/ data.csv\n');
    writeFileSync(
      join(project, 'analysis.py'),
      [
        'import sys, pandas as pd, matplotlib.pyplot as plt, joblib',
        'frame = pd.read_csv("data.csv")',
        'summary = "out/summary.csv"',
        'frame.describe().to_csv(summary)',
        'plt.savefig(sys.argv[2], dpi=200)',
        'joblib.dump(frame, "out/frame.joblib")',
      ].join('\n'),
    );
    const targets = (command: string) => toolWriteTargets(project, part('Bash', { command })).toSorted();
    // `sys.argv[2]` is out/plot.png: index 0 is the script and 1 is `--fast`, while `-u` belongs
    // to python3. So notes.txt is not written, and data.csv is listed because of the `sed` in
    // clean.sh, as analysis.py only reads it.
    expect(targets('sh clean.sh && python3 -u analysis.py --fast out/plot.png notes.txt')).toEqual([
      'data.csv',
      'out/frame.joblib',
      'out/plot.png',
      'out/summary.csv',
    ]);
    // `git mv` changes its old and its new path. `git add` leaves the working file alone, so
    // all.sh is absent.
    expect(targets('git mv -f data.csv "売上 2.csv" && git rm -q notes.txt && git add all.sh')).toEqual([
      'data.csv',
      'notes.txt',
      '売上 2.csv',
    ]);
    // In the first command `main` is a branch and only what follows `--` is a file. `restore
    // --staged` touches the index alone, so all.sh is absent again, whereas plan.md counts even
    // without `--`.
    expect(
      targets(
        'git checkout main -- data.csv && git restore --staged all.sh; git restore цены.csv; git stash push -- notes.txt; git checkout plan.md',
      ),
    ).toEqual(['data.csv', 'notes.txt', 'plan.md', 'цены.csv']);
    // The script calls itself 40 times with different arguments. Following each call would
    // multiply the work by 40 at every level, so the reader has to stop and still name `built`
    // once.
    const steps = Array.from({ length: 40 }, (_, step) => `sh all.sh ${step}`);
    writeFileSync(join(project, 'all.sh'), ['touch built', ...steps].join('\n'));
    expect(targets('sh all.sh')).toEqual(['built']);
  } finally {
    rmSync(project, { recursive: true, force: true });
  }
});

test('what can not be read names no file', () => {
  // In order: an open quote, a variable with no known value, a pattern with no files to match, two
  // paths outside the project, and a command of 262,151 characters whose single operand would
  // otherwise be plain.
  for (const command of [
    'touch "x',
    'touch $HOME/x',
    'touch *.log',
    'touch ../outside.txt',
    'touch /etc/hosts',
    `touch x${' '.repeat(262_144)}`,
  ]) {
    expect(toolWriteTargets('/p', part('bash', { command }))).toEqual([]);
  }
  expect(toolWriteTargets('/p', part('Read', { file_path: '/p/a' }))).toEqual([]);
  // This tool can edit, so its name alone would let the path through; the `view` command is what
  // rules it out.
  expect(toolWriteTargets('/p', part('str_replace_based_edit_tool', { command: 'view', path: '/p/a' }))).toEqual([]);
});

test('tools for files name theirs in their fields or in a patch', () => {
  const patch =
    '*** Begin Patch\n*** Update File: src/a.ts\n*** Move to: src/b.ts\n@@\n-x\n+y\n*** Add File: c.ts\n+z\n*** End Patch';
  // Paths are compared in order and without sorting. `/p/c` is not named because `content` is no
  // path field, and `/q/two` drops out as it lies outside `/p`. `changes` may be a list or a
  // record keyed by path, and a command given as words must keep the quotes inside them.
  const cases: [tool: string, input: Record<string, unknown>, paths: string[]][] = [
    ['Write', { file_path: '/p/a b.txt', content: '/p/c' }, ['a b.txt']],
    ['mcp__fs__edit_file', { path: 'x/../y.ts' }, ['y.ts']],
    ['apply_patch', { input: patch }, ['src/a.ts', 'src/b.ts', 'c.ts']],
    ['shell', { command: ['apply_patch', patch] }, ['src/a.ts', 'src/b.ts', 'c.ts']],
    ['shell', { command: ['bash', '-lc', "echo 'it''s' > \"q.txt\""] }, ['q.txt']],
    ['bash', { command: `apply_patch <<'EOF'\n${patch}\nEOF` }, ['src/a.ts', 'src/b.ts', 'c.ts']],
    ['fileChange', { changes: [{ path: '/p/one', kind: 'add' }, { path: '/q/two' }] }, ['one']],
    ['fileChange', { changes: { '/p/one': { type: 'add' } } }, ['one']],
    ['patch', { diff: 'diff --git a/x.c b/x.c\n--- a/x.c\n+++ b/x.c\n@@ -1 +1 @@\n' }, ['x.c']],
  ];
  for (const [tool, input, paths] of cases) expect(changedPathsFromTool('/p', part(tool, input))).toEqual(paths);
  expect(changedPathsFromTool('/p', part('Write', { file_path: '/p/a' }, 'running'))).toEqual([]);
  expect(changedPathsFromTool('/p', part('Write', { file_path: '/p/a' }, 'aborted'))).toEqual(['a']);
  // The `cd` within the quoted script has to apply to the `rm` after it.
  expect(toolWriteTargets('/p', part('bash', { command: "bash -lc 'cd web && rm a.txt'" }))).toEqual(['web/a.txt']);
  // Some versions of `sed` take the suffix as a word of its own.
  expect(toolWriteTargets('/p', part('bash', { command: "sed -i '' 's|a|b|' web/a.txt" }))).toEqual(['web/a.txt']);
});

test('a path belongs to the project by its text', () => {
  // `/pq/x` shares its first letters with `/p` but not its folder. `..cache` is an ordinary name,
  // so only `..` itself or a leading `../` may mean outside.
  const cases: [string, string | undefined][] = [
    ['/p', undefined],
    ['.', undefined],
    [' ', undefined],
    ['..', undefined],
    ['../x', undefined],
    ['/pq/x', undefined],
    ['a\0b', undefined],
    ['..cache', '..cache'],
    ['/p/./a//b', 'a/b'],
  ];
  for (const [candidate, path] of cases) expect(projectRelativePath('/p', candidate)).toBe(path);
});

test('a source keeps the start of its command and names all of it', () => {
  const command = 'x'.repeat(5000);
  const source = fileChangeSource(part('Bash', { command }));
  expect(source).toMatchObject({
    tool: 'Bash',
    toolPartId: 'part',
    commandTruncated: true,
    verification: 'tool-target-and-content',
  });
  // 4096 of the 5000 characters are kept, while the SHA-256 hash, 64 hex digits, covers them all.
  // Two long commands with the same start can thus still be told apart.
  expect([source?.command?.length, source?.commandHash?.length]).toEqual([4096, 64]);
  expect(fileChangeSource(part('Bash', { command }, 'running'))).toBeUndefined();
});
