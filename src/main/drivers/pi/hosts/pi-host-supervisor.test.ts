/*
 * Runs the real supervisor against in-memory hosts and checks where sessions are placed, what a
 * move carries along, and when a host or session is given up. Each test steers its hosts through
 * the mutable world object, which also records the commands received and the sessions lost. Hosts
 * get the process ids 1, 2, 3 in the order they are spawned, so placements can be compared as
 * plain numbers.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { UnknownRecord } from '../../../../lib/validation.ts';
import { AppServiceRegistry } from '../../../system/app-service-registry.ts';
import { parseHostLine, type PiHostCommand } from '../session-host/host-protocol.ts';
import type { PiHostListeners } from './host-process.ts';
import { PiHostSupervisor } from './pi-host-supervisor.ts';
import { syncHostServices } from './pi-hosts.ts';

// Some tests install fake timers, which must not leak into the next one.
afterEach(() => void vi.useRealTimers());

/** Hosts that answer at once, with a refusal what `refuses` names, and never what `ignores` names. */
function hosts(sessionsPerHost: number) {
  const world = {
    action: 'proceed' as 'proceed' | 'offload',
    state: { sessionFile: '/t.jsonl', model: { provider: 'p', id: 'large' }, thinkingLevel: 'high' } as UnknownRecord,
    refuses: '',
    ignores: 'compact',
    processes: [] as { listeners: PiHostListeners; commands: PiHostCommand[] }[],
    lost: [] as string[],
    services: new AppServiceRegistry(),
  };
  const supervisor: PiHostSupervisor = new PiHostSupervisor({
    sessionsPerHost,
    log: { dev() {}, info() {}, error() {} },
    // The world itself is the answer, as it carries the action; a test changes that between calls.
    readPressure: async () => world,
    onHostsChanged: () => syncHostServices(supervisor, world.services),
    spawn(listeners) {
      const commands: PiHostCommand[] = [];
      const send = (line: string): void => {
        const parsed = parseHostLine(line);
        if (!('request' in parsed)) throw new Error(parsed.error);
        const { id, command } = parsed.request;
        commands.push(command);
        // Data and error are both filled in; the supervisor reads one or the other depending on
        // ok.
        const response = { type: 'response', id, ok: command.type !== world.refuses, data: world.state, error: 'No' };
        if (command.type !== world.ignores) queueMicrotask(() => listeners.onLine(JSON.stringify(response)));
      };
      // push returns the new length, so the process with pid 2 is processes[1]. Stopping does
      // nothing here; an exit happens only when a test calls onExit.
      return { pid: world.processes.push({ listeners, commands }), send, stop() {} };
    },
  });
  const create = (sessionId: string) =>
    supervisor.createSession(
      sessionId,
      { type: 'create_session', cwd: '/p', dialogs: true, sessionEnv: { KEY: 'k' }, extensionPaths: ['/gate.ts'] },
      { onEvent() {}, onUiRequest() {}, onLost: () => world.lost.push(sessionId) },
    );
  const places = () => Object.fromEntries(supervisor.sessions().map((id) => [id, supervisor.hostOf(id)]));
  return { world, supervisor, create, places };
}

test('sessions beyond the cap get a host on loan, and return with all they had once they are idle and there is room', async () => {
  const { world, supervisor, create, places } = hosts(2);
  // With a cap of 2, a and b fill host 1 and c opens host 2. Each claims its place before waiting
  // for its host's answer, so creations started together still count one another.
  await Promise.all(['a', 'b', 'c'].map(create));
  await supervisor.request('c', { type: 'set_auto_compaction', enabled: true });
  supervisor.setBusy('c', true);
  await supervisor.disposeSession('a');
  // Host 1 has room again, but c stays where it is because its turn is in progress.
  await supervisor.rebalance();
  expect(world.services.list().map(({ name, detail }) => `${name}: ${detail}`)).toEqual([
    'TDL Pi host 1: Pi host 1 of 2, No hosted threads',
    'TDL Pi host 2: Pi host 2 of 2, 1 hosted thread working',
  ]);
  supervisor.setBusy('c', false);
  world.action = 'offload';
  // c is idle now, yet nothing moves while the device is under pressure.
  await supervisor.rebalance();
  expect(places()).toEqual({ b: 1, c: 2 });

  world.action = 'proceed';
  // The second call returns at once, because a pass is already running.
  await Promise.all([supervisor.rebalance(), supervisor.rebalance()]);
  expect(places()).toEqual({ b: 1, c: 1 });
  // The last two commands on host 1 are c's arrival: a creation that resumes from the file, model
  // and level host 2 reported, then the setting replayed.
  expect(world.processes[0]?.commands.slice(-2)).toMatchObject([
    { sessionPath: '/t.jsonl', model: { id: 'large' }, thinkingLevel: 'high', dialogs: true, sessionEnv: { KEY: 'k' } },
    { type: 'set_auto_compaction', enabled: true },
  ]);
  expect(world.services.list()).toMatchObject([{ name: 'TDL Pi host', pid: 1 }]);
  await Promise.all([supervisor.disposeSession('b'), supervisor.disposeSession('c')]);
  expect([supervisor.pids(), world.lost]).toEqual([[], []]);
});

test('a busy device opens another host, a command waits for a move, and a session that nobody takes is lost', async () => {
  const { world, supervisor, create, places } = hosts(8);
  world.action = 'offload';
  await create('a');
  // Pressure alone did not split a off, as host 1 was empty; b finds one session there and gets
  // host 2.
  await create('b');
  expect(places()).toEqual({ a: 1, b: 2 });
  // The abort is asked for during the move, so it has to reach the third host, after the creation.
  await Promise.all([supervisor.moveToNewHost('b'), supervisor.request('b', { type: 'abort' })]);
  expect(world.processes[2]?.commands.map(({ type }) => type)).toEqual(['create_session', 'abort']);
  world.refuses = 'create_session';
  // The old host has let go of b before the new one refuses it, so b has no place to return to and
  // is reported lost.
  await expect(supervisor.moveToNewHost('b')).rejects.toThrow('No');
  expect([supervisor.pids(), world.lost]).toEqual([[1], ['b']]);
});

test('a compaction may take as long as it shows life, and ends with its host', async () => {
  vi.useFakeTimers();
  const { world, supervisor, create } = hosts(8);
  await Promise.all(['a', 'b'].map(create));
  // Turning a rejection into text at once also keeps it from going unhandled while the clock
  // advances.
  const [living, silent] = ['a', 'b'].map((id) => supervisor.request(id, { type: 'compact' }).catch(String));
  // Four steps of 300000 ms, half the default limit each: the event after every step restarts a's
  // timer, while b's runs out at 600000 ms.
  for (let minutes = 0; minutes < 20; minutes += 5) {
    await vi.advanceTimersByTimeAsync(300_000);
    world.processes[0]?.listeners.onLine('{"type":"event","sessionId":"a","event":{}}');
  }
  world.processes[0]?.listeners.onExit();
  expect([await living, await silent]).toEqual([
    'Error: Host exited',
    'Error: Host did not answer compact in 600000 ms',
  ]);
  // b is lost as well: its command had timed out, but its session still lived on that host.
  expect([world.lost, world.services.list()]).toEqual([['a', 'b'], []]);
});

test('a host that does not let go of a session ends once no other works there', async () => {
  vi.useFakeTimers();
  const { world, supervisor, create } = hosts(8);
  await Promise.all(['a', 'b'].map(create));
  world.ignores = 'dispose_session';
  supervisor.setBusy('b', true);
  // Not awaited, since it cannot finish before the host is stopped.
  void supervisor.disposeSession('a');
  // Four checks at 15000 ms pass, and each spares the host because b is busy.
  await vi.advanceTimersByTimeAsync(60_000);
  expect([supervisor.pids(), world.lost]).toEqual([[1], []]);
  supervisor.setBusy('b', false);
  await vi.advanceTimersByTimeAsync(15_000);
  // The next check stops the host. Only b is reported lost, as a's record went when its disposal
  // began.
  expect([supervisor.pids(), world.lost]).toEqual([[], ['b']]);
});
