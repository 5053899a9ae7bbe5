/*
 * Turns git log entries and stored tool calls into the bounded lists of a run receipt, shapes the
 * receipt and keeps recent ones in memory. Nothing here runs git or reads the database; callers
 * pass in what they have read. Stored message parts become tool calls, those become checks, and
 * checks are joined with commits and files when the receipt is shaped. Both list builders keep
 * what comes first, so callers must pass the newest first if the bounds are to drop the oldest.
 */
import { parseJson } from '../../lib/formats/parse-json.ts';
import { lastText } from '../../lib/text-bounds.ts';
import { normalizedToolName } from '../../lib/conversation/tool-names.ts';
import { wasRefused, wasSkipped } from '../../lib/conversation/unmade-calls.ts';
import type {
  ReceiptCheck,
  ReceiptCommit,
  ReceiptFile,
  ReceiptTotals,
  RunReceipt,
} from '../../lib/types/run-receipt.ts';
import { isRecord, type UnknownRecord } from '../../lib/validation.ts';
import { numberOf, textOf } from '../../lib/wire-readers.ts';
import { UNBOUNDED_MUTATING_TOOLS } from '../../lib/conversation/tool-names.ts';

/** How much of each kind a receipt lists. */
export interface ReceiptBounds {
  commits: number;
  files: number;
  checks: number;
  /** Characters kept of a check's output. */
  checkTail: number;
}

export const RECEIPT_BOUNDS: ReceiptBounds = { commits: 50, files: 300, checks: 100, checkTail: 2_000 };
export const RECEIPT_TTL_MS = 10_000;
const MAX_CACHED_RECEIPTS = 24;
/**
 * A call with another status, such as 'running', has no outcome yet and is left out.
 */
const OUTCOMES = ['completed', 'error', 'aborted'];

export interface ReceiptToolCall {
  tool: string;
  status: string;
  input: UnknownRecord;
  output?: string;
  error?: string;
  metadata?: UnknownRecord;
}

/** A commit as git's log lists it. */
export interface ReceiptLogEntry {
  hash: string;
  author: string;
  date: number;
  message: string;
  /** Of a merge, those that differ from both sides. */
  paths: string[];
}

/** The run's own, newest first. Stops at the base, so that a short run never pays for a long history. */
export function commitsSince(
  entries: readonly ReceiptLogEntry[],
  baseSha: string,
  isOwn: (entry: ReceiptLogEntry) => boolean,
  { commits: limit }: Pick<ReceiptBounds, 'commits'> = RECEIPT_BOUNDS,
): { commits: ReceiptCommit[]; truncated: boolean } {
  const commits: ReceiptCommit[] = [];
  for (const entry of entries) {
    const { hash, message, author, date } = entry;
    // Tested before ownership, so the base is never listed, even if it would count as the run's
    // own.
    if (hash === baseSha) return { commits, truncated: false };
    // Skipped commits do not count towards the limit; 55 foreign commits on top of 4 own ones
    // still leave all 4 listed.
    if (!isOwn(entry)) continue;
    commits.push({ hash, shortHash: hash.slice(0, 7), subject: message, author: author || 'unknown', at: date });
    if (commits.length >= limit) return { commits, truncated: true };
  }
  return { commits, truncated: false };
}

/** The tool calls of one stored message; damaged text has none. */
export function toolCallsFromParts(partsJson: string): ReceiptToolCall[] {
  const parts = parseJson(partsJson);
  return (Array.isArray(parts) ? parts : []).flatMap((part): ReceiptToolCall[] => {
    // One malformed part is dropped by itself, and the other parts of the message are still read.
    if (!isRecord(part) || part.type !== 'tool' || typeof part.tool !== 'string' || !isRecord(part.state)) return [];
    const { status, input, output, error, metadata } = part.state;
    if (!isRecord(input) || typeof status !== 'string') return [];
    // Fields of the wrong type are left out rather than set to undefined, so readers meet either
    // the expected type or no key.
    return [
      {
        tool: part.tool,
        status,
        input,
        ...(typeof output === 'string' && { output }),
        ...(typeof error === 'string' && { error }),
        ...(isRecord(metadata) && { metadata }),
      },
    ];
  });
}

/** The commands that came to an end; what was never begun proves nothing, nor does what still runs. */
export function checksFromToolCalls(
  calls: readonly ReceiptToolCall[],
  { checks: limit, checkTail }: Pick<ReceiptBounds, 'checks' | 'checkTail'> = RECEIPT_BOUNDS,
): { checks: ReceiptCheck[]; total: number; truncated: boolean } {
  const checks = calls.flatMap(({ tool, status, input, output, error, metadata = {} }): ReceiptCheck[] => {
    // Only tools from this set run commands that count, and their names are normalized before the
    // lookup. A call without a readable command is dropped too.
    const command = UNBOUNDED_MUTATING_TOOLS.has(normalizedToolName(tool)) ? commandOf(input) : undefined;
    if (command === undefined || !OUTCOMES.includes(status)) return [];
    if (wasRefused({ error, metadata }) || wasSkipped({ error })) return [];
    // The turn ended before its command did.
    if (status === 'completed' && metadata['leftRunning'] === true) return [];
    const exitCode = numberOf(metadata, 'exit', 'exitCode', 'exit_code');
    // A completed call can still have failed: exit code 2 makes it 'failed', while a missing exit
    // code counts as success.
    const passed = status === 'completed' && (exitCode === undefined || exitCode === 0);
    // An empty output falls through to the error text, so a failed call still shows something.
    const tail = boundedTail(output || error, checkTail);
    return [
      {
        command,
        outcome: passed ? 'passed' : status === 'aborted' ? 'aborted' : 'failed',
        ...(exitCode !== undefined && { exitCode }),
        ...(tail !== undefined && { tail }),
      },
    ];
  });
  // The total is taken before the cut. The first entries are kept, so the order of the calls
  // decides which ones survive.
  return { checks: checks.slice(0, limit), total: checks.length, truncated: checks.length > limit };
}

/** The end of a text, from the beginning of a line. */
export function boundedTail(text: string | undefined, maxChars: number): string | undefined {
  const trimmed = text?.trimEnd();
  if (!trimmed) return undefined;
  if (trimmed.length <= maxChars) return trimmed;
  const end = lastText(trimmed, maxChars);
  // The cut may fall inside a line, so everything up to the first line break goes: 'xx\nlast line'
  // becomes '… last line'. Without a line break indexOf gives -1, the slice starts at 0 and the
  // whole end is kept. The mark comes on top of maxChars.
  return `… ${end.slice(end.indexOf('\n') + 1)}`;
}

type ReceiptInput = Pick<RunReceipt, 'state' | 'projectId' | 'threadId' | 'scope' | 'readAt'> & {
  /** There were commands before these. */
  moreChecks?: boolean;
} & Partial<
    Pick<RunReceipt, 'baseSha' | 'headSha' | 'commits' | 'files' | 'uncommitted' | 'checks' | 'truncated' | 'reason'>
  >;

/**
 * Totals and counts are derived from the lists passed in, so they cover just what is listed.
 * Whoever replaces the checks of a finished receipt must shape it again to get matching counts, as
 * the service does with a cached one.
 */
export function shapeRunReceipt({
  state,
  projectId,
  threadId,
  scope,
  baseSha,
  headSha,
  commits = [],
  files = [],
  uncommitted = [],
  checks = [],
  moreChecks,
  truncated,
  reason,
  readAt,
}: ReceiptInput): RunReceipt {
  const count = (outcome: ReceiptCheck['outcome']): number =>
    checks.filter((check) => check.outcome === outcome).length;
  return {
    state,
    projectId,
    threadId,
    scope,
    ...(baseSha !== undefined && { baseSha }),
    ...(headSha !== undefined && { headSha }),
    commits,
    files,
    uncommitted,
    checks,
    totals: totalsOf(files),
    uncommittedTotals: totalsOf(uncommitted),
    checkCounts: { passed: count('passed'), failed: count('failed'), aborted: count('aborted') },
    truncated: {
      ...(truncated ?? { commits: false, files: false, uncommitted: false }),
      ...(moreChecks && { checks: true }),
    },
    ...(reason !== undefined && { reason }),
    readAt,
  };
}

export interface RunReceiptCacheOptions {
  maxEntries?: number;
  ttlMs?: number;
  now?: () => number;
}

/** The latest receipts, for a moment: a page asks for the same one again and again. */
export class RunReceiptCache {
  /**
   * A Map iterates in insertion order, and set relies on that to find the oldest entry first.
   */
  readonly #entries = new Map<string, { receipt: RunReceipt; storedAt: number }>();
  readonly #options: Required<RunReceiptCacheOptions>;

  constructor({
    maxEntries = MAX_CACHED_RECEIPTS,
    ttlMs = RECEIPT_TTL_MS,
    now = Date.now,
  }: RunReceiptCacheOptions = {}) {
    this.#options = { maxEntries, ttlMs, now };
  }

  /**
   * A new commit changes the head and so misses the cache. Uncommitted changes do not alter the
   * key, so only the time limit bounds how old they can be. The thread is not part of the key
   * either; a caller must compare the threadId of what it gets.
   */
  static key(projectId: string, scopeBucketId: string, baseSha?: string, headSha?: string): string {
    // An absent hash becomes '-', so a missing base and a missing head give different keys.
    return [projectId, scopeBucketId, baseSha ?? '-', headSha ?? '-'].join('\0');
  }

  get size(): number {
    return this.#entries.size;
  }

  get(key: string): RunReceipt | undefined {
    const entry = this.#entries.get(key);
    // An entry exactly ttlMs old is still served. Reading neither renews its time nor moves it in
    // the order.
    if (entry && this.#options.now() - entry.storedAt > this.#options.ttlMs) {
      this.#entries.delete(key);
      return undefined;
    }
    return entry?.receipt;
  }

  set(key: string, receipt: RunReceipt): void {
    // Setting an existing key would leave it at its old place in the Map. Deleting it first moves
    // it to the young end.
    this.#entries.delete(key);
    this.#entries.set(key, { receipt, storedAt: this.#options.now() });
    // Removing entries while iterating over a Map is allowed, and the loop ends as soon as the
    // size fits.
    for (const oldest of this.#entries.keys()) {
      if (this.#entries.size <= this.#options.maxEntries) break;
      this.#entries.delete(oldest);
    }
  }

  delete(key: string): void {
    this.#entries.delete(key);
  }

  clear(): void {
    this.#entries.clear();
  }
}

/**
 * An empty list gives zeros, so a receipt has its totals even without files.
 */
function totalsOf(files: readonly ReceiptFile[]): ReceiptTotals {
  return files.reduce<ReceiptTotals>(
    (totals, { additions, deletions }) => ({
      files: totals.files + 1,
      additions: totals.additions + additions,
      deletions: totals.deletions + deletions,
    }),
    { files: 0, additions: 0, deletions: 0 },
  );
}

function commandOf(input: UnknownRecord): string | undefined {
  // A command may come as a list of words: ['npm', 'test'] becomes 'npm test'. Such a list wins
  // over the plain text fields.
  const words = ['command', 'cmd']
    .map((key) => input[key])
    .find((value) => Array.isArray(value) && value.every((word) => typeof word === 'string'));
  const command = Array.isArray(words) ? words.join(' ') : textOf(input, 'command', 'cmd', 'commandLine', 'script');
  // A blank command becomes undefined, which keeps the call out of the checks.
  return command?.trim() || undefined;
}
