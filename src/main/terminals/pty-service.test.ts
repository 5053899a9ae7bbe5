/*
 * Runs PtyService against real pseudo-terminals and processes in a temporary folder, with a fake
 * shell in place of the windows and their pages. `terminals` builds a service, registers its
 * channels and opens a window; `watch` then plays the page, collecting text and exit codes by
 * terminal id. The tests mostly speak through the same `pty:` channels as a page and wait by
 * polling, because the output of real processes arrives at its own pace. The cleanup stops the
 * services in `open` before it deletes the shared `folder`, in which shells may still be standing.
 */
import { spawn } from '@lydell/node-pty';
import { mkdir, mkdtemp, readFile, realpath, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { Project } from '../../lib/types/project.ts';
import type { TerminalLaunch, TerminalStart } from '../../lib/types/terminal.ts';
import { type FakePageContents, FakeShell } from '../../shell/fake.ts';
import { NO_ADDED_AGENTS } from '../agents/test-agents.ts';
import { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { processExists } from '../base/process-exists.ts';
import { WINDOW_SIZE } from './pty-output.ts';
import { PtyService, type PtyServiceOptions } from './pty-service.ts';

/**
 * Columns first, then rows, spread into the positional arguments of a request. The system's `stty
 * size` prints them the other way round.
 */
const SIZE = [80, 24] as const;
/**
 * Services that `terminals` has created in the current test. The cleanup reads them from here, so
 * their processes end even when a test fails halfway.
 */
const open: PtyService[] = [];
let folder: string;

beforeEach(async () => {
  // The temporary directory can itself be reached through a symbolic link, as on macOS. Resolving
  // it first lets the tests compare this path with the `$PWD` that a shell prints.
  folder = await realpath(await mkdtemp(join(tmpdir(), 'terminals-')));
  await mkdir(join(folder, 'sub'));
  await mkdir(join(folder, 'home'));
  // A fixed shell and an empty home keep the developer's own shell and profile files out of the
  // output. One test puts its own `.bash_profile` into that home.
  vi.stubEnv('SHELL', '/bin/bash');
  vi.stubEnv('HOME', join(folder, 'home'));
});

afterEach(async () => {
  // `splice(0)` empties the list while handing over its content, so the next test doesn't stop
  // these services again.
  await Promise.all(open.splice(0).map((service) => service.destroyAll()));
  vi.unstubAllEnvs();
  await rm(folder, { recursive: true, force: true });
});

/**
 * Options given here are spread last and replace the defaults, which describe a local project
 * without extra variables or added agents.
 */
async function terminals(options: Partial<PtyServiceOptions> = {}) {
  const shell = new FakeShell();
  await shell.app.start();
  const service = new PtyService({
    spawn,
    log: { dev: vi.fn(), info: vi.fn(), error: vi.fn() },
    projects: {
      // Only the id `p` has a project. Another id, such as `other`, gives undefined and leads to
      // the refusal of projects without a local folder.
      getProject: async (id) =>
        id === 'p' ? ({ id, name: 'P', path: folder, source: 'local' } as Project) : undefined,
    },
    scopeRoots: { resolveCompatibilityRoot: async () => null },
    acpAgents: NO_ADDED_AGENTS,
    trackProcess() {},
    threadLaunch: async () => undefined,
    projectEnvironment: async () => ({ environment: {} }),
    ...options,
  });
  service.register(new TrustedIpcMain(shell.ipc, { assertTrustedSender: () => undefined }));
  open.push(service);
  const { contents } = shell.windows.create({ url: 'file:///index.html', width: 800, height: 600 });
  await sleep(0);
  return { service, shell, ...watch(contents) };
}

/** The page's side: it listens before it asks, and acknowledges what it gets. */
function watch(contents: FakePageContents, { acknowledges = true } = {}) {
  const output: Record<string, string> = {};
  const exits: Record<string, number> = {};
  const listen = (id: string): void => {
    // Starts from nothing, so what a test reads later was sent after this request, including text
    // that the service replays.
    output[id] = '';
    contents.page.on(`pty:data:${id}`, (text) => {
      output[id] += String(text);
      // The length is counted in characters of the received string; the service passes it on to
      // the session's output as it stands.
      if (acknowledges) contents.page.send('pty:ack', id, String(text).length);
    });
    contents.page.on(`pty:exit:${id}`, (code) => {
      exits[id] = Number(code);
    });
  };
  const ask = (channel: string, id: string, ...args: unknown[]): Promise<TerminalStart> => {
    listen(id);
    return contents.page.invoke(channel, id, ...args) as Promise<TerminalStart>;
  };
  return {
    contents,
    output,
    exits,
    ask,
    write: (id: string, text: string) => contents.page.send('pty:write', id, text),
  };
}

/**
 * Takes a function rather than a value, so that each attempt reads the current state. It tries
 * every 20 ms for up to 8 seconds.
 */
const shows = (read: () => unknown, expected: unknown) =>
  vi.waitFor(() => expect(read()).toEqual(expected), { timeout: 8_000, interval: 20 });

it("gives a project the user's shell, once for each id", async () => {
  const track = vi.fn();
  const { ask, output, exits, write, contents } = await terminals({
    trackProcess: track,
    projectEnvironment: async () => ({
      environment: { FROM_PROJECT: 'yes' },
      skipped: ['API_KEY', 'DB_KEY'].map((name) => ({ name, reason: 'The keychain is locked.' })),
    }),
  });
  // Both requests go out before the first has started anything, so the second joins the pending
  // start and gets the same answer. Its lacking directory doesn't matter: the terminal opens in
  // `sub`, as the first one asked.
  const [first, second] = await Promise.all([
    ask('pty:create', 't1', 'p', 'thread', ...SIZE, undefined, 'sub'),
    contents.page.invoke('pty:create', 't1', 'p', 'thread', ...SIZE),
  ]);
  expect(second).toEqual(first);
  // One entry for two requests proves that one process was spawned. The first value is the scope
  // id, `pty:` followed by the terminal id.
  expect(track.mock.calls).toEqual([['pty:t1', 'p', 'thread', first.pid, '/bin/bash', join(folder, 'sub')]]);
  // The resize goes before the typed line, so `stty size` sees 31 rows and 101 columns instead of
  // the 24 and 80 of the start.
  contents.page.send('pty:resize', 't1', 101, 31);
  write('t1', 'echo "<$PWD $FROM_PROJECT $(stty size) $TERM>"; exit 3\r');
  await shows(() => exits, { t1: 3 });
  expect(output['t1']).toContain(`<${join(folder, 'sub')} yes 31 101 xterm-256color>`);
  // Two skipped variables with the same reason come together in a single notice.
  expect(output['t1']).toContain('Not set here: API_KEY, DB_KEY. The keychain is locked.');
});

it('refuses folders outside the project, and projects without a folder here', async () => {
  const { ask } = await terminals();
  await writeFile(join(folder, 'file'), '');
  // The link lies inside the project but points to the folder above it, so a comparison of the
  // unresolved path alone would let it pass.
  await symlink(tmpdir(), join(folder, 'link'));
  const cases: [directory: string, reason: string][] = [
    ['..', 'is outside the project'],
    [tmpdir(), 'is outside the project'],
    ['link', 'is outside the project'],
    ['file', 'path is not a directory'],
    ['missing', 'directory is unavailable'],
    ['a\0', 'directory is invalid'],
  ];
  // The same id serves for each case, because a refused start leaves neither a pending entry nor a
  // session behind.
  for (const [directory, reason] of cases)
    await expect(ask('pty:create', 'x', 'p', 't', ...SIZE, undefined, directory)).rejects.toThrow(reason);
  await expect(ask('pty:create', 'x', 'other', 't', ...SIZE)).rejects.toThrow(
    'Terminal sessions require a local Reroruv project',
  );
});

it('runs an action until its first failure, with the variables a process can have', async () => {
  const { ask, output, exits } = await terminals();
  // `1X` can't be a shell variable's name and `BAD` holds a number instead of text, yet the
  // request isn't refused for them. `false` ends the script with status 1, so the last `echo`
  // isn't reached.
  await ask(
    'pty:createAction',
    'a',
    'p',
    't',
    'echo "$WHO-$BAD"\nfalse\necho never',
    { WHO: 'me', '1X': 'no', BAD: 7 },
    ...SIZE,
  );
  await shows(() => exits, { a: 1 });
  expect(output['a']).toContain('me-');
  expect(output['a']).not.toContain('never');
  await expect(ask('pty:createAction', 'b', 'p', 't', 'x'.repeat(100_001), {}, ...SIZE)).rejects.toThrow(
    'Action script is invalid',
  );
});

it('runs the commands that the app prepares, and no others', async () => {
  const { ask, output, exits, write, service } = await terminals({
    acpAgents: {
      // The agent's update command begins with `printf`, and below a plain `printf` is accepted
      // while `/usr/bin/env` is refused.
      ensureAcpAgentsLoaded: async () => {},
      currentAcpAgents: () => [{ command: '/opt/my-agent', updateCommand: 'printf updated' }] as never,
    },
  });
  // The command prints what reached its environment: `CODEX_HOME` passes, `LD_PRELOAD` comes out
  // empty, and `NODE_USE_SYSTEM_CA` is 1 although the request didn't name it.
  await ask(
    'pty:createCommand',
    'c',
    '/bin/sh',
    ['-c', 'printf "Password: "; read -r word; echo "got $word $CODEX_HOME $LD_PRELOAD. $NODE_USE_SYSTEM_CA"; exit 4'],
    ...SIZE,
    undefined,
    { CODEX_HOME: '/codex', LD_PRELOAD: '/evil.so' },
  );
  await shows(() => output['c'], 'Password: ');
  // The command counts as running before anybody has typed, since its argument list is known from
  // the start and no process table is needed.
  expect(await service.runningCommands()).toMatchObject([{ id: 'c', argv: ['/bin/sh', '-c', expect.any(String)] }]);
  write('c', 'secret\r');
  await shows(() => exits['c'], 4);
  expect(output['c']).toContain('got secret /codex . 1');
  await ask('pty:createCommand', 'd', 'printf', ['hello'], ...SIZE);
  await shows(() => exits['d'], 0);
  await expect(ask('pty:createCommand', 'e', '/usr/bin/env', [], ...SIZE)).rejects.toThrow(
    'Refusing to start unknown harness command: /usr/bin/env',
  );
});

it('knows what was typed into a shell and still runs, without the helpers of its prompt', async () => {
  // A login shell reads this file first, so `sleep 991` starts before anything is typed and stands
  // in for a helper of the prompt.
  await writeFile(join(folder, 'home/.bash_profile'), 'sleep 991 &\n');
  const { ask, write, contents } = await terminals();
  const running = (id: string) => contents.page.invoke('pty:running', id);
  await ask('pty:create', 's', 'p', 't', ...SIZE);
  await ask('pty:createAction', 'a', 'p', 't', 'sleep 992', {}, ...SIZE);
  // The system tells in whole seconds when a process began.
  await sleep(2_200);
  // `cd .` is built into the shell: it marks the moment of the first entered line without starting
  // a process. By now `sleep 991` is older than that moment less the one second of slack, so the
  // list is empty.
  write('s', 'cd .\r');
  expect(await running('s')).toEqual([]);
  // `sleep 993` loses its parent, the subshell, at once and must still be found. The trailing `:`
  // keeps `sh` alive as the parent of `sleep 994`, so `sh` is told and its child is not.
  write('s', '(sleep 993 &)\rsh -c "sleep 994; :"\r');
  await expect
    .poll(async () => (await running('s')) as string[], { timeout: 8_000 })
    .toEqual(expect.arrayContaining(['sleep 993', 'sh -c sleep 994; :']));
  // An action is told by the words of its script, so nobody needs to have typed into it.
  expect(await running('a')).toEqual(['sleep 992']);
});

it('survives a reload of the page, and tells that it would not survive a restart', async () => {
  const { ask, output, write, contents, service } = await terminals();
  const { pid } = await ask('pty:create', 's', 'p', 't', ...SIZE);
  // The right arrow key, which writes no text and therefore doesn't count as something that a
  // restart would lose.
  write('s', '\u001B[C');
  expect(service.holdsText()).toBe(false);
  write('s', 'echo $((40');
  expect(service.holdsText()).toBe(true);
  write('s', ' + 2))before\r');
  // The terminal echoes the typed sum as it was entered, so `42` can only come from the shell
  // having worked it out.
  await vi.waitFor(() => expect(output['s']).toContain('42before'));
  contents.reload();
  // The new document asks while it is still loading.
  const again = watch(contents);
  // The same pid shows that the shell before the reload was found again, not replaced.
  expect(await again.ask('pty:create', 's', 'p', 't', ...SIZE)).toEqual({ id: 's', pid });
  await vi.waitFor(() => expect(again.output['s']).toContain('42before'));
  again.write('s', 'echo $((40 + 2))after\r');
  await vi.waitFor(() => expect(again.output['s']).toContain('42after'));
});

it('shows what a command has written to whoever looks later, and waits for no earlier reader', async () => {
  const { ask, output, exits, contents } = await terminals();
  // A first reader that listens but doesn't acknowledge. Its backlog must not hold up the reader
  // who comes later.
  contents.page.on('pty:data:c', () => undefined);
  // Writes two output windows of `x` before the prompt. `Password?` can therefore appear only once
  // the process no longer waits for acknowledgements that the first reader doesn't send.
  const script = `head -c ${2 * WINDOW_SIZE} /dev/zero | tr '\\0' x; echo; echo 'Password?'; read -r word; echo "<$word>"`;
  const command = ['sh', ['-c', script], ...SIZE] as const;
  const { pid } = (await contents.page.invoke('pty:createCommand', 'c', ...command)) as TerminalStart;
  await sleep(200);
  expect(await ask('pty:createCommand', 'c', ...command)).toEqual({ id: 'c', pid });
  await vi.waitFor(() => expect(output['c']).toContain('Password?'), 8_000);
  contents.page.send('pty:write', 'c', 'open\r');
  await shows(() => exits, { c: 0 });
  expect(output['c']).toContain('<open>');
});

it('shows an action again after a reload, and never runs it a second time', async () => {
  const { ask, exits, contents } = await terminals();
  // Each run would add a line to the file `runs`, which makes the number of runs countable at the
  // end.
  await ask('pty:createAction', 'a', 'p', 't', 'echo run >> runs; echo built; exit 3', {}, ...SIZE);
  await shows(() => exits, { a: 3 });
  // Twice, because telling the result to one page must not use it up for the next.
  for (const _reload of [1, 2]) {
    contents.reload();
    const again = watch(contents);
    // The empty script is accepted here, since a kept terminal is looked for before the script is
    // checked.
    await again.ask('pty:createAction', 'a', 'p', 't', '', {}, ...SIZE);
    await shows(() => again.exits, { a: 3 });
    expect(again.output['a']).toBe('built\r\n');
  }
  expect(await readFile(join(folder, 'runs'), 'utf8')).toBe('run\n');
  await contents.page.invoke('pty:destroy', 'a');
  // After the destroy nothing is kept under the id, so the same empty script is now refused.
  await expect(ask('pty:createAction', 'a', 'p', 't', '', {}, ...SIZE)).rejects.toThrow('Action script is invalid');
});

it('finishes a long command whose window was closed, but no shell, and tells the next one', async () => {
  const { shell, contents, service, ask } = await terminals();
  const marker = join(folder, 'runs');
  const script = `echo run >> ${marker}; seq 1 300000; echo done; exit 5`;
  // Without acknowledgements the command gets stuck in the middle of its numbers, so it is still
  // running when the window closes.
  const silent = watch(contents, { acknowledges: false });
  const { pid } = await silent.ask('pty:createCommand', 'c', 'sh', ['-c', script], ...SIZE);
  await sleep(300);
  const opened = await ask('pty:create', 's', 'p', 't', ...SIZE);
  await service.releaseWindow();
  // The command outlives the closing window, the shell doesn't.
  expect([pid, opened.pid].map(processExists)).toEqual([true, false]);
  shell.windows.all()[0]?.destroy();
  const next = shell.windows.create({ url: 'file:///index.html', width: 800, height: 600 });
  await sleep(10);
  const page = watch(next.contents);
  // Another terminal of the new window; nobody has asked for the command yet.
  await page.ask('pty:createCommand', 'other', 'sh', ['-c', 'true'], ...SIZE);
  // The request from the new page made the service give up on the old one and forgive its
  // unacknowledged text, so the command can run to its end unseen.
  await vi.waitFor(() => expect(processExists(pid)).toBe(false));
  await sleep(300);
  // Asked for only after its end, the command is shown from what was kept, with its old pid and
  // exit code 5. The marker file confirms that it didn't run again.
  expect(await page.ask('pty:createCommand', 'c', 'sh', ['-c', script], ...SIZE)).toEqual({ id: 'c', pid });
  await shows(() => page.exits['c'], 5);
  expect(page.output['c']).toMatch(/300000\r\ndone\r\n$/);
  expect(await readFile(marker, 'utf8')).toBe('run\n');
});

it('stops a silent command, but none that the page holds up', async () => {
  const log = { dev: vi.fn(), info: vi.fn(), error: vi.fn() };
  const { ask, exits, output, service, contents } = await terminals({ log });
  // `sleep 60` writes nothing, so its silence adds up towards the limit of 60,000 ms.
  await ask('pty:createCommand', 'hung', 'sh', ['-c', 'sleep 60'], ...SIZE, 60_000);
  const silent = watch(contents, { acknowledges: false });
  const { pid } = await silent.ask('pty:createCommand', 'full', 'sh', ['-c', 'seq 1 900000'], ...SIZE, 60_000);
  // The page has its fill; a moment later the command is stopped, too.
  await vi.waitFor(() => expect(silent.output['full']?.length).toBeGreaterThanOrEqual(WINDOW_SIZE));
  await sleep(300);
  // The computer has slept for an hour.
  const now = Date.now();
  // The sweep adds up the milliseconds it is given and doesn't read the clock, so an hour's jump
  // must stop nothing.
  vi.spyOn(Date, 'now').mockImplementation(() => now + 3_600_000);
  service.sweepIdleSessions(5_000);
  vi.restoreAllMocks();
  expect(log.info).not.toHaveBeenCalled();
  // 5,000 and 55,000 make exactly 60,000, which already reaches the limit. The command that the
  // page holds up is set back to 0 in each sweep.
  service.sweepIdleSessions(55_000);
  // The status is 1 because the service sets it for a command it stops itself. Comparing the whole
  // object also shows that `full` hasn't ended.
  await shows(() => exits, { hung: 1 });
  expect(output['hung']).toContain(
    '\r\n\u001B[33m[Reroruv] No activity for 60s   the process appears hung and was stopped automatically.\u001B[0m\r\n',
  );
  expect(processExists(pid)).toBe(true);
});

it('ends with everything that runs in it', async () => {
  const { ask, write, service, exits, contents } = await terminals();
  const { pid } = await ask('pty:create', 's', 'p', 't', ...SIZE);
  // One that ignores the hang-up, and one whose parent is gone.
  write('s', `nohup sleep 71 > /dev/null & echo $! > ${folder}/a; (sleep 72 & echo $! > ${folder}/b)\r`);
  // Repeats until both files exist and hold the pids of living processes; a missing file simply
  // fails one attempt.
  const pids = await vi.waitFor(async () => {
    const found = await Promise.all(['a', 'b'].map(async (name) => Number(await readFile(join(folder, name), 'utf8'))));
    expect(found.every((each) => each > 0 && processExists(each))).toBe(true);
    return [pid, ...found];
  });
  await contents.page.invoke('pty:destroy', 's');
  expect(pids.filter(processExists)).toEqual([]);
  // The session is forgotten before its process is stopped, so the page hears of no exit that it
  // asked for itself.
  expect(exits).toEqual({});

  // A start gives way for a turn before it does its work, so a destroy that follows at once still
  // finds it pending and cancels it.
  const cancelled = ask('pty:create', 'late', 'p', 't', ...SIZE);
  await Promise.all([expect(cancelled).rejects.toThrow('Terminal creation was cancelled'), service.destroy('late')]);
  await service.destroyAll();
  await expect(ask('pty:create', 'z', 'p', 't', ...SIZE)).rejects.toThrow('Terminal service has stopped');
});

it('opens shells on other machines, and removes their credentials when they end', async () => {
  const launch = (remoteCwd: string) =>
    ({
      vantleId: 'v',
      vantleName: 'Attic',
      executable: '/bin/sh',
      args: ['-c', 'read -r line; read -r line; exit 6'],
      environment: { PATH: process.env['PATH'] ?? '' },
      localCwd: folder,
      remoteCwd,
      dispose: vi.fn(async () => {}),
    }) satisfies TerminalLaunch;
  // One for each request: the first is used, the second leads to the same place and is not needed,
  // and the third differs in its directory and is refused.
  const launches = [launch('~'), launch('~'), launch('/srv')];
  const [first, second, third] = launches;
  const { ask, exits, write, service } = await terminals({ vantleLaunch: async () => launches.shift() ?? launch('~') });
  const started = await ask('pty:createVantle', 'v1', 'v', ...SIZE);
  expect(await ask('pty:createVantle', 'v1', 'v', ...SIZE)).toEqual(started);
  await expect(ask('pty:createVantle', 'v1', 'v', ...SIZE)).rejects.toThrow(
    'This terminal belongs to another Vantle or directory. Open a new terminal.',
  );
  expect([first, second, third].map((each) => each?.dispose.mock.calls.length)).toEqual([0, 1, 1]);
  // Nobody has entered a line yet, so a shell on another machine isn't counted. After the first
  // return it is, though what runs there remains unknown.
  expect(await service.runningCommands()).toEqual([]);
  write('v1', '\r');
  expect(await service.runningCommands()).toMatchObject([{ id: 'v1', argv: ['A terminal on', 'Attic'] }]);
  write('v1', '\r');
  await shows(() => exits, { v1: 6 });
  expect(first?.dispose).toHaveBeenCalledOnce();
});
