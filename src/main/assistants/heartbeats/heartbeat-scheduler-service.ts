/*
 * Stores heartbeats in a JSON document and, on a timer, pings those whose time of day has come. A
 * tick takes the due ones by marking them in the document, sends their pings side by side and then
 * writes the outcome back as lastPing. The mark, with the moment it was set, decides what is due,
 * also between instances that share the file. Creating, switching on and changing the times set it
 * too, so that a time already past is not sent. Callers get heartbeats without these marks.
 */
import { errorText } from '../../../lib/error-text.ts';
import { generateId } from '../../../lib/ids.ts';
import type { Heartbeat, HeartbeatInput, HeartbeatPatch } from '../../../lib/types/heartbeat.ts';
import { isRecord } from '../../../lib/validation.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import { type Log, Logger } from '../../base/logger.ts';
import { JsonStore, type JsonStoreStorage } from '../../storage/json-store.ts';

const HEARTBEAT_TICK_MS = 30_000;
const DAY_MS = 86_400_000;
const TIME = /^([01]\d|2[0-3]):([0-5]\d)$/;

interface StoredHeartbeat extends Heartbeat {
  /** The day and time of the latest ping: the moment alone would change with the clock. */
  fired?: string;
  /** When that was. */
  firedAt?: number;
}

interface HeartbeatDocument {
  version: 1;
  heartbeats: StoredHeartbeat[];
}

interface HeartbeatSchedulerOptions {
  storage: JsonStoreStorage;
  /** One small request to exactly this model; fails as its harness does. */
  ping(heartbeat: Heartbeat): Promise<unknown>;
  /** Whether the scheduled work of the configuration root is this instance's. */
  isOwner(): boolean;
  now?: () => number;
  log?: Log;
}

/** At each of its times of the day, a heartbeat sends one small request to its model. */
export class HeartbeatSchedulerService {
  readonly #with: HeartbeatSchedulerOptions;
  readonly #store: JsonStore<HeartbeatDocument>;
  readonly #log: Log;
  #ticker: NodeJS.Timeout | undefined;

  constructor(options: HeartbeatSchedulerOptions) {
    this.#with = options;
    this.#log = options.log ?? Logger;
    this.#store = new JsonStore(options.storage, {
      path: 'scheduler/heartbeats.json',
      empty: () => ({ version: 1, heartbeats: [] }),
      parse: readDocument,
      damaged: 'aside',
      log: this.#log,
    });
  }

  /**
   * The read comes first, so a failure rejects here before a timer is set. The first tick does not
   * wait for the interval, and unref keeps the timer from holding the process open.
   */
  async start(): Promise<void> {
    await this.#store.read();
    this.#ticker = setInterval(() => void this.tick(), HEARTBEAT_TICK_MS).unref();
    void this.tick();
  }

  stop(): Promise<void> {
    clearInterval(this.#ticker);
    return this.#store.flush();
  }

  async list(): Promise<Heartbeat[]> {
    return (await this.#store.read()).heartbeats.map(shown);
  }

  async create(input: HeartbeatInput): Promise<Heartbeat> {
    const heartbeat = this.#fromNextMoment({ id: generateId(), ...input });
    await this.#store.update(({ heartbeats }) => ({ version: 1, heartbeats: [...heartbeats, heartbeat] }));
    return shown(heartbeat);
  }

  async update(id: string, patch: HeartbeatPatch): Promise<Heartbeat> {
    // For the window null means remove and undefined means keep, so it is worked out after the
    // spread of the patch. The mark moves when times are given or a disabled heartbeat is switched
    // on; a mere rename leaves a due time due.
    const { heartbeats } = await this.#change(id, (stored) => {
      const changed = withoutAbsent<StoredHeartbeat>({
        ...stored,
        ...patch,
        contextWindow: patch.contextWindow === null ? undefined : (patch.contextWindow ?? stored.contextWindow),
      });
      return patch.times || (patch.enabled && !stored.enabled) ? this.#fromNextMoment(changed) : changed;
    });
    // The edit passes over an unknown id without an error, so its absence from the result is what
    // tells.
    const updated = heartbeats.find((heartbeat) => heartbeat.id === id);
    if (!updated) throw new Error(`Heartbeat not found: ${id}`);
    return shown(updated);
  }

  async delete(id: string): Promise<void> {
    await this.#store.update(({ heartbeats }) => ({
      version: 1,
      heartbeats: heartbeats.filter((heartbeat) => heartbeat.id !== id),
    }));
  }

  /**
   * The form is checked again because a stored document is accepted with any strings as times.
   */
  hasHeartbeatOnTheClock(): boolean {
    return this.#store.current.heartbeats.some(
      ({ enabled, times }) => enabled && times.some((time) => TIME.test(time)),
    );
  }

  /** Never rejects. */
  async tick(): Promise<void> {
    try {
      // An instance that is not the owner marks nothing, so the times stay due for the one that
      // is.
      const due = this.#with.isOwner() ? await this.#takeDue() : [];
      await Promise.all(due.map((heartbeat) => this.#ping(heartbeat)));
    } catch (error) {
      this.#log.error('Heartbeats could not be read', error);
    }
  }

  /** Marked before they are sent: a moment that fails is not tried again. */
  async #takeDue(): Promise<StoredHeartbeat[]> {
    const now = this.#now();
    // The mark must differ and the time must lie after the last firing. Fired at 20:05 and set
    // back to 19:00, the clock gives 08:00 as the latest time, which is not after 20:05, so
    // nothing is sent. A firing more than a day ahead of now lifts that bar. Without marks firedAt
    // is 0, and the latest time is due at once. Of several missed times just the latest is sent.
    const isDue = ({ enabled, times, fired, firedAt = 0 }: StoredHeartbeat): boolean => {
      const recent = enabled ? mostRecentScheduledMoment(times, now) : undefined;
      if (!recent || recent.mark === fired) return false;
      // Once the clock is set back, an earlier time is the latest again. One that ran far ahead tells nothing.
      return recent.at > firedAt || firedAt > now + DAY_MS;
    };
    // A plain read comes first, so that a tick with nothing due does not write.
    if (!(await this.#store.read()).heartbeats.some(isDue)) return [];
    let due: StoredHeartbeat[] = [];
    // What is due is worked out again on the document being changed, since another tick may have
    // marked it after the read above.
    await this.#store.update(({ heartbeats }) => {
      due = heartbeats.filter(isDue);
      return {
        version: 1,
        heartbeats: heartbeats.map((heartbeat) =>
          due.includes(heartbeat) ? this.#fromNextMoment(heartbeat) : heartbeat,
        ),
      };
    });
    return due;
  }

  async #ping(heartbeat: StoredHeartbeat): Promise<void> {
    const error = await this.#with.ping(shown(heartbeat)).then(
      () => undefined,
      (failure: unknown) => errorText(failure),
    );
    if (error !== undefined) this.#log.error('A heartbeat failed', { heartbeatId: heartbeat.id, error });
    const lastPing = { at: this.#now(), ...(error !== undefined && { error }) };
    // Edits the heartbeat as it is stored by now: changes made during the ping stay, and one
    // deleted meanwhile is not brought back.
    await this.#change(heartbeat.id, (stored) => ({ ...stored, lastPing }));
  }

  /** What lies behind counts as done. */
  #fromNextMoment(heartbeat: StoredHeartbeat): StoredHeartbeat {
    // The present moment, not the scheduled one: 20:00 marked at 20:05 keeps 20:05. The old marks
    // are dropped below before new ones are set, so a heartbeat without a usable time ends up with
    // none.
    const firedAt = this.#now();
    const recent = mostRecentScheduledMoment(heartbeat.times, firedAt);
    return { ...shown(heartbeat), ...(recent && { fired: recent.mark, firedAt }) };
  }

  #change(id: string, edit: (stored: StoredHeartbeat) => StoredHeartbeat): Promise<HeartbeatDocument> {
    return this.#store.update(({ heartbeats }) => ({
      version: 1,
      heartbeats: heartbeats.map((stored) => (stored.id === id ? edit(stored) : stored)),
    }));
  }

  #now(): number {
    return (this.#with.now ?? Date.now)();
  }
}

/** The latest of the times that has come, today or yesterday. Its mark is the same however the clock was changed since. */
export function mostRecentScheduledMoment(
  times: readonly string[],
  now: number,
): { at: number; mark: string } | undefined {
  const day = new Date(now);
  const moments = times.flatMap((time) => {
    const [, hours, minutes] = TIME.exec(time) ?? [];
    if (hours === undefined) return [];
    // Goes by calendar day and not by 24 hours, because a day on which the clocks change is longer
    // or shorter. Day 0 rolls over to the last day of the month before.
    const on = (date: number) => new Date(day.getFullYear(), day.getMonth(), date, Number(hours), Number(minutes));
    const today = on(day.getDate());
    // A time equal to now has come: at 08:00 sharp '08:00' is today's, at 07:59 it is yesterday's.
    const latest = today.getTime() > now ? on(day.getDate() - 1) : today;
    return { at: latest.getTime(), mark: `${latest.toDateString()} ${time}` };
  });
  return moments.toSorted((a, b) => b.at - a.at)[0];
}

function shown({ fired: _mark, firedAt: _at, ...heartbeat }: StoredHeartbeat): Heartbeat {
  return heartbeat;
}

function readDocument(value: unknown): HeartbeatDocument {
  if (!isRecord(value) || !Array.isArray(value['heartbeats'])) throw new TypeError('This is no list of heartbeats');
  // Malformed heartbeats are dropped one by one, while a document without a list throws.
  return { version: 1, heartbeats: value['heartbeats'].filter(isHeartbeat) };
}

/**
 * Optional fields are not looked at, and a time such as '9:30' passes here;
 * mostRecentScheduledMoment skips it later.
 */
function isHeartbeat(value: unknown): value is StoredHeartbeat {
  return (
    isRecord(value) &&
    ['id', 'name', 'harnessId', 'providerId', 'modelId'].every((field) => typeof value[field] === 'string') &&
    Array.isArray(value['times']) &&
    value['times'].every((time) => typeof time === 'string') &&
    typeof value['enabled'] === 'boolean'
  );
}
