import type { DeploymentLogWindow } from '../../lib/types/source-control/cloud-deployment.ts';

const DEPLOYMENT_LOG_PAGE_CHARACTERS = 64_000;

interface Span {
  start: number;
  end: number;
}

export type PreparedDeploymentLog = { payload: string } & ({ entries: Span[] } | { lines: string[] });

/** The complete objects and arrays in a JSON array, found without parsing it. One that is cut off is left out. */
function scanEntrySpans(payload: string): Span[] {
  const spans: Span[] = [];
  let [depth, start, inString] = [0, 0, false];
  for (let at = payload.indexOf('[') + 1; at < payload.length; at += 1) {
    const character = payload[at];
    if (inString) {
      if (character === '\\') at += 1;
      else if (character === '"') inString = false;
    } else if (character === '{' || character === '[') {
      if (depth === 0) start = at;
      depth += 1;
    } else if (depth === 0) {
      if (character === ']') break;
    } else if (character === '"') inString = true;
    else if (character === '}' || character === ']') {
      depth -= 1;
      if (depth === 0) spans.push({ start, end: at + 1 });
    }
  }
  return spans;
}

export function prepareDeploymentLog(payload: string): PreparedDeploymentLog {
  // A plain log may begin with a bracket too, that of a time stamp.
  if (/^\s*\[\s*(\{\s*"|\]\s*$)/.test(payload)) return { payload, entries: scanEntrySpans(payload) };
  return { payload, lines: payload === '' ? [] : payload.replace(/\r?\n$/, '').split(/\r?\n/) };
}

/** The newest text, or that which ends before the cursor. A page holds at least one item, however large. */
export function readPreparedDeploymentLogPage(
  prepared: PreparedDeploymentLog,
  before?: string,
  budget = DEPLOYMENT_LOG_PAGE_CHARACTERS,
): DeploymentLogWindow {
  const items: readonly (Span | string)[] = 'entries' in prepared ? prepared.entries : prepared.lines;
  const textOf = (item: Span | string = ''): string =>
    typeof item === 'string' ? item : prepared.payload.slice(item.start, item.end);
  const end = Math.min(items.length, before === undefined ? Infinity : parseCursor(before));
  let start = end;
  for (let room = budget; start > 0; start -= 1) {
    room -= textOf(items[start - 1]).length + 1;
    if (room < 0 && start < end) break;
  }
  const texts = items.slice(start, end).map(textOf);
  return {
    log: 'entries' in prepared && texts.length > 0 ? `[${texts.join(',')}]` : texts.join('\n'),
    hasMore: start > 0,
    cursor: start > 0 ? String(start) : null,
  };
}

export function readDeploymentLogPage(payload: string): DeploymentLogWindow {
  return readPreparedDeploymentLogPage(prepareDeploymentLog(payload));
}

function parseCursor(before: string): number {
  if (!/^\d+$/.test(before)) throw new TypeError('Log cursor must be a whole number');
  return Number(before);
}

/** Keeps the last few logs between the requests for their pages. */
export class DeploymentLogPageCache {
  /** The earliest fetched first. */
  readonly #entries = new Map<string, { prepared: PreparedDeploymentLog; fetchedAt: number }>();
  readonly #ttlMs: number;
  readonly #maxPayloads: number;
  readonly #maxCharacters: number;

  constructor(ttlMs = 300_000, maxPayloads = 6, maxCharacters = 24_000_000) {
    this.#ttlMs = ttlMs;
    this.#maxPayloads = maxPayloads;
    this.#maxCharacters = maxCharacters;
  }

  get(key: string): PreparedDeploymentLog | null {
    const entry = this.#entries.get(key);
    if (entry && Date.now() - entry.fetchedAt <= this.#ttlMs) return entry.prepared;
    this.drop(key);
    return null;
  }

  /** Answers the prepared log, also one that is too long to keep. */
  set(key: string, payload: string): PreparedDeploymentLog {
    this.drop(key);
    const prepared = prepareDeploymentLog(payload);
    if (payload.length <= this.#maxCharacters) this.#entries.set(key, { prepared, fetchedAt: Date.now() });
    for (const earliest of this.#entries.keys()) {
      if (this.#entries.size <= this.#maxPayloads && this.#totalCharacters() <= this.#maxCharacters) break;
      this.drop(earliest);
    }
    return prepared;
  }

  drop(key: string): void {
    this.#entries.delete(key);
  }

  clear(): void {
    this.#entries.clear();
  }

  #totalCharacters(): number {
    return this.#entries.values().reduce((sum, { prepared }) => sum + prepared.payload.length, 0);
  }
}
