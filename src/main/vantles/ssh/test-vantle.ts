/*
 * Supplies SSH tests with entries, a secret store and a storage folder that need no app behind
 * them. An added entry points at the machine given to the constructor unless its connection
 * settings override that, and both lookups reject when an id or a reference is unknown.
 * Constructing it also changes PATH for the whole process.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import type { VantleConnection, VantleEntry } from '../../../lib/types/vantle.ts';
import type { SecondMachine } from '../../../../test/support/second-machine.ts';
import type { VantleSource } from './vantle-ssh.ts';

/** Vantles and secrets in memory, all of them one machine behind a real SSH server. */
export class TestVantles implements VantleSource {
  /** The client gives blanks and percent signs a meaning. */
  readonly root = mkdtempSync(join(tmpdir(), 'a %h-'));
  readonly storage = { resolve: (path: string) => join(this.root, path) };
  readonly secrets = new Map<string, string>();
  /**
   * Reads the map at call time, so a test may set a secret after it has added the entry.
   */
  readonly vault = {
    resolve: async (ref: string): Promise<string> => {
      const secret = this.secrets.get(ref);
      if (secret === undefined) throw new Error('No such secret');
      return secret;
    },
  };
  readonly #machine: SecondMachine;
  readonly #entries = new Map<string, VantleEntry>();

  constructor(machine: SecondMachine) {
    this.#machine = machine;
    // The user's SSH client stays out of tests.
    process.env['PATH'] = `${machine.clientFolder}${delimiter}${process.env['PATH']}`;
  }

  /**
   * An id added again replaces its entry, which lets a test change the settings of a known Vantle.
   */
  add(id: string, connection: Partial<VantleConnection> = {}, refs: Partial<VantleEntry> = {}): void {
    const { host, port, user, identityFile } = this.#machine;
    this.#entries.set(id, {
      id,
      kind: 'ssh',
      name: id,
      icon: 'server',
      color: '#336699',
      order: 0,
      createdAt: 0,
      updatedAt: 0,
      connection: { host, port, user, authentication: 'identity', identityFile, ...connection },
      ...refs,
    });
  }

  async require(id: string): Promise<VantleEntry> {
    const entry = this.#entries.get(id);
    if (!entry) throw new Error('This Vantle no longer exists.');
    return entry;
  }
}
