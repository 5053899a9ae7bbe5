/*
 * Checks how the app is started again, mostly with real child processes: which command is chosen,
 * when a waiting start turns into the installed file, and what happens when a process cannot
 * finish exiting.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempDisposableSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { launchCommand } from './relaunch.ts';

// No file exists at this path, so launchCommand has to pass it over and fall back to the running
// executable.
vi.mock('../base/installed-file.ts', () => ({ INSTALLED_FILE: '/moved/Reroruv.AppImage' }));

test('an app whose file was moved while it ran still starts again', () => {
  expect(launchCommand()[0]).toBe(process.execPath);
});

test.runIf(process.platform === 'linux')('a start that has waited for an update goes on as the new version', () => {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'reroruv-new-'));
  const file = join(folder.path, 'Reroruv.AppImage');
  // The script names 0.1.1-b among its first bytes. A start from /unpacked/0.1.0-a does not find
  // its own folder name there and is replaced by the script; one from /unpacked/0.1.1-b finds it
  // and prints same.
  writeFileSync(file, '#!/bin/sh\nhome="$store/0.1.1-b"\necho new "$@"\n', { mode: 0o755 });
  const start = (version: string) => {
    const program = `import { becomeInstalledVersion } from '${new URL('relaunch.ts', import.meta.url).href}';
      becomeInstalledVersion('/unpacked/${version}', '${file}');
      console.log('same');`;
    writeFileSync(join(folder.path, 'start.mjs'), program);
    return execFileSync(process.execPath, [join(folder.path, 'start.mjs'), 'a b'], { encoding: 'utf8' });
  };
  expect([start('0.1.0-a'), start('0.1.1-b')]).toEqual(['new a b\n', 'same\n']);
});

test.runIf(process.platform === 'linux')(
  'an app that a hanging disk keeps from ending starts again, and is killed',
  async () => {
    using folder = mkdtempDisposableSync(join(tmpdir(), 'reroruv-end-'));
    const hanging = join(folder.path, 'nobody-writes');
    // Opening a pipe that has no writer blocks the reading thread, which keeps the process from
    // ending after process.exit.
    execFileSync('mkfifo', [hanging]);
    const module = (name: string): string => new URL(name, import.meta.url).href;
    const ending = (name: string, wish: string) => {
      const program = join(folder.path, name);
      writeFileSync(
        program,
        `import { readFile } from 'node:fs';
      import { startKillWatchdog } from '${module('kill-watchdog.ts')}';
      import { queueAppRelaunch } from '${module('relaunch.ts')}';
      if (process.env.AGAIN) process.exit(console.log('again'));
      process.env.AGAIN = 'yes';
      readFile('${hanging}', () => {});
      ${wish};
      setTimeout(() => process.exit(), 100);`,
      );
      const child = spawn(process.execPath, [program], { stdio: ['ignore', 'pipe', 'inherit'] });
      onTestFinished(() => void child.kill('SIGKILL'));
      return child;
    };
    const killed = once(ending('killed.mjs', `startKillWatchdog(500, '')`), 'exit');
    const followed = ending('followed.mjs', 'queueAppRelaunch()');
    expect(String(await once(followed.stdout, 'data'))).toBe('again\n');
    // The new process has printed through the inherited stdout while the first still has no exit
    // code, so the starter did not wait for it to be gone.
    expect(followed.exitCode).toBeNull();
    expect(await killed).toEqual([null, 'SIGKILL']);
  },
);
