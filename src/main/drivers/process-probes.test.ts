/*
 * Tests what is read from lsof and ps. The first test has a script answer as lsof and passes
 * "darwin" as the platform, so that the Mac's way of reading also runs on Linux. The second looks
 * up a real child process in the process table.
 */
import { spawn } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openForWriting } from '../base/open-for-writing.ts';
import { readProcessTable } from '../base/process-table.ts';
import { resolveWorkingDirectories } from './process-probes.ts';

test.skipIf(process.platform === 'win32')(
  'a Mac’s files and folders are known by their names, also accented ones',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'lsof-'));
    onTestFinished(() => {
      vi.unstubAllEnvs();
      rmSync(folder, { recursive: true });
    });
    // The script's folder comes first, so it is found before an installed lsof.
    vi.stubEnv('PATH', `${folder}:${process.env['PATH']}`);
    const answers = (text: string) =>
      writeFileSync(join(folder, 'lsof'), `#!/bin/sh\ncat <<'END'\n${text}\nEND\n`, { mode: 0o755 });

    // The second name has a real backslash before x41. The answer doubles it, so it must not be
    // decoded to the letter A.
    const paths = ['/Users/jörg/log.txt', '/Users/zoë/a\\x41.txt', '/Users/zoë/read.txt'];
    answers(String.raw`p7
f3
aw
n/Users/j\xc3\xb6rg/log.txt
f4
au
n/Users/zoë/a\\x41.txt
f5
ar
n/Users/zoë/read.txt`);
    // The third file is open for reading alone ("ar") and so is left out.
    expect([...(await openForWriting(new Set(paths), 'darwin'))]).toEqual([
      [paths[0], false],
      [paths[1], false],
    ]);
    answers(String.raw`p7
fcwd
n/Users/j\xc3\xb6rg`);
    expect([...(await resolveWorkingDirectories([7], 'darwin'))]).toEqual([[7, '/Users/jörg']]);
  },
);

test.skipIf(process.platform === 'win32')(
  'a command is known whole, however narrow a terminal the app was started in',
  async () => {
    vi.stubEnv('COLUMNS', '80');
    // The dashes are a comment in the child's code: they make its command far longer than 80
    // columns without changing what it does.
    const child = spawn(process.execPath, ['-e', `setTimeout(() => {}, 9_000) // ${'-'.repeat(300)}`], {
      stdio: 'ignore',
    });
    onTestFinished(() => {
      vi.unstubAllEnvs();
      child.kill();
    });
    expect((await readProcessTable()).get(child.pid ?? 0)?.command).toBe(child.spawnargs.join(' '));
  },
);
