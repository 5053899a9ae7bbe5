import { execFileSync } from 'node:child_process';
import { mkdtempDisposableSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';

test.runIf(process.platform === 'linux').each([
  [{}, 'MALLOC_ARENA_MAX=2'],
  [{ MALLOC_ARENA_MAX: '7' }, 'MALLOC_ARENA_MAX=7'],
])('started with %j, the program runs with %s and passes on only what it was given', (env, inForce) => {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'reroruv-allocator-'));
  const script = join(folder.path, 'program.mjs');
  writeFileSync(
    script,
    `
    import { readFileSync } from 'node:fs';
    import { beginWithLeanAllocator } from '${new URL('allocator.ts', import.meta.url).href}';
    beginWithLeanAllocator(import.meta.filename);
    console.log(JSON.stringify({ begunWith: readFileSync('/proc/self/environ', 'utf8').split('\\0'), env: process.env, paths: process.argv.slice(2) }));
  `,
  );
  const told: unknown = JSON.parse(execFileSync(process.execPath, [script, 'a folder'], { env, encoding: 'utf8' }));
  expect(told).toEqual({ begunWith: expect.arrayContaining([inForce]), env, paths: ['a folder'] });
});
