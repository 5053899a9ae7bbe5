/*
 * Starts a small program twice with the same environment: directly, where it has to begin again to
 * get the allocator settings, and through a shell that runs `LEAN_START` first. Both must end with
 * the settings in force and an environment equal to what was given.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempDisposableSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { TRUSTS_SYSTEM } from '../base/proxy-settings.ts';
import { LEAN_START } from './allocator.ts';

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
    console.log('begins');
    beginWithLeanAllocator(import.meta.filename);
    console.log(JSON.stringify({ begunWith: readFileSync('/proc/self/environ', 'utf8').split('\\0'), env: process.env, paths: process.argv.slice(2) }));
  `,
  );
  const launcher = `${LEAN_START}\nexec '${process.execPath}' ${TRUSTS_SYSTEM} '${script}' "$@"`;
  // A shell adds its folder.
  const given = { ...env, PWD: process.cwd() };
  const starts = [
    execFileSync(process.execPath, [script, 'a folder'], { env: given, encoding: 'utf8' }),
    execFileSync('/bin/sh', ['-c', launcher, 'sh', 'a folder'], { env: given, encoding: 'utf8' }),
  ].map((printed) => printed.trim().split('\n'));
  for (const lines of starts) {
    // `/proc/self/environ` keeps what the process began with, while `process.env` shows what its
    // children would inherit. Only the first may hold the added settings.
    const told: unknown = JSON.parse(lines.at(-1) ?? '');
    expect(told).toEqual({ begunWith: expect.arrayContaining([inForce]), env: given, paths: ['a folder'] });
  }
  // Without the final JSON line, what remains is one `begins` per start: two for the direct run,
  // one behind the shell.
  expect(starts.map(({ length }) => length - 1)).toEqual([2, 1]);
});
