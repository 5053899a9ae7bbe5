/*
 * Runs discovery, probing and launching against real shell scripts instead of mocked processes.
 * Before each test a new temporary folder goes to the front of `PATH`; `program` puts scripts
 * there and discovery finds them by name. The runtime cache belongs to the imported module and
 * outlives a test, so every script has a name that no other test writes.
 */
import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  discoverHarnessRuntimes,
  prepareHarnessInvocation,
  prepareNativeInvocation,
  probeHarnessRuntime,
  readHarnessHomeFile,
  runHarnessCommand,
  writeHarnessHomeFile,
} from './harness-runtime.ts';

let home: string;
beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'runtime-'));
  // The earlier path stays behind the new folder because a script below calls `head`.
  vi.stubEnv('PATH', `${home}:${process.env.PATH}`);
});
afterEach(async () => {
  vi.unstubAllEnvs();
  await rm(home, { recursive: true });
});

const program = (name: string, script: string) =>
  writeFile(join(home, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });

/**
 * The forced look skips any cached answer, such as a null from before the script was written.
 */
async function probe(name: string, script: string) {
  await program(name, script);
  const runtime = (await discoverHarnessRuntimes([name], { force: true })).get(name);
  if (!runtime) throw new Error(`${name} was not found`);
  expect(runtime).toEqual({
    command: name,
    executable: join(home, name),
    resolvedPath: join(home, name),
    target: { kind: 'native' },
  });
  return probeHarnessRuntime(runtime, ['--version']);
}

test('a program is found on the search path and asked for its version', async () => {
  // `$1` is the argument that `probe` passes, and the 1 after "untracked" is the `DO_NOT_TRACK`
  // that probing adds to the environment.
  expect(await probe('agent-a', 'echo "agent $1 1.2.3, untracked: $DO_NOT_TRACK"')).toEqual({
    ok: true,
    stdout: 'agent --version 1.2.3, untracked: 1\n',
    stderr: '',
  });
  expect(await probe('agent-b', 'echo "needs a key" >&2; exit 3')).toEqual({ ok: false, reason: 'needs a key' });
  // With nothing printed on either stream, the reason falls back to the exit code.
  expect(await probe('agent-c', 'exit 1')).toEqual({ ok: false, reason: 'Harness probe exited with code 1' });
  // Each stream stays below the limit of 262,144 bytes, but the 400,000 of both together exceed
  // it: the limit holds for their sum.
  expect(await probe('agent-d', 'head -c 200000 /dev/zero; head -c 200000 /dev/zero >&2')).toEqual({
    ok: false,
    reason: 'Harness probe produced too much output',
  });
  // The bytes are FF FE, the UTF-16 little-endian byte order mark, then "a" in two bytes. Decoding
  // must drop the mark and the zero byte.
  expect(await probe('agent-e', "printf '\\377\\376a\\000'")).toMatchObject({ stdout: 'a' });
});

test('what is not installed is remembered until a forced look', async () => {
  expect((await discoverHarnessRuntimes(['agent-late'])).get('agent-late')).toBeNull();
  await program('agent-late', 'true');
  expect((await discoverHarnessRuntimes(['agent-late'])).get('agent-late')).toBeNull();
  expect((await discoverHarnessRuntimes(['agent-late'], { force: true })).get('agent-late')).not.toBeNull();

  // Also by who asks all the time, though only after a while.
  const start = Date.now();
  const clock = vi.spyOn(Date, 'now');
  const isFound = async (seconds: number) => {
    clock.mockReturnValue(start + seconds * 1_000);
    return (await discoverHarnessRuntimes(['agent-later'])).get('agent-later') !== null;
  };
  expect(await isFound(0)).toBe(false);
  await program('agent-later', 'true');
  // The null stored at 0 s is 40 s old at the second look, within the 60 s lifetime, and 80 s old
  // at the third, which searches again. If a cached read renewed the age, it would be only 40 s at
  // the third look and the program would stay hidden.
  expect([await isFound(40), await isFound(80)]).toEqual([false, true]);
  // `afterEach` restores only the environment, so the clock has to be put back here.
  clock.mockRestore();
});

test('a project inside a Linux distribution is served by what is installed there, else by Windows', async () => {
  await program('agent-both', 'true');
  await program('agent-windows', 'true');
  const inLinux = (command: string) =>
    ({
      command,
      executable: 'wsl.exe',
      resolvedPath: `/usr/bin/${command}`,
      target: { kind: 'wsl', distribution: 'Debian' },
    }) as const;
  // Names it leaves out of the map count as not installed in Linux.
  const wsl = {
    discover: async (commands: readonly string[]) =>
      new Map(commands.filter((name) => /both|linux/.test(name)).map((name) => [name, inLinux(name)])),
  };
  const placesFor = async (projectPath: string) =>
    Object.fromEntries(
      [
        ...(await discoverHarnessRuntimes(
          ['agent-both', 'agent-linux', 'agent-windows', 'agent-no'],
          { projectPath },
          wsl,
        )),
      ].map(([name, runtime]) => [name, runtime?.target.kind ?? null]),
    );
  // Without a distribution the native search comes first and only what it misses is asked of
  // Linux, so `agent-both` never gets there.
  expect(await placesFor('C:\\work')).toEqual({
    'agent-both': 'native',
    'agent-linux': 'wsl',
    'agent-windows': 'native',
    'agent-no': null,
  });
  // Now Linux is asked first and the native search is the fallback. The cache key includes the
  // distribution, so the "native" just stored for `agent-both` is not reused.
  expect(await placesFor('\\\\wsl$\\Debian\\home')).toEqual({
    'agent-both': 'wsl',
    'agent-linux': 'wsl',
    'agent-windows': 'native',
    'agent-no': null,
  });
});

test('a harness keeps its temporary files in the folder it works in, and its failure says what it said', async () => {
  // `codex` need not be installed: outside Windows the name is taken as it is and searched for
  // only at the start.
  const invocation = await prepareHarnessInvocation('codex', ['exec'], { cwd: home });
  const temporary = join(home, '.tdl', 'tmp');
  expect(invocation).toMatchObject({
    command: 'codex',
    args: ['exec'],
    cwd: home,
    shell: false,
    env: { TMPDIR: temporary, TEMP: temporary, TMP: temporary },
  });
  expect(await readdir(temporary)).toEqual([]);

  await program('agent-f', 'echo "no such model" >&2; exit 2');
  await expect(runHarnessCommand('agent-f', [])).rejects.toMatchObject({ message: 'no such model', exitCode: 2 });
  await expect(runHarnessCommand('agent-none', [])).rejects.toThrow();
  // Its files are on this system, for the caller to read.
  expect([await readHarnessHomeFile('agent-f', 'a'), await writeHarnessHomeFile('agent-f', '../a', '')]).toEqual([
    undefined,
    false,
  ]);
});

test('a Windows batch file is never started without its PowerShell companion', async () => {
  await program('agent-plain', 'true');
  // Passing `win32` takes the Windows branch on any system. The file has no batch ending, so it is
  // started directly and "a b" stays one argument.
  expect(await prepareHarnessInvocation('agent-plain', ['a b'], { cwd: home }, 'win32')).toMatchObject({
    command: 'agent-plain',
    args: ['a b'],
    cwd: home,
    runtime: { executable: join(home, 'agent-plain') },
  });
  await expect(prepareHarnessInvocation('agent-none', [], {}, 'win32')).rejects.toThrow(
    'agent-none was not found on Windows or in any WSL distribution',
  );
  const executable = join(home, 'codex.cmd');
  const runtime = { command: 'codex', executable, resolvedPath: executable, target: { kind: 'native' } } as const;
  // Neither `codex.ps1` nor, with an empty `PATH`, a PowerShell is found here. The call has to
  // fail rather than fall back to a shell, where `&` would separate commands.
  await expect(prepareNativeInvocation(runtime, ['a & b'], { PATH: '' }, 'win32')).rejects.toThrow(
    'codex uses a Windows command shim without a safe PowerShell companion',
  );
});
