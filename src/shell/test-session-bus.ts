import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import dbus, { type InterfaceDefinition, type MessageBus } from 'dbus-native';
import { SessionBus } from './session-bus.ts';

/** A session bus of its own, on which a test plays the desktop. */
export class TestSessionBus {
  readonly folder = mkdtempSync(join(tmpdir(), 'session-bus-'));
  readonly address = `unix:path=${join(this.folder, 'bus')}`;
  readonly #broker = dbus.createBroker();
  readonly #clients: { close(): Promise<void> }[] = [];

  static async start(): Promise<TestSessionBus> {
    const test = new TestSessionBus();
    await new Promise<void>((resolve, reject) => {
      test.#broker.listen({ socket: join(test.folder, 'bus') }, error => (error ? reject(error) : resolve()));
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
  async serve(name: string, path: string, definition: InterfaceDefinition): Promise<{ bus: MessageBus; emit: Record<string, (...args: unknown[]) => void> }> {
    const bus = dbus.sessionBus({ busAddress: this.address });
    this.#clients.push(bus);
    const served = dbus.defineInterface(definition);
    await bus.export(path, served);
    await bus.ownName(name);
    return { bus, emit: served.emit };
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await Promise.all(this.#clients.map(client => client.close().catch(() => {})));
    this.#broker.close();
    rmSync(this.folder, { recursive: true, force: true });
  }
}
