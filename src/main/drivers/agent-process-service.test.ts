/*
 * Tests how the app keeps hold of the processes its harnesses start: finding them, judging what a
 * command left running, and ending them, also after a crash. The first group mixes real shells
 * with invented process tables, passed in as `readTable`, so that start times and parents can be
 * chosen freely. Its tests share a temporary folder, a journal and the list of started children,
 * all renewed or emptied around each test. The usual order is to claim a session for a project and
 * thread, watch a root pid under it, and then scan, ask or kill. The later groups check the
 * parsers, the reaper and the idle ledger with made-up input alone.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { OwnedProcessJournal } from '../base/owned-process-journal.ts';
import { processExists } from '../base/process-exists.ts';
import { INSTANCE_OWNER_ID, OWNED_PROCESS_MARKER, OWNED_SESSION_MARKER } from '../base/process-ownership.ts';
import type { AgentProcessService } from './agent-process-service.ts';
import { HarnessIdleLedger } from './harness-idle-ledger.ts';
import { parseLsofPorts, parseNetstat, type ProcessOwnership } from './process-probes.ts';
import { type ProcessJournal, reapOrphans } from './process-reaper.ts';
import { testProcesses } from './test-processes.ts';
import {
  parseUnixProcesses,
  parseWindowsProcesses,
  type ProcessEntry,
  ProcessTable,
  readProcessTable,
} from '../base/process-table.ts';

/**
 * The trailing underscore keeps Node's global `process` reachable, which the tests use beside it.
 * Without a start time the key is left out altogether, as for a system that doesn't tell it.
 */
const process_ = (pid: number, parentPid: number, command = `p${pid}`, startedAt?: number): ProcessEntry => ({
  pid,
  parentPid,
  command,
  cpuPercent: 1,
  memoryBytes: 2,
  ...(startedAt === undefined ? {} : { startedAt }),
});

describe.skipIf(process.platform === 'win32')('AgentProcessService', () => {
  let folder: string;
  let journal: OwnedProcessJournal;
  const started: ChildProcess[] = [];

  beforeEach(async () => {
    folder = await mkdtemp(join(tmpdir(), 'agent-processes-'));
    journal = new OwnedProcessJournal(join(folder, 'owned-processes.json'));
  });
  afterEach(async () => {
    // `splice(0)` also empties the list, so that `started[0]` in a later test is that test's own
    // first child.
    for (const child of started.splice(0))
      if (child.pid !== undefined && child.exitCode === null) child.kill('SIGKILL');
    // Pending writes are finished before the folder goes; otherwise one could land in a folder
    // that is being removed.
    await journal.flush();
    await rm(folder, { recursive: true, force: true });
  });

  /** A shell that runs another program and waits for it. */
  const startTree = (): number => {
    // The `true` after it keeps the shell from replacing itself with `sleep`, so that there are
    // two processes, a root and one below it. The two variables mark both as this instance's and
    // as session s1's.
    const child = spawn('sh', ['-c', 'sleep 60; true'], {
      stdio: 'ignore',
      env: { ...process.env, [OWNED_PROCESS_MARKER]: INSTANCE_OWNER_ID, [OWNED_SESSION_MARKER]: 's1' },
    });
    started.push(child);
    return child.pid ?? 0;
  };
  // The scan is forced so that the list reflects the processes of this moment. A root is missing
  // from the list unless it was watched with `true` as the last argument.
  const listedBelow = async (service: AgentProcessService): Promise<number[]> => {
    await service.scan({ force: true });
    return (await service.list('p', 't', false)).map(({ pid }) => pid);
  };

  it('finds what a harness started, stops it for its thread alone and journals the root', async () => {
    const changed = vi.fn();
    const service = testProcesses({ journal, onThreadProcessesChanged: changed });
    const root = startTree();
    service.claimSession('s1', 'p', 't');
    service.watchProcess('s1', root, 'sh', folder);
    // Pid 0 stands for a program that failed to start. It must add nothing: the full list further
    // down has exactly two entries.
    service.watchProcess('s1', 0, 'never started', folder);
    // The shell may not have started its `sleep` yet, so this polls until the list has something
    // in it; an empty list gives `false` and another try.
    const [below] = await vi.waitUntil(async () => {
      const pids = await listedBelow(service);
      return pids.length > 0 && pids;
    });
    expect(changed).toHaveBeenCalledWith('p', 't');
    expect(await service.listAll()).toMatchObject([
      { pid: root, parentPid: 0, threadId: 't', cwd: folder },
      { pid: below, parentPid: root, command: 'sleep 60', memoryBytes: expect.any(Number) },
    ]);
    // The array must match in length too, so this shows that the root alone is written down and
    // not the `sleep` below it.
    await journal.flush();
    expect(await journal.load()).toMatchObject([{ pid: root, command: 'sh' }]);
    expect((await service.readOwnership([root])).get(root)).toEqual({
      owned: true,
      instance: INSTANCE_OWNER_ID,
      sessionId: 's1',
    });

    // The right project isn't enough: the thread must match as well.
    await expect(service.killProcess('p', 'other', below ?? 0)).rejects.toThrow(
      `Process ${below} does not belong to this thread`,
    );
    // The parent of the test run is a living process that the service knows nothing of.
    await expect(service.killProcessGlobal(process.ppid)).rejects.toThrow('was not started by the app');
    await service.killAll();
    expect([root, below].some((pid) => processExists(pid ?? 0))).toBe(false);
    expect(await journal.load()).toEqual([]);
  });

  it('knows what the commands of a thread have left running, and nothing else that runs', async () => {
    // All three began at time 0, long before the command's span of 60,000 to 61,000. What starts
    // at 60,500 below falls into that span.
    const [harness, server, user] = [process_(10, 1, 'pi', 0), process_(11, 10, 'server', 0), process_(20, 1, 'sh', 0)];
    const command = { from: 60_000, to: 61_000 };
    let running: ProcessEntry[] = [];
    const service = testProcesses({
      journal,
      // `running` is read anew at each look, so assigning to it is how the test lets processes
      // come and go.
      readTable: async () => new ProcessTable([process_(process.pid, 0), harness, server, user, ...running]),
    });
    service.claimSession('s1', 'p', 't');
    service.claimSession('pty:1', 'p', 't');
    service.watchProcess('s1', harness.pid, 'pi', folder);
    service.watchProcess('pty:1', user.pid, 'sh', folder);
    // An editor in the user's own terminal began during the command, yet it hangs below pid 20 and
    // not below the harness, so it isn't the command's.
    running = [process_(21, user.pid, 'vim', 60_500)];
    expect(await service.leftBy('s1', 't', [command])).toBeUndefined();
    vi.spyOn(service, 'detectPorts').mockImplementation(
      async (pids) => new Map(pids.includes(15) ? [[15, [5173]]] : []),
    );
    const line = '/bin/bash -c source /tmp/env && npm run dev';
    // One chain runs from the harness: 10, 8, 9, 12, 13, 14, 15. The sandbox wrappers and the
    // shell come first, and the program that the user would recognise, `npm run dev`, is 13. Pid
    // 18 hangs directly below the harness.
    running = [
      process_(8, harness.pid, `/tmp/arg0/codex-linux-sandbox --command-cwd /shop -- ${line}`, 60_500),
      process_(9, 8, `bwrap --ro-bind / / -- ${line}`, 60_500),
      process_(12, 9, line, 60_500),
      process_(13, 12, 'npm run dev', 60_500),
      process_(14, 13, 'sh -c vite', 60_500),
      process_(15, 14, 'node vite', 60_500),
      // The harness itself looks something up.
      process_(18, harness.pid, 'git status', 60_500),
    ];
    // Without a command's span nothing can be put down to a command, although the processes are
    // there.
    expect(await service.leftBy('s1', 't', [])).toBeUndefined();
    expect(await service.leftBy('s1', 't', [command])).toBe('work');
    // No span is passed this time; the answer comes from what the call before has found and the
    // service remembered.
    expect(await service.leftBy('s1', 't', []), 'in a later turn').toBe('work');
    expect(await service.leftBy('s2', 'other', [])).toBeUndefined();
    // Drops pid 18 and leaves the chain. What remains is a server, as pid 15 listens on 5173, so
    // the answer turns from `work` to `service`.
    running = running.slice(0, 6);
    expect(await service.leftBy('s1', 't', []), 'a server').toBe('service');
    // The whole chain counts as one entry, named by neither the sandbox nor the shell around it.
    expect(await service.leftRunning()).toMatchObject([{ name: 'npm run dev', threadId: 't', endsWith: 'app' }]);
    // Left by a harness that serves several sessions, whose mark none of them can be told by.
    service.watchProcess(undefined, 30, 'codex app-server', folder);
    running = [
      process_(16, 1, 'gpg-agent --daemon', 60_500),
      process_(17, 1, '/opt/envs/web/bin/caddy run', 60_500),
      process_(30, 1, 'codex app-server', 0),
      process_(31, 30, 'python train.py', 60_500),
    ];
    // The mark proves this instance but names no session, so the thread has to be worked out from
    // the command's span and from who has a harness of its own.
    const mark = { owned: true, instance: INSTANCE_OWNER_ID, sessionId: null };
    vi.spyOn(service, 'readOwnership').mockImplementation(async (pids) => new Map(pids.map((pid) => [pid, mark])));
    expect(await service.leftBy('s1', 't', [])).toBeUndefined();
    expect(await service.leftRunning()).toEqual([]);
    // Session s1 has its own harness, pid 10, and what that starts would hang below it. So s1 gets
    // none of these, even with the matching span, while s2, for which no harness is watched, does.
    expect(await service.leftBy('s1', 't', [command]), 'with a harness of its own').toBeUndefined();
    expect(await service.leftBy('s2', 'other', [command])).toBe('work');
    // `gpg-agent` is left out although it began in the span, and `caddy` is named without its
    // folder.
    expect(await service.leftRunning()).toMatchObject([
      { name: 'python train.py', threadId: 'other' },
      { name: 'caddy run', threadId: 'other' },
    ]);
    // The last argument is a time: both processes began at 60,500, before 61,000, and so count as
    // a service instead of work still to be waited for.
    expect(await service.leftBy('s2', 'other', [], 61_000), 'long before').toBe('service');
    // The number and start stay those of the Python entry, so the process is still remembered for
    // the thread without a span. Watch mode makes it a service though it has no port.
    running = [process_(30, 1, 'codex app-server', 0), process_(31, 30, 'npx tsc -w', 60_500)];
    expect(await service.leftBy('s2', 'other', []), 'what never ends by itself').toBe('service');
    // It writes nothing by itself.
    running = [process_(16, 1, 'java -cp gradle.jar org.gradle.launcher.daemon.bootstrap.GradleDaemon 9.2', 60_500)];
    expect(await service.leftBy('s2', 'other', [command])).toBeUndefined();
    running = [];
    expect(await service.leftBy('s2', 'other', [])).toBeUndefined();
  });

  it("touches and forgets nothing while the process table can't be read", async () => {
    const log = { dev: vi.fn(), info: vi.fn(), error: vi.fn() };
    // Called through a closure below, so that the test can mend the reading later without a new
    // service.
    let table = (): Promise<ProcessTable> => Promise.reject(new Error('no ps'));
    const service = testProcesses({ journal, log, readTable: () => table() });
    const root = startTree();
    service.claimSession('s1', 'p', 't');
    service.watchProcess('s1', root, 'sh', folder);
    await service.killThread('p', 't');
    expect(log.error).toHaveBeenCalledWith('Processes were left running: the process table could not be read');
    expect(processExists(root)).toBe(true);
    table = () => readProcessTable();
    // The failed attempt must not have dropped its record, or this second one would find nothing
    // to end.
    await service.killThread('p', 't');
    expect(processExists(root)).toBe(false);
  });

  it('knows its own after the clock was set, and what has ended since', async () => {
    const service = testProcesses();
    service.claimSession('s1', 'p', 't');
    const [root, other] = [startTree(), startTree()];
    for (const pid of [root, other]) service.watchProcess('s1', pid, 'sh', folder, true);
    const listedAfter = (hours: number): Promise<number[]> => {
      // Faking `Date` alone leaves real timers running, which the process calls may need. Real
      // time returns after each listing, so the shifts don't add up: the second is one hour behind
      // the true time, not level with it.
      vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + hours * 3_600_000 });
      return listedBelow(service).finally(() => vi.useRealTimers());
    };
    expect(await listedAfter(1)).toEqual(expect.arrayContaining([root, other]));
    started[0]?.kill('SIGKILL');
    // A killed child keeps its number until it has been reaped, so the listing has to wait.
    await vi.waitUntil(() => !processExists(root));
    const left = await listedAfter(-1);
    expect([root, other].map((pid) => left.includes(pid))).toEqual([false, true]);
  });

  it('knows its own also where the system tells their start by the clock of that time', async () => {
    const root = startTree();
    const beganAt = Date.now();
    const service = testProcesses({ readTable: async () => new ProcessTable([process_(root, 1, 'sh', beganAt)]) });
    service.claimSession('s1', 'p', 't');
    service.watchProcess('s1', root, 'sh', folder, true);
    // The clock goes back a minute after the start, so the reported start lies 60 seconds in the
    // future and must still be accepted.
    vi.useFakeTimers({ toFake: ['Date'], now: beganAt - 60_000 });
    expect(await listedBelow(service).finally(() => vi.useRealTimers())).toEqual([root]);
  });

  it('never takes a newer process with the same number for its own', async () => {
    const root = startTree();
    const service = testProcesses({
      // Here the start lies a minute after the process was watched, which means that the number
      // has passed to another program. `stopRecorded` still answers `true`, as nothing of its own
      // is left.
      readTable: async () => new ProcessTable([process_(root, process.pid, 'sh', Date.now() + 60_000)]),
    });
    service.watchProcess('s1', root, 'sh', folder);
    expect(await service.stopRecorded(['s1'])).toBe(true);
    expect(processExists(root)).toBe(true);
  });

  it('ends what a crashed harness left in a folder that goes, and nothing elsewhere', async () => {
    const service = testProcesses({ journal });
    service.claimSession('s1', 'p', 't');
    const env = { ...process.env, [OWNED_PROCESS_MARKER]: INSTANCE_OWNER_ID, [OWNED_SESSION_MARKER]: 's1' };
    const leaveServer = async (cwd: string): Promise<number> => {
      // The shell prints the pid of its background `sleep` and kills itself, which leaves an
      // orphan that was never watched; the marks in its environment are what ties it to s1.
      // Sending the output of `sleep` elsewhere keeps it from holding the pipe open.
      const harness = spawn('sh', ['-c', 'sleep 60 >/dev/null & echo $!; kill -9 $$'], { cwd, env });
      // Both events are listened for before either is awaited, so neither can slip by.
      const [[output]] = await Promise.all([once(harness.stdout, 'data'), once(harness, 'exit')]);
      return Number(output);
    };
    const checkout = join(folder, 'checkout');
    await mkdir(checkout);
    const [inside, outside] = [await leaveServer(checkout), await leaveServer(folder)];
    await service.endProcessesIn(checkout);
    expect([inside, outside].map(processExists)).toEqual([false, true]);
    await service.killThread('p', 't');
    expect(processExists(outside)).toBe(false);
  });

  it('is itself in the journal from its first look until it ends well', async () => {
    const service = testProcesses({ journal });
    await service.reapOrphans();
    // The second look must not add a second entry; the journal holds one afterwards.
    await service.reapOrphans({ requireOwnershipProof: true });
    await journal.flush();
    expect(await journal.load()).toMatchObject([{ pid: process.pid, owner: INSTANCE_OWNER_ID }]);
    await service.killAll();
    expect(await journal.load()).toEqual([]);
  });

  it('tells on which ports a process listens', async () => {
    // Port 0 lets the system choose a free one, so the number has to be read back.
    const server = createServer().listen(0, '127.0.0.1');
    await once(server, 'listening');
    const address = server.address();
    const port = typeof address === 'object' ? address?.port : undefined;
    const ports = await testProcesses().detectPorts([process.pid]);
    server.close();
    expect(ports.get(process.pid)).toContain(port);
  });
});

describe('the process table', () => {
  // A decimal comma is read as a point, and 100 KiB become 102,400 bytes. An age of 01:05 is 65
  // seconds, so at 100,000 the start is 35,000. Rubbish and defunct processes are dropped, and an
  // empty command is replaced by the number.
  it('reads what the systems list', () => {
    expect(
      parseUnixProcesses(
        '  12   1  0,5  100 01:05 pts/4 /bin/a b\nrubbish\n 13 12 0.0 0 1-00:00:00 ? \n 14 12 0.0 0 00:01 ? [bash] <defunct>',
        100_000,
      ),
    ).toEqual([
      {
        pid: 12,
        parentPid: 1,
        command: '/bin/a b',
        cpuPercent: 0.5,
        memoryBytes: 102_400,
        startedAt: 35_000,
        terminal: 'pts/4',
      },
      {
        pid: 13,
        parentPid: 12,
        command: 'Process 13',
        cpuPercent: 0,
        memoryBytes: 0,
        startedAt: 100_000 - 86_400_000,
      },
    ]);
    // A blank command line gives way to the name, and unknown memory is `null`, not 0. The entry
    // with a text for its number is dropped.
    expect(
      parseWindowsProcesses(
        '[{"ProcessId":5,"ParentProcessId":1,"CommandLine":" ","Name":"a.exe","CpuPercent":2},{"ProcessId":"6"}]',
      ),
    ).toEqual([{ pid: 5, parentPid: 1, command: 'a.exe', cpuPercent: 2, memoryBytes: null }]);
    // A `p` line holds for the `n` lines after it, so both ports belong to pid 7.
    expect(parseLsofPorts('p7\nfx\nn*:3000\nn127.0.0.1:3001 (LISTEN)\nnnone')).toEqual([
      { pid: 7, port: 3000 },
      { pid: 7, port: 3001 },
    ]);
    // The state comes in the system's language, so a listening row can't be recognised by an
    // English word.
    expect(
      parseNetstat('  TCP  0.0.0.0:80  0.0.0.0:0  ABHÖREN  9\r\n  TCP  1.1.1.1:81  2.2.2.2:1  ESTABLISHED  9'),
    ).toEqual([{ pid: 9, port: 80 }]);
  });

  it('follows families through loops and leaves shared daemons out', () => {
    // 10, 11 and 12 are each other's ancestors in a ring. The walk must end and not count 10 as
    // its own descendant.
    const table = new ProcessTable([
      process_(10, 12),
      process_(11, 10),
      process_(12, 11, 'emulator -avd x'),
      process_(13, 12),
    ]);
    expect(table.descendantsOf(10).map(({ pid }) => pid)).toEqual([11, 12, 13]);
    expect([11, 12, 13].map((pid) => table.isUnderSharedDaemon(pid, 10))).toEqual([false, true, true]);
  });
});

describe('reapOrphans', () => {
  // The middle number is the instance's pid. 999 is absent from the table below, so that instance
  // is dead, while 30 is there and so `i-30` counts as running.
  const dead = 'i-999-0123abcd';
  const proven: ProcessOwnership = { owned: true, instance: dead, sessionId: null };
  const none: ProcessOwnership = { owned: false, instance: null, sessionId: null };
  // `null` means that the system wouldn't tell, unlike `false`, which is a clear no.
  const unknown: ProcessOwnership = { owned: null, instance: null, sessionId: null };
  const now = 1_000_000;

  // The two verdicts differ only where the environment is hidden: at the start a matching program
  // name is enough to stop, and a different one to forget, but where proof is required the record
  // is kept. The name matches despite quotes, folder, capitals and `.exe`.
  it.each<[string, ProcessEntry | undefined, object, ProcessOwnership, at: string, running: string]>([
    ['ended', undefined, {}, proven, 'forget', 'forget'],
    ['left behind', process_(50, 1, 'claude'), {}, proven, 'stop', 'stop'],
    [
      "left behind and taken over by the user's service manager",
      process_(50, 20, 'claude'),
      {},
      proven,
      'stop',
      'stop',
    ],
    ['used by a live parent', process_(50, 30), {}, proven, 'keep', 'keep'],
    ['of a running instance', process_(50, 1), { owner: 'i-30-0123abcd' }, proven, 'keep', 'keep'],
    [
      'of a running instance, with a clock that was set since',
      process_(50, 1, 'claude', now + 9_000),
      { owner: 'i-30-0123abcd', recordedAt: now },
      proven,
      'keep',
      'keep',
    ],
    ["another instance's", process_(50, 1), { owner: 'i-998-0123abcd' }, proven, 'forget', 'forget'],
    ["somebody else's", process_(50, 1), {}, none, 'forget', 'forget'],
    [
      'a newer process with the number',
      process_(50, 1, 'claude', now + 9_000),
      { recordedAt: now },
      unknown,
      'forget',
      'forget',
    ],
    ['the same program, environment hidden', process_(50, 1, '"C:\\bin\\Claude.exe" -p'), {}, unknown, 'stop', 'keep'],
    ['another program, environment hidden', process_(50, 1, 'C:\\bin\\game.exe'), {}, unknown, 'forget', 'keep'],
    ['a shared daemon', process_(50, 1, 'adb fork-server server'), {}, proven, 'forget', 'forget'],
  ])('a root that is %s', async (_, entry, root, ownership, atStart, whileRunning) => {
    for (const [requireOwnershipProof, verdict] of [
      [false, atStart],
      [true, whileRunning],
    ] as const) {
      const stop = vi.fn(async () => undefined);
      const unregister = vi.fn();
      const journal: ProcessJournal = {
        load: async () => [{ pid: 50, command: 'claude', cwd: '/', owner: dead, ...root }],
        unregister,
        register: vi.fn(),
        clear: vi.fn(),
        flush: async () => undefined,
      };
      const table = new ProcessTable([
        process_(20, 1, '/usr/lib/systemd/systemd --user'),
        process_(30, 1, 'app'),
        ...(entry === undefined ? [] : [entry]),
      ]);
      const result = await reapOrphans(
        [journal],
        {
          readTable: async () => table,
          readOwnership: async () => new Map([[50, ownership]]),
          stop,
          platform: 'darwin',
        },
        { requireOwnershipProof },
      );
      expect([stop.mock.calls.length, unregister.mock.calls.length]).toEqual(
        { stop: [1, 1], forget: [0, 1], keep: [0, 0] }[verdict],
      );
      // Forgotten and kept roots are both reported as skipped, so the call counts above are needed
      // to tell them apart.
      expect(result).toEqual(verdict === 'stop' ? { killed: [50], skipped: [] } : { killed: [], skipped: [50] });
    }
  });

  it('forgets a dead instance only once all that carries its mark has ended', async () => {
    const done: string[] = [];
    const journal: ProcessJournal = {
      // The record is the dead instance's own; pid 50 stands in no journal and is found by its
      // mark alone.
      load: async () => [{ pid: 999, command: 'reroruv', cwd: '', owner: dead }],
      unregister: (pid) => void done.push(`forgets ${pid}`),
      register: vi.fn(),
      clear: vi.fn(),
      flush: async () => undefined,
    };
    await reapOrphans([journal], {
      readTable: async () => new ProcessTable([process_(50, 1, 'server')]),
      readOwnership: async () => new Map([[50, proven]]),
      stop: async (pid) => void done.push(`ends ${pid}`),
      platform: 'linux',
    });
    // The order matters: if the reaper broke off half way, the record would still be there for the
    // next run.
    expect(done).toEqual(['ends 50', 'forgets 999']);
  });
});

describe('HarnessIdleLedger', () => {
  it('releases a quiet harness once, until it works again', () => {
    const ledger = new HarnessIdleLedger();
    ledger.notePath('p', 'a', '/x');
    ledger.notePath('p', 'b', '/x');
    ledger.notePath('p2', 'a', '/y');
    // The first look starts the count of quiet time, so nothing is due yet.
    expect(ledger.releaseDue(0, 10)).toEqual([]);
    ledger.markActive('p', 'b');
    expect(ledger.releaseDue(10, 10)).toEqual([
      { projectId: 'p', driverId: 'a', paths: ['/x'] },
      { projectId: 'p2', driverId: 'a', paths: ['/y'] },
    ]);
    expect(ledger.pending()).toBe(1);
    ledger.notePath('p', 'a', '/x');
    // Noting a path again doesn't count as work, so `a` isn't released twice. `b` was active
    // before the look at 10 and has been quiet for the 10 since.
    expect(ledger.releaseDue(20, 10)).toEqual([{ projectId: 'p', driverId: 'b', paths: ['/x'] }]);
    // Without a driver it holds for the whole project. Yet only `a` comes up at 40, since `b` has
    // had no path noted since its release.
    ledger.markActive('p');
    ledger.releaseDue(30, 10);
    expect(ledger.releaseDue(40, 10)).toEqual([{ projectId: 'p', driverId: 'a', paths: ['/x'] }]);
  });
});
