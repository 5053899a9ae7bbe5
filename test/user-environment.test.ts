/*
 * Runs the repository's start and setup scripts in throwaway folders, where small files replace
 * the setup, the app, the tools or npm. Each test lays out its own folder, spawns real processes
 * there and judges them by what they print. `using` deletes the folder at the end of the test,
 * also when an expectation fails.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import {
  copyFileSync,
  mkdirSync,
  mkdtempDisposableSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';

const root = join(import.meta.dirname, '..');

test.for(['start', '--prefix . start'])('`npm %s` starts the app with the environment that the user gave', (words) => {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'reroruv-start-'));
  const write = (path: string, text: string) => writeFileSync(join(folder.path, path), text);
  mkdirSync(join(folder.path, 'scripts'));
  // Links work here only because the start command below leaves symbolic links unresolved:
  // `start.js` then finds its neighbours in this folder, such as the `setup.js` written next, and
  // not those of the repository.
  for (const file of ['start.js', 'user-environment.js'])
    symlinkSync(join(root, 'scripts', file), join(folder.path, 'scripts', file));
  write(
    'package.json',
    JSON.stringify({
      type: 'module',
      scripts: { start: 'node --preserve-symlinks --preserve-symlinks-main scripts/start.js' },
    }),
  );
  // It puts a folder at the front of PATH, which must not show in what `run.ts` prints.
  write(
    'scripts/setup.js',
    'export function setUp() { process.env.PATH = `/private/node:${process.env.PATH}`; return process.execPath; }',
  );
  write('scripts/run.ts', 'console.log(JSON.stringify(process.env));');
  // The last entry of PATH looks like those that npm puts in front for its scripts, yet it is the
  // user's and has to survive.
  const env = {
    HOME: folder.path,
    PATH: `${dirname(process.execPath)}:/usr/bin:/bin:/projects/of/the/user/node_modules/.bin`,
    npm_config_update_notifier: 'false',
  };
  const npm = join(root, 'runtime/node_modules/npm/bin/npm-cli.js');
  const output = execFileSync(process.execPath, [npm, ...words.split(' ')], {
    cwd: folder.path,
    env,
    encoding: 'utf8',
  });
  // npm prints lines of its own first, so the JSON starts at the first brace. The three names
  // dropped here come from the shell; any other addition makes the comparison fail.
  const { PWD: _folder, SHLVL: _level, _: _program, ...seen } = JSON.parse(output.slice(output.indexOf('{')));
  expect(seen).toEqual(env);
});

test('an older Node.js leaves every script to the pinned one', () => {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'reroruv-scripts-'));
  const write = (path: string, text: string, mode = 0o644) => writeFileSync(join(folder.path, path), text, { mode });
  for (const each of ['scripts', 'node_modules/.bin']) mkdirSync(join(folder.path, each), { recursive: true });
  write('package.json', '{ "type": "module" }');
  for (const file of readdirSync(join(root, 'scripts'))) {
    if (file.endsWith('.ts')) write(`scripts/${file}`, 'const ran: string = "ran"; console.log(ran);');
    else copyFileSync(join(root, 'scripts', file), join(folder.path, 'scripts', file));
  }
  for (const tool of ['oxfmt', 'oxlint', 'knip']) write(`node_modules/.bin/${tool}`, 'console.log("ran");');
  // Drops the option that the environment below sets, so TypeScript runs under this one and fails
  // under the Node.js that a script starts with.
  write('pinned', `#!/bin/sh\nunset NODE_OPTIONS\nexec ${process.execPath} "$@"\n`, 0o755);
  // Has to follow the copying, because it overwrites the copied `setup.js`.
  write('scripts/setup.js', `export const setUp = () => ${JSON.stringify(join(folder.path, 'pinned'))};`);
  const { scripts }: { scripts: Record<string, string> } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
  // An older one reads no TypeScript.
  const env = { PATH: `${dirname(process.execPath)}:/usr/bin:/bin`, NODE_OPTIONS: '--no-strip-types' };
  for (const [name, script] of Object.entries(scripts)) {
    const { stdout, stderr } = spawnSync(script, { shell: true, cwd: folder.path, env, encoding: 'utf8' });
    expect({ name, stdout, stderr }).toEqual({ name, stdout: 'ran\n', stderr: '' });
  }
});

test.runIf(process.platform === 'linux')('an installation that was cut off holds up no later one', () => {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'reroruv-setup-'));
  const write = (path: string, text: string) => writeFileSync(join(folder.path, path), text);
  for (const each of ['scripts', 'runtime', 'node_modules']) mkdirSync(join(folder.path, each));
  copyFileSync(join(root, 'scripts/setup.js'), join(folder.path, 'scripts/setup.js'));
  write('package.json', '{ "type": "module" }');
  write('runtime/package-lock.json', '{}');
  write('npm.cjs', 'process.exit(1);');
  // Its number has gone to another process since, or a loss of power has emptied the file.
  for (const claim of [`${process.pid} 1`, '']) {
    // The first claim names the process of this test, which is alive, so a living process must not
    // be enough to uphold it.
    write('.installing', claim);
    utimesSync(join(folder.path, '.installing'), 1, 1);
    // The npm here fails at once, so only the announcement on stdout counts. A setup that waited
    // for the claim would be killed after 20 seconds without it.
    const { stdout } = spawnSync(
      process.execPath,
      ['--input-type=module', '--eval', "import { setUp } from './scripts/setup.js'; setUp({ all: false });"],
      { cwd: folder.path, env: { ...process.env, npm_execpath: 'npm.cjs' }, encoding: 'utf8', timeout: 20_000 },
    );
    expect(stdout).toContain('Installing packages (runtime)');
  }
});
