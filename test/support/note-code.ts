import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { afterAll } from 'vitest';
import { ranCode, type RanCode } from './ran-code.ts';

/**
 * Nearly every test starts the app and many say something to an agent. What that runs is noted for this file alone; the
 * others have what they run beyond it. Without that, each change would touch them all.
 */
const USUAL = 'test/conversation.test.ts';
const root = join(import.meta.dirname, '../..');
const usualCode = join(root, 'node_modules/.vite/usual-code.json');

declare global {
  /** What Vitest knows of the file whose tests run; `dependencies` are what it was seen to load. */
  var __vitest_worker__: { filepath: string; dependencies?: Set<string> };
}

afterAll(() => {
  const { filepath, dependencies } = globalThis.__vitest_worker__;
  if (!dependencies) return;
  const ran = ranCode();
  const isUsual = relative(root, filepath) === USUAL;
  if (isUsual) {
    const lines = [...ran].map(([path, functions]) => [relative(root, path), [...functions]]);
    mkdirSync(dirname(usualCode), { recursive: true });
    writeFileSync(usualCode, JSON.stringify(Object.fromEntries(lines)));
  }
  for (const path of isUsual ? ran.keys() : beyondUsual(ran)) {
    dependencies.add(path);
    // Styles and texts belong to the code beside them.
    const folder = dirname(path);
    for (const name of readdirSync(folder)) if (/\.(?!tsx?$)\w+$/.test(name)) dependencies.add(join(folder, name));
  }
});

function beyondUsual(ran: RanCode): string[] {
  const usual: Record<string, string[]> = existsSync(usualCode) ? JSON.parse(readFileSync(usualCode, 'utf8')) : {};
  return [...ran].flatMap(([path, functions]) => {
    const known = new Set(usual[relative(root, path)]);
    return functions.isSubsetOf(known) ? [] : [path];
  });
}
