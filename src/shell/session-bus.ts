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
