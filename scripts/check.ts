import { spawn } from 'node:child_process';

/** Type-checks every part of the tree and lints it; folders or files given as arguments narrow the lint run. */
const paths = process.argv.slice(2);
const jobs: [string, string[]][] = [
  ['tsc', ['-p', '.']],
  ['tsc', ['-p', 'src/pages']],
  ['tsc', ['-p', 'test']],
  ['oxlint', ['--type-aware', ...paths]],
  ['oxfmt', ['--check', ...paths]],
];
const codes = await Promise.all(
  jobs.map(
    ([program, args]) =>
      new Promise<number>((resolve) => {
        const child = spawn(process.execPath, [`node_modules/.bin/${program}`, ...args], { stdio: 'inherit' });
        child.on('exit', (code) => resolve(code ?? 1));
      }),
  ),
);
process.exit(Math.max(...codes));
