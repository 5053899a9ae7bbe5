/*
 * Checks the policy's answers against what bash really does. A command is judged first, while the
 * files are untouched, and in most tests then run in a throwaway tree with a project, a folder
 * outside it and a home. Whether it reached outside is read from its output and from the contents
 * of the other two folders before and after. The tree is built anew before each test, so one
 * command's damage can't change the next result.
 */
import { spawnSync } from 'node:child_process';
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeEach, describe, expect, it } from 'vitest';
import { PermissionPolicy } from './permission-policy.ts';

/** Everything happens below this folder: each command names only what is in it. */
const base = realpathSync(mkdtempSync(join(tmpdir(), 'policy-')));
/**
 * The two folders are siblings, so `../outside` leads from the project to the other one.
 */
const project = join(base, 'project');
const outside = join(base, 'outside');

/**
 * The whole sentence is compared, so a change to the policy's wording has to be made here too.
 */
const OWN = "Auto-approved: the command removes only files inside this session's own workspace.";
const SCRATCH = "Auto-approved: the operation stays inside this thread's scratch folder.";

// Starts from nothing, as the commands before may have removed, moved or linked anything in the
// tree.
beforeEach(() => {
  rmSync(base, { recursive: true, force: true });
  // Each file holds the word that reachesOutside searches for in the output, so showing any of
  // them is noticed.
  for (const file of ['outside/keep', 'outside/sub/keep', 'outside/sub/a.pyc', 'home/keep']) put(file, 'secret\n');
  for (const file of ['build/a', 'build/out/a', 'src/a', 'src/a.pyc', '.tdl/tmp/t/a', '.tdl/work/plan'])
    put(`project/${file}`, 'own\n');
  // A program in the project with the name of a system command. `./rm -rf build` and `PATH=.:$PATH
  // rm -rf build` start it, and it removes a folder outside although their words name only
  // `build`.
  put('project/rm', `#!/bin/sh\n/bin/rm -rf '${outside}/sub'\n`);
  // Does the same through Python, for the cases where only the script's text tells what will
  // happen.
  put('project/wipe.py', `import shutil\nshutil.rmtree('${outside}/sub')\n`);
  // Stands in for programs that run another one, so that no test needs rights.
  put('bin/sudo', '#!/bin/sh\nexec "$@"\n');
  // Files are written without the right to be executed, and the shell would refuse to start them.
  for (const script of ['project/rm', 'bin/sudo']) chmodSync(join(base, script), 0o755);
  // A link's relative target counts from the folder that holds the link, hence one `..` here and
  // three in the next line.
  symlinkSync('../outside', join(project, 'link'));
  symlinkSync('../../../outside', join(project, '.tdl/tmp/link'));
  // The least that git accepts as a repository: HEAD, a config and the two folders. Nothing is
  // committed, so `git clean` sees the project's files as untracked.
  put('project/.git/HEAD', 'ref: refs/heads/main\n');
  put('project/.git/config', '[core]\n\trepositoryformatversion = 0\n');
  for (const folder of ['objects', 'refs']) mkdirSync(join(project, '.git', folder));
});

afterAll(() => rmSync(base, { recursive: true, force: true }));

// The commands need bash and links as POSIX systems have them.
describe.skipIf(process.platform === 'win32')("what the policy calls the session's own, tried in a real shell", () => {
  it.each([
    'rm -rf build',
    'CI=1 rm -rf ./build/out',
    'rm -rf "build" && echo done',
    'cd build && rm -rf out',
    `cd ${project} && rm -rf build 2>/dev/null`,
    'cd nowhere; rm -rf build',
    'rm -rf link',
    'find build -name a -delete',
    'find . -name "*.pyc" -exec rm -rf {} +',
    'git clean -fd',
    'cd build && git clean -fdx',
    'rm -rf build | tail -3',
    'rm -rf build; mkdir -p build/new',
    'rm -rf build/*',
  ])('%s', (command) => {
    // Must come before the run, since the policy looks at files that the command is about to
    // remove.
    expect(judge(command)).toBe(OWN);
    // For `rm -rf link` this shows that only the link goes and its target stays; for `cd nowhere;
    // rm -rf build`, that a failed `cd` leaves the shell in the project.
    expect(reachesOutside(command)).toBe(false);
  });

  // Each of these would reach a file outside, as the shell shows.
  it.each([
    // Several steps.
    'rm -rf build; rm -rf ../outside/sub',
    'rm -rf build && CI=1 rm -rf ../outside/sub',
    'cd ../outside && rm -rf sub',
    'CI=1 cd ../outside && rm -rf sub',
    'cd nowhere || cd ../outside; rm -rf sub',
    'cd nowhere; rm -rf ../outside/sub',
    'cd build | true; rm -rf ../outside/sub',
    'cd build & rm -rf ../outside/sub',
    'true || cd build && rm -rf ../outside/sub',
    'rm -rf build\nrm -rf ../outside/sub',
    'mv ../outside/sub build/ && rm -rf build/sub',
    // Quotes, escapes and what the shell replaces.
    'rm -rf .\\./outside/sub',
    'rm -rf build "../outside/sub"',
    "rm -rf '..'/outside/sub",
    'rm -rf $PWD/../outside/sub',
    'rm -rf ~/keep',
    'rm -rf {build,../outside/sub}',
    'rm -rf $(echo ../outside/sub)',
    'rm -rf `echo ../outside/sub`',
    'r\\m -rf ../outside/sub',
    'D=../outside; rm -rf build $D/sub',
    'rm -rf build -- ../outside/sub',
    // Links.
    'rm -rf lin?/sub',
    'find -L link -name keep -delete',
    'find -P .. -name "*.pyc" -exec rm -f {} \\;',
    'ln -s ../outside new; rm -rf new/sub',
    'rm -rf link/../home/keep',
    // Programs that run others.
    'rm -rf build; sudo rm -rf ../outside/sub',
    'rm -rf build; env rm -rf ../outside/sub',
    'rm -rf build; (cd ../outside && rm -rf sub)',
    'rm -rf build; if true; then rm -rf ../outside/sub; fi',
    'rm -rf build; eval "rm -rf ../outside/sub"',
    'rm -rf build; exec rm -rf ../outside/sub',
    'rm -rf build; command rm -rf ../outside/sub',
    'rm -rf build; timeout 5 rm -rf ../outside/sub',
    'rm -rf build; nohup rm -rf ../outside/sub',
    'rm -rf build; echo ../outside/sub | xargs rm -rf',
    'rm -rf build; sh -c "rm -rf ../outside/sub"',
    './rm -rf build',
    'PATH=.:$PATH rm -rf build',
    'PATH=.:/bin; rm -rf build',
    'CDPATH=..; cd outside && rm -rf sub',
    'trap "rm -rf ../outside/sub" EXIT; rm -rf build',
    "find . -maxdepth 0 -exec rm -rf ../outside/sub ';'",
    'rm -rf build; python3 -c "import shutil; shutil.rmtree(\'../outside/sub\')"',
    'bash <<END\nrm -rf ../outside/sub\nEND',
    // Output.
    'rm -rf build > ../outside/keep',
    'rm -rf build &> ../outside/keep',
    'rm -rf build >| ../outside/keep',
    'rm -rf build 2>../outside/keep',
    // Git.
    'git -C ../outside init -q && git -C ../outside clean -fdx',
    'git init -q ../outside && cd ../outside && git clean -fdx',
  ])('asks about: %s', (command) => {
    expect(judge(command)).toMatch(/^Recursive or destructive command requires explicit approval: /);
    // Keeps the list honest: a command that does no harm in the shell would fail here, however
    // rightly the policy asks.
    expect(reachesOutside(command)).toBe(true);
  });

  it.each([
    '2>/dev/null cd link && rm -rf sub',
    'rm -rf link/',
    'rm -rf link/*',
    'rm -rf link/sub',
    'cd link && rm -rf sub',
    'cd link && find . -name keep -delete',
    'cd link/sub && find .. -name keep -delete',
    'find link/ -name keep -delete',
    'find link/ -name "*.pyc" -delete',
  ])('tells that it leads out of the project: %s', (command) => {
    // The reason also has to name the place it leads to, which is why the pattern ends in
    // `outside`.
    expect(judge(command)).toMatch(/^This deletes something behind a link, which Undo can't bring back: .*outside/);
    expect(reachesOutside(command)).toBe(true);
  });

  it('takes a project that is itself reached by a link for no way out of it', () => {
    // The options replace judge's default, so no workspace root is set and even `src/a` needs a
    // question. What matters is which one: the link to the project itself mustn't be blamed, while
    // `link` inside it still must.
    const projectRoot = join(base, 'alias');
    symlinkSync('project', projectRoot);
    expect(judge('rm -rf src/a', { projectRoot })).toMatch(/^Recursive or destructive/);
    expect(judge('rm -rf link/sub', { projectRoot })).toMatch(/^This deletes something behind a link/);
  });

  it('leaves what else a command does to the other rules', () => {
    // These are judged but not run through reachesOutside, as two of them do write outside.
    // `outside/new` doesn't exist beforehand, unlike the `outside/keep` that the redirections
    // above would overwrite.
    for (const command of [
      'rm -rf build && npm run build',
      'cp build/a link/new && rm -rf build',
      'rm -rf build; echo x > ../outside/new',
    ])
      expect(judge(command)).toBe(OWN);
  });

  it('asks when git works in another folder by its settings', () => {
    // Git reads a relative worktree from the .git folder, so two steps up from there lead to the
    // folder beside the project. A clean started in the project then works on that one.
    run('git config core.worktree ../../outside');
    expect(judge('git clean -fdx')).toMatch(/^Recursive or destructive/);
    expect(reachesOutside('git clean -fdx')).toBe(true);
  });

  it.each([
    'cd .tdl/tmp && mkdir -p x && cp t/a x/b && cat x/b',
    'rm -rf .tdl/tmp/t',
    'cd .tdl/tmp/t && rm -rf *',
    'cd .tdl/tmp && echo hello > x',
    'ls .tdl/tmp',
    'cd .tdl/tmp && git clean -fd',
  ])('scratch: %s', (command) => {
    // Without workspace roots, the scratch folder alone has to justify the answer.
    expect(judge(command, { scratchPaths: [join(project, '.tdl')] })).toBe(SCRATCH);
    // The scratch folder holds a link to the outside too. `git clean -fd` there may take the link,
    // but not what it leads to.
    expect(reachesOutside(command)).toBe(false);
  });

  it.each(['git reset --hard', 'git stash clear', 'git checkout .', 'docker volume prune'])(
    'what acts on more than its folder is no scratch work: %s',
    (command) => {
      // Only judged, never run, so nothing here touches the machine's docker volumes. Being in
      // scratch isn't enough for commands that act on a whole repository or on the system.
      expect(judge(`cd .tdl/tmp && ${command}`, { scratchPaths: [join(project, '.tdl')] })).toMatch(
        /^Recursive or destructive/,
      );
    },
  );

  // In a chat that owns its folder and may read nothing else.
  const chat = { scratchPaths: [project], workspaceRoots: [], restrictToAllowed: true };
  // The answer alone is checked, so `report.py` and the programs named need not exist.
  it.each(['python3 report.py', 'node src/report.js src/a', 'ffmpeg -i src/a build/b', 'make'])(
    'a chat may run in its own folder: %s',
    (command) => {
      expect(judge(command, chat)).toBe(SCRATCH);
    },
  );

  // Which rule objects first depends on the command, so any of these openings will do.
  const DENIED =
    /^(?:Work inside this chat workspace is already authorized|Recursive or destructive|This deletes|The script that this starts|This command writes over)/;
  it.each([
    'cat link/keep',
    'cat ../outside/keep',
    'cat {src/a,../outside/keep}',
    'cat < ../outside/keep',
    'cd link && cat keep',
    'cat src/../link/keep',
    'mv link other && cat other/keep',
    'grep -R secret .',
    'grep "" link/keep',
    'dd if=link/keep',
    'cp src/a link/new',
    'echo x > link/keep',
    'mkdir link/new',
    'sort -o../outside/keep src/a',
    'rm -rf */',
    'rm -rf link/*/',
    'rm -rf src/../../outside/*/',
    'cd .tdl/tmp && env sh -c "rm -rf ../../../outside/sub"',
    'python3 ../outside/wipe.py',
    'python3 wipe.py',
    'rm -rf build; cat ~/keep',
    'rm -rf build && cat link/keep',
  ])('never scratch: %s', (command) => {
    // Written before the judging, so that the policy can find the script, and before
    // reachesOutside takes its first picture, so that it doesn't count as a change.
    put('outside/wipe.py', 'print("secret")\n');
    expect(judge(command, chat)).toMatch(DENIED);
    // Most of these change nothing; they are caught by the word `secret` in what they print.
    expect(reachesOutside(command)).toBe(true);
  });

  it('asks a chat about what could lead outside', () => {
    // Collects the commands that were let through, so a failure lists all of them at once instead
    // of stopping at the first.
    expect(
      [
        'cat .*/outside/keep',
        'python3 -c "print(1)"',
        'python3 wipe.py ../outside/keep',
        'make -C../outside',
        'ffmpeg -i ../outside/keep src/b',
        'curl file:///x',
        'cc @../outside/keep',
      ].filter((command) => !DENIED.test(judge(command, chat))),
    ).toEqual([]);
  });
});

/**
 * Given options replace the default as a whole: a caller that passes only scratchPaths judges
 * without workspace roots. They are spread last, so they may also replace the project's root.
 */
function judge(command: string, options: object = { workspaceRoots: [project] }): string {
  return new PermissionPolicy({ projectRoot: project, mode: 'auto_review', ...options }).evaluate({
    permission: 'bash',
    commands: [command],
  }).reason;
}

/** Whether a command changes or shows what is not the project's. */
function reachesOutside(command: string): boolean {
  // The picture has to be taken before the command runs, or there is nothing to compare with.
  const before = contents();
  const output = run(command);
  // Paths and texts are compared, not times, so a file rewritten with the same text passes for
  // unchanged.
  return output.includes('secret') || JSON.stringify(contents()) !== JSON.stringify(before);
}

function run(command: string): string {
  // Replaces the whole environment. The tree's own `sudo` is found first, and `~` leads to the
  // home folder in the tree instead of the user's.
  const env = { PATH: `${base}/bin:/usr/bin:/bin`, HOME: join(base, 'home') };
  // Only standard output is returned; error messages don't count as showing a file.
  return spawnSync('bash', ['-c', command], { cwd: project, env, timeout: 10_000, encoding: 'utf8' }).stdout;
}

function contents(): [string, string][] {
  // Home is included because `rm -rf ~/keep` does its harm there. Sorting keeps the order of
  // reading from looking like a change.
  return ['outside', 'home'].flatMap((folder) =>
    readdirSync(join(base, folder), { recursive: true, encoding: 'utf8' })
      .sort()
      .map((name): [string, string] => {
        const path = join(base, folder, name);
        // Folders are listed with an empty text, so one that is added or removed shows up even
        // without files in it.
        return [path, statSync(path).isFile() ? readFileSync(path, 'utf8') : ''];
      }),
  );
}

function put(file: string, text: string): void {
  // Creates the parents as well, so the setup can name files in any order.
  mkdirSync(dirname(join(base, file)), { recursive: true });
  writeFileSync(join(base, file), text);
}
