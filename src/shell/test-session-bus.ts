/*
 * Runs a private message bus in a temporary folder, so that tests don't touch the user's own. A
 * test starts the bus, puts services on it with `serve` and gives the program its connection
 * through `client`. Both kinds of connection are noted and closed when the bus is disposed of. The
 * panel builds on this: it serves the watcher with which icons register, then calls the newest
 * icon as a desktop would.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import dbus, { type InterfaceDefinition, type MessageBus } from 'dbus-native';
import { SessionBus } from './session-bus.ts';

/** A session bus of its own, on which a test plays the desktop. */
export class TestSessionBus {
  readonly folder = mkdtempSync(join(tmpdir(), 'session-bus-'));
  /**
   * Built from `folder`, which must therefore be declared before it.
   */
  readonly address = `unix:path=${join(this.folder, 'bus')}`;
  readonly #broker = dbus.createBroker();
  readonly #clients: { close(): Promise<void> }[] = [];

  /**
   * Resolves only when the broker listens, so connections can be made right afterwards.
   */
  static async start(): Promise<TestSessionBus> {
    const test = new TestSessionBus();
    await new Promise<void>((resolve, reject) => {
      test.#broker.listen({ socket: join(test.folder, 'bus') }, (error) => (error ? reject(error) : resolve()));
    });
    return test;
  }

  /** The program's side. */
  client(): SessionBus {
    const client = new SessionBus({ DBUS_SESSION_BUS_ADDRESS: this.address });
    this.#clients.push(client);
    return client;
  }

  /** One of the desktop's services. */
  async serve(
    name: string,
    path: string,
    definition: InterfaceDefinition,
  ): Promise<{ bus: MessageBus; emit: Record<string, (...args: unknown[]) => void> }> {
    const bus = dbus.sessionBus({ busAddress: this.address });
    this.#clients.push(bus);
    const served = dbus.defineInterface(definition);
    // The object is exported before the name is taken. A program that waits for the name can call
    // it as soon as the name appears.
    await bus.export(path, served);
    await bus.ownName(name);
    return { bus, emit: served.emit };
  }

  /**
   * The connections close before their broker, and the folder with the socket goes last. A
   * connection that a test has already closed may fail here, which is ignored.
   */
  async [Symbol.asyncDispose](): Promise<void> {
    await Promise.all(this.#clients.map((client) => client.close().catch(() => {})));
    this.#broker.close();
    rmSync(this.folder, { recursive: true, force: true });
  }
}

const WATCHER = 'org.kde.StatusNotifierWatcher';
const ITEM = 'org.kde.StatusNotifierItem';

/** A desktop's panel that shows the icons of programs. */
export class TestPanel {
  /** The bus names of the icons, in the order in which they came. */
  readonly icons: readonly string[];
  readonly #bus: MessageBus;

  private constructor(icons: readonly string[], bus: MessageBus) {
    // This is the same array that the watcher's handlers add to, so it goes on growing after the
    // panel has been built.
    this.icons = icons;
    this.#bus = bus;
  }

  static async start(desktop: TestSessionBus): Promise<TestPanel> {
    const icons: string[] = [];
    // Names that have registered but have not yet asked whether a panel is there.
    const arriving: string[] = [];
    const { bus } = await desktop.serve(WATCHER, '/StatusNotifierWatcher', {
      name: WATCHER,
      methods: {
        RegisterStatusNotifierItem: {
          in: { name: 's' },
          handler: ({ name }: { name: string }) => {
            arriving.push(name);
          },
        },
      },
      properties: {
        // Only this tells a program that its icon is seen.
        IsStatusNotifierHostRegistered: {
          type: 'b',
          get: () => {
            // Reading the property moves the waiting names over. `splice` empties the list, so a
            // second read adds no name twice.
            icons.push(...arriving.splice(0));
            return true;
          },
        },
      },
    });
    return new TestPanel(icons, bus);
  }

  async read(property: string): Promise<unknown> {
    return await this.#call('/StatusNotifierItem', 'org.freedesktop.DBus.Properties', 'Get', 'ss', [ITEM, property]);
  }

  async click(): Promise<void> {
    await this.#call('/StatusNotifierItem', ITEM, 'Activate', 'ii', [0, 0]);
  }

  /** The menu's lines; those that can't be chosen stand in parentheses. */
  async menu(): Promise<string[]> {
    // Asks from the root, 0, to any depth, -1, and for all properties. The reply holds a revision
    // and then the root, whose third part is the list of lines.
    const [, [, , items]] = (await this.#call('/MenuBar', 'com.canonical.dbusmenu', 'GetLayout', 'iias', [
      0,
      -1,
      [],
    ])) as Layout;
    return items.map(([, { label, enabled }]) => (label === undefined ? '-' : enabled ? label : `(${label})`));
  }

  async choose(label: string): Promise<void> {
    // Counts on the lines having the ids 1, 2, 3 in order, separators included. The third line
    // gets 3, and a label that isn't found gives -1 + 1 = 0, the root. Parentheses are dropped, so
    // a greyed line can be clicked too.
    const id = (await this.menu()).map((line) => line.replace(/^\((.*)\)$/, '$1')).indexOf(label) + 1;
    await this.#call('/MenuBar', 'com.canonical.dbusmenu', 'Event', 'isvu', [id, 'clicked', ['s', ''], 0]);
  }

  async #call(path: string, source: string, member: string, signature: string, body: unknown[]): Promise<unknown> {
    // Goes to the icon that came last.
    return await this.#bus.invoke({ destination: this.icons.at(-1), path, interface: source, member, signature, body });
  }
}

type Layout = [number, [number, object, [number, { label?: string; enabled?: boolean }][]]];
