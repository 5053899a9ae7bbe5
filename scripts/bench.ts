import { execFileSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { buildIfStale } from './build-if-stale.ts';

/** Runs the benchmarks that are named, each in a process of its own: `npm run bench start`. Numbers are handed on. Without a name it lists them. */
const known = readdirSync('bench')
  .filter((file) => file.endsWith('.ts') && file !== 'figures.ts')
  .map((file) => file.slice(0, -3));
const numbers = process.argv.slice(2).filter((word) => /^\d+$/.test(word));
const names = process.argv.slice(2).filter((word) => !numbers.includes(word));
const unknown = names.filter((name) => !known.includes(name));
if (names.length === 0 || unknown.length > 0) {
  console.log(
    `${unknown.length > 0 ? `There is no benchmark named ${unknown.join(' or ')}. ` : ''}Choose from: ${known.join(', ')}`,
  );
  process.exit(unknown.length > 0 ? 1 : 0);
}
buildIfStale();
for (const name of names) {
  console.log(`${name}:`);
  execFileSync(process.execPath, [`bench/${name}.ts`, ...numbers], { stdio: 'inherit' });
}
