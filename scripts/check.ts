import { spawn } from 'node:child_process';

/** Holds the types, the floors, the lint rules and the form; folders or files given as arguments narrow the last two. */
const paths = process.argv.slice(2);
const jobs = [
  ['node_modules/.bin/tsc', '-p', '.'],
  ['node_modules/.bin/tsc', '-p', 'src/pages'],
  ['node_modules/.bin/tsc', '-p', 'test'],
  ['scripts/floors.ts'],
  ['node_modules/.bin/oxlint', '--type-aware', ...paths],
  ['node_modules/.bin/oxfmt', '--check', ...paths],
];
const codes = await Promise.all(
  jobs.map(
    (args) =>
      new Promise<number>((resolve) => {
        const child = spawn(process.execPath, args, { stdio: 'inherit' });
        child.on('exit', (code) => resolve(code ?? 1));
      }),
  ),
);
process.exit(Math.max(...codes));
