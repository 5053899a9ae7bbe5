import { type ChildProcessByStdio, spawn } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Writable } from 'node:stream';
import type { Unsubscribe } from './event.ts';
import type { SessionBus } from './session-bus.ts';
import { Signal } from './signal.ts';

/** What is kept from happening while the user is away. */
export type WakeTarget = 'sleep' | 'blank-screen';

interface PowerOptions {
  readonly sessionBus: SessionBus;
  readonly systemBus: SessionBus;
  /** Shown by desktops that tell who keeps the computer awake. */
  readonly appName: string;
  readonly env?: NodeJS.ProcessEnv;
  /** Where the system lists adapters and batteries. */
  readonly supplies?: string;
}

/** The computer's sleep, and what the program may do about it. Where the desktop tells nothing, nothing is raised. */
export interface Power {
  /** Begins to listen. */
  start(): Promise<void>;
  onResume(listener: () => void): Unsubscribe;
  onUnlock(listener: () => void): Unsubscribe;
  /** False where nothing is known of a battery. */
  isOnBattery(): boolean;
  /** Holds until the returned function is called, or the program ends. */
  keepAwake(target: WakeTarget, reason: string): () => void;
}

/** Nothing falls asleep so soon, and whoever begins to work starts programs of their own first. */
const HOLD_AFTER_MS = 2_000;
/** The second comes with systems that do without the first one's. */
const INHIBITORS = ['systemd-inhibit', 'elogind-inhibit'];
const LOGIN_MANAGER = 'org.freedesktop.login1.Manager';
const SCREEN_SAVER = {
  destination: 'org.freedesktop.ScreenSaver',
  path: '/org/freedesktop/ScreenSaver',
  interface: 'org.freedesktop.ScreenSaver',
};

export function createPower({
  sessionBus,
  systemBus,
  appName,
  env = process.env,
  supplies = '/sys/class/power_supply',
}: PowerOptions): Power {
  const resumed = new Signal();
  const unlocked = new Signal();

  async function watchSleep(): Promise<void> {
    const connection = await systemBus.connect();
    if (!connection) return;
    const { bus, dbus } = connection;
    bus.connection.on('message', ({ type, interface: source, member, body }) => {
      if (type !== dbus.messageType.signal || source !== LOGIN_MANAGER || member !== 'PrepareForSleep') return;
      if (body?.[0] === false) resumed.emit();
    });
    await bus.addMatch(`type='signal',interface='${LOGIN_MANAGER}',member='PrepareForSleep'`);
  }

  async function watchLock(): Promise<void> {
    const connection = await sessionBus.connect();
    if (!connection) return;
    const { bus, dbus } = connection;
    // Each desktop has an interface of its own for this, with the same signal.
    bus.connection.on('message', ({ type, interface: source, member, body }) => {
      if (
        type === dbus.messageType.signal &&
        member === 'ActiveChanged' &&
        source?.endsWith('ScreenSaver') &&
        body?.[0] === false
      )
        unlocked.emit();
    });
    await bus.addMatch("type='signal',member='ActiveChanged'");
  }

  /** The lock lives as long as the child, and the child as long as its input. */
  function preventSleep(reason: string): () => void {
    let child: ChildProcessByStdio<Writable, null, null> | undefined;
    const hold = ([program, ...others]: readonly string[]): void => {
      if (!program) return;
      try {
        const started = (child = spawn(
          program,
          ['--what=sleep:idle', `--who=${appName}`, `--why=${reason}`, '--mode=block', 'cat'],
          { env, stdio: ['pipe', 'ignore', 'ignore'] },
        ));
        started.on('error', () => child === started && hold(others));
        started.stdin.on('error', () => {});
        started.unref();
      } catch {
        // As where it is not installed: a search path that leads through a file, say, fails at once.
        hold(others);
      }
    };
    const start = setTimeout(() => hold(INHIBITORS), HOLD_AFTER_MS).unref();
    return () => {
      clearTimeout(start);
      child?.stdin.end();
      child = undefined;
    };
  }

  function preventBlankScreen(reason: string): () => void {
    const cookie = sessionBus
      .connect()
      .then(async (connection) => {
        if (!connection) return undefined;
        return {
          bus: connection.bus,
          id: await connection.bus.invoke<number>({
            ...SCREEN_SAVER,
            member: 'Inhibit',
            signature: 'ss',
            body: [appName, reason],
          }),
        };
      })
      .catch(() => undefined);
    return () =>
      void cookie
        .then((held) => held?.bus.invoke({ ...SCREEN_SAVER, member: 'UnInhibit', signature: 'u', body: [held.id] }))
        .catch(() => {});
  }

  return {
    async start() {
      await Promise.allSettled([watchSleep(), watchLock()]);
    },
    onResume: resumed.subscribe,
    onUnlock: unlocked.subscribe,
    isOnBattery: () => isOnBattery(supplies),
    keepAwake: (target, reason) => (target === 'sleep' ? preventSleep(reason) : preventBlankScreen(reason)),
  };
}

function isOnBattery(folder: string): boolean {
  const read = (supply: string, fact: string): string => {
    try {
      return readFileSync(join(folder, supply, fact), 'utf8').trim();
    } catch {
      return '';
    }
  };
  try {
    // Mice and headsets list theirs too, and say that they are connected as a power adapter does.
    const supplies = readdirSync(folder).filter((supply) => read(supply, 'scope') !== 'Device');
    const hasBattery = supplies.some((supply) => read(supply, 'type') === 'Battery');
    return hasBattery && !supplies.some((supply) => read(supply, 'online') === '1');
  } catch {
    return false;
  }
}
