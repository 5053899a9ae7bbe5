import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempDisposableSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';

const root = join(import.meta.dirname, '..');

test.for(['start', '--prefix . start'])('`npm %s` starts the app with the environment that the user gave', (words) => {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'reroruv-start-'));
  const write = (path: string, text: string) => writeFileSync(join(folder.path, path), text);
  mkdirSync(join(folder.path, 'scripts'));
  for (const file of ['start.js', 'user-environment.js'])
    symlinkSync(join(root, 'scripts', file), join(folder.path, 'scripts', file));
  write(
    'package.json',
    JSON.stringify({
      type: 'module',
      scripts: { start: 'node --preserve-symlinks --preserve-symlinks-main scripts/start.js' },
    }),
  );
  write(
    'scripts/setup.js',
    'export function setUp() { process.env.PATH = `/private/node:${process.env.PATH}`; return process.execPath; }',
  );
  write('scripts/run.ts', 'console.log(JSON.stringify(process.env));');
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
  const { PWD: _folder, SHLVL: _level, _: _program, ...seen } = JSON.parse(output.slice(output.indexOf('{')));
  expect(seen).toEqual(env);
});
