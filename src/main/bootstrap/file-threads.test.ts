/*
 * Checks in a process of its own that reads which never end leave threads for others. A fresh
 * process is needed because the thread pool takes its size once, at first use.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { mkdtempDisposableSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';

test.runIf(process.platform === 'linux')('files are read while a dozen questions hang', () => {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'reroruv-threads-'));
  const hanging = join(folder.path, 'nobody-writes');
  // Opening a pipe for reading blocks until someone opens it for writing.
  execFileSync('mkfifo', [hanging]);
  const program = `
    import { readFile } from 'node:fs/promises';
    import { openFileThreads } from '${new URL('file-threads.ts', import.meta.url).href}';
    openFileThreads();
    for (let count = 0; count < 12; count += 1) void readFile('${hanging}');
    await readFile('/dev/null');
    console.log('read', process.env.UV_THREADPOOL_SIZE);
    process.kill(process.pid, 'SIGKILL');`;
  // A size already set would make `openFileThreads` return early.
  const { UV_THREADPOOL_SIZE: _, ...env } = process.env;
  const { stdout } = spawnSync(process.execPath, ['--input-type=module', '--eval', program], {
    env,
    encoding: 'utf8',
    timeout: 10_000,
    killSignal: 'SIGKILL',
  });
  // Twelve of 32 threads hang; with four, nothing would be printed.
  expect(stdout).toBe('read undefined\n');
});
