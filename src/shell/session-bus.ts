import { createConnection } from 'node:net';
import type { MessageBus } from 'dbus-native';

export type DBus = typeof import('dbus-native');

export interface BusConnection {
  readonly dbus: DBus;
  readonly bus: MessageBus;
}

const SYSTEM_BUS = 'unix:path=/var/run/dbus/system_bus_socket';

/** The bus of the services that all users share. */
export function connectSystemBus(env: NodeJS.ProcessEnv = process.env): SessionBus {
  return new SessionBus({ DBUS_SESSION_BUS_ADDRESS: env.DBUS_SYSTEM_BUS_ADDRESS ?? SYSTEM_BUS });
}

/** A bus in good health answers within milliseconds, also while a desktop starts. */
const SILENCE_MS = 5_000;

/**
 * A bus whose program hangs takes every connection and never says a word; the browser would wait for it, and show no window. The
 * program goes on as on a desktop that has none. Answers whether that was so.
 */
export async function leaveSilentBus(env: NodeJS.ProcessEnv = process.env, limitMs = SILENCE_MS): Promise<boolean> {
  const [, kind, name] = /^unix:(?:[^;]*,)?(path|abstract)=([^,;]+)/.exec(env.DBUS_SESSION_BUS_ADDRESS ?? '') ?? [];
  if (name === undefined) return false;
  const socket = createConnection((kind === 'abstract' ? '\0' : '') + name);
  const isSilent = await new Promise<boolean>((resolve) => {
    socket.setTimeout(limitMs, () => resolve(true));
    // Where nobody listens, everybody hears that at once.
    for (const heard of ['data', 'error', 'close']) socket.on(heard, () => resolve(false));
    socket.write('\0AUTH\r\n');
  });
  socket.destroy();
  if (isSilent) delete env.DBUS_SESSION_BUS_ADDRESS;
  return isSilent;
}

/** One connection to the bus on which the programs of a desktop talk, made when it is first used. */
export class SessionBus {
  readonly #address: string | undefined;
  #connection: Promise<BusConnection | null> | undefined;

  constructor(env: NodeJS.ProcessEnv = process.env) {
    this.#address = env.DBUS_SESSION_BUS_ADDRESS;
  }

  /** Null where there is no such bus. After a loss the next call connects anew. */
  connect(): Promise<BusConnection | null> {
    this.#connection ??= this.#open();
    return this.#connection;
  }

  async close(): Promise<void> {
    const connection = await this.#connection;
    this.#connection = undefined;
    await connection?.bus.close();
  }

  async #open(): Promise<BusConnection | null> {
    if (!this.#address) return null;
    // Loaded here only: the program starts faster without it.
    const { default: dbus } = await import('dbus-native');
    const bus = dbus.sessionBus({ busAddress: this.#address });
    const lost = new Promise<null>((resolve) => {
      bus.connection.on('error', () => resolve(null));
      bus.connection.on('close', () => {
        this.#connection = undefined;
        resolve(null);
      });
    });
    const ready = bus.getId().then(
      () => ({ dbus, bus }),
      () => null,
    );
    return await Promise.race([ready, lost]);
  }
}
