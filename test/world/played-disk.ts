/*
 * Stands in for the file system and SQLite modules of one app, doing the work on the real disk but
 * failing where the played one would. Wrapped synchronous functions sit in one table, and the
 * promise functions, file handles and streams call them there by name, so a check put there holds
 * for them too. Whole-file writes first ask for their fate, which draws on a shared countdown and
 * on the room that removals have left. Database writes look at fullness alone.
 */
import fs from 'node:fs';
import { homedir } from 'node:os';
import sqlite from 'node:sqlite';
import { Readable } from 'node:stream';
import { playedTimeOf } from './played-time.ts';

type Work = (...args: unknown[]) => unknown;

/** The disk as one app has it: it can be full, and the app can end in the middle of a write. */
export class PlayedDisk {
  isFull = false;
  /** What files that were removed leave free on a full disk. */
  #room = 0;
  /** The app ends half through this one of its next writes. */
  writesLeft = 0;
  readonly #app: typeof computer;

  constructor(app: typeof computer) {
    this.#app = app;
  }

  /** In the place of `node:fs`. All work is done at once, so that nothing overtakes it. */
  files() {
    const work: Record<string, Work> = {};
    for (const [name, real] of Object.entries(fs))
      if (name.endsWith('Sync'))
        work[name] = Object.assign((...args: unknown[]) => {
          // Asked at every call, not once when the table is built, so that functions an app has
          // kept from earlier are checked as well.
          this.#app.mustLive();
          return (real as Work)(...args);
        }, real);
    for (const name of ['statSync', 'lstatSync', 'fstatSync']) {
      // Taken out before the entry is replaced. Looked up inside the new function, it would call
      // itself.
      const read = work[name] as Work;
      work[name] = (...args) => withPlayedTimes(read(...args) as fs.Stats);
    }
    for (const name of ['readFileSync', 'readlinkSync']) {
      const read = work[name] as Work;
      work[name] = (path, ...more) => {
        const [, pid, what] = /^\/proc\/(\d+)\/(environ|cwd)$/.exec(String(path)) ?? [];
        if (!what) return read(path, ...more);
        return what === 'environ' ? this.#app.servers.environmentOf(Number(pid)) : homedir();
      };
    }
    for (const name of ['writeFileSync', 'appendFileSync']) {
      const write = work[name] as Work;
      work[name] = (file, data, ...more) => {
        // Asked once for each write and before it, because asking already uses up the countdown
        // and the room.
        const end = this.#fate(data);
        if (!end) return write(file, data, ...more);
        write(file, isDivisible(data) ? halfOf(data) : data, ...more);
        return end();
      };
    }
    const remove = work['rmSync'] as Work;
    work['rmSync'] = (path, ...more) => {
      // Measured before the removal, after which there is nothing to measure. If the removal
      // throws, no room is gained.
      const size = this.isFull ? (fs.lstatSync(String(path), { throwIfNoEntry: false })?.size ?? 0) : 0;
      remove(path, ...more);
      this.#room += size;
    };
    // Being async turns what the synchronous function throws into a rejection, while the work
    // itself is done before the caller gets the promise.
    const does =
      (name: string, ...first: unknown[]) =>
      async (...more: unknown[]) =>
        work[name]?.(...first, ...more);
    const promises = Object.fromEntries(
      Object.entries(fs.promises).map(([name, real]) => [name, work[`${name}Sync`] ? does(`${name}Sync`) : real]),
    );
    const open = async (...args: unknown[]) => {
      const fd = work['openSync']?.(...args);
      const whole = ['readFile', 'writeFile', 'appendFile', 'close'].map((name) => [name, does(`${name}Sync`, fd)]);
      const parts = ['stat', 'sync', 'truncate', 'chmod', 'chown', 'utimes'].map((name) => [
        name,
        does(`f${name}Sync`, fd),
      ]);
      return {
        fd,
        ...Object.fromEntries([...whole, ...parts]),
        read: async (buffer: Buffer, ...place: unknown[]) => ({
          buffer,
          bytesRead: work['readSync']?.(fd, buffer, ...place),
        }),
        write: async (buffer: Buffer, ...place: unknown[]) => ({
          buffer,
          bytesWritten: work['writeSync']?.(fd, buffer, ...place),
        }),
        createReadStream: () => Readable.from([work['readFileSync']?.(fd)]),
        [Symbol.asyncDispose]: does('closeSync', fd),
      };
    };
    const glob = async function* (...args: unknown[]) {
      yield* work['globSync']?.(...args) as string[];
    };
    const createReadStream = (path: string, { encoding }: { encoding?: BufferEncoding } = {}) =>
      Readable.from(
        (async function* () {
          // Read when the stream is first consumed, so that a missing file becomes an error of the
          // stream and not a throw at its creation.
          yield work['readFileSync']?.(path, encoding);
        })(),
      );
    const opendir = async (path: string) => work['readdirSync']?.(path, { withFileTypes: true });
    const watch = (...args: Parameters<typeof fs.watch>) => this.#app.holds(fs.watch(...args));
    return { ...fs, ...work, createReadStream, watch, promises: { ...promises, open, glob, opendir } };
  }

  /** In the place of `node:sqlite`. */
  databases(): object {
    const app = this.#app;
    class DatabaseSync extends sqlite.DatabaseSync {
      constructor(...args: ConstructorParameters<typeof sqlite.DatabaseSync>) {
        app.mustLive();
        super(...args);
        app.holds({ close: () => this.isOpen && this.close() });
      }

      override prepare(...args: Parameters<sqlite.DatabaseSync['prepare']>): sqlite.StatementSync {
        const statement = super.prepare(...args);
        if (!/^\s*(insert|update|replace)/i.test(args[0])) return statement;
        const whenThereIsRoom =
          <Values extends unknown[], Result>(write: (...values: Values) => Result) =>
          (...values: Values): Result => {
            // Looked at on each run, so a statement prepared while there was room fails once the
            // disk is full.
            if (!app.disk.isFull) return write.apply(statement, values);
            throw Object.assign(new Error('database or disk is full'), { code: 'ERR_SQLITE_ERROR', errcode: 13 });
          };
        return Object.assign(statement, {
          run: whenThereIsRoom(statement.run),
          get: whenThereIsRoom(statement.get),
        });
      }
    }
    return { ...sqlite, DatabaseSync };
  }

  /** How a write ends once half of it is done, or undefined where nothing happens to it. */
  #fate(data: unknown): (() => never) | undefined {
    // With 3 left, two writes pass on to the check for room and the third ends the app. At 0 the
    // count stands still.
    if (this.writesLeft > 0 && (this.writesLeft -= 1) === 0) return () => this.#app.end();
    const size = isDivisible(data) ? data.length : Infinity;
    if (!this.isFull || size <= this.#room) {
      // Room of 10 and a write of 4 leave 6. While the disk is not full, each write sets the room
      // back to 0.
      this.#room = this.isFull ? this.#room - size : 0;
      return undefined;
    }
    // The written half takes its place too, even below zero: with room 4, a write of 10 leaves -1,
    // which later removals must make up first.
    if (isDivisible(data)) this.#room -= halfOf(data).length;
    return () => {
      throw Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC', errno: -28 });
    };
  }
}

const isDivisible = (data: unknown): data is string | Uint8Array =>
  typeof data === 'string' || data instanceof Uint8Array;

const halfOf = (data: string | Uint8Array): string | Uint8Array => data.slice(0, data.length / 2);

/**
 * Changes the object it is given. Missing stats and those with big integers pass through as they
 * are.
 */
function withPlayedTimes(stats?: fs.Stats): fs.Stats | undefined {
  if (typeof stats?.mtimeMs === 'number')
    Object.assign(stats, { mtimeMs: playedTimeOf(stats.mtimeMs), ctimeMs: playedTimeOf(stats.ctimeMs) });
  return stats;
}
