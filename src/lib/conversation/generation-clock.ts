import type { GenerationWindow } from './generation-rate.ts';
import type { EngineEvent } from '../types/agent-event.ts';
import type { AgentPart } from '../types/agent-message.ts';

/** Silence that ends a burst of output. */
const GENERATION_BURST_GAP_MS = 2_000;
/** What a model may still have written after its last piece arrived. */
const POST_OUTPUT_TAIL_MS = 250;
/** No tokenizer makes so few characters of a token; such a count holds output that was never streamed. */
const MIN_PLAUSIBLE_CHARS_PER_TOKEN = 1.5;
const MIN_BURST_SIGNALS = 2;
const MIN_BURST_MS = 250;
/** Faster is a buffer that empties, not a model that writes. */
const MAX_CHARS_PER_MS = 8;

/** What a provider's token count covers. */
export type ReportScope = 'message' | 'request' | 'session';

export interface GenerationSample extends GenerationWindow {
  activeMs: number;
  /** Null until a count of the message's own is known. */
  reportedTokens: number | null;
  requests: number;
  unmeasuredRequests: number;
  /** The token count covers output whose time is not known. */
  reportedIncomplete: boolean;
}

interface Burst {
  start: number;
  chars: number;
  signals: number;
}

interface Entry extends GenerationSample {
  burst: Burst | null;
  lastSignalAt: number;
  /** Part id to the characters counted already. */
  countedByPart: Map<string, number>;
  requestReportedTokens: number;
  requestUnmeasured: boolean;
  scope: ReportScope;
  learnedChars: number;
  learnedTokens: number;
}

/**
 * Measures how long models really write: a turn also holds tool runs, and some harnesses deliver output late and all at once.
 * Times are in epoch milliseconds.
 */
export class GenerationClock {
  readonly #entries = new Map<string, Entry>();
  #calibrationChars = 0;
  #calibrationTokens = 0;

  static key(sessionId: string, messageId: string): string {
    return `${sessionId}\0${messageId}`;
  }

  /** As harnesses' own counts teach it; null before the first. */
  get charsPerToken(): number | null {
    return this.#calibrationChars > 0 && this.#calibrationTokens > 0
      ? this.#calibrationChars / this.#calibrationTokens
      : null;
  }

  noteDelta(key: string, at: number, partId: string, chars: number): void {
    if (chars <= 0 && partId === '') return;
    const entry = this.#signal(key, at, chars);
    entry.countedByPart.set(partId, (entry.countedByPart.get(partId) ?? 0) + chars);
  }

  /** A text that is told again adds nothing, but shows that the model is at work. */
  noteSnapshot(key: string, at: number, partId: string, chars: number): void {
    const counted = this.#entries.get(key)?.countedByPart.get(partId) ?? 0;
    this.#signal(key, at, Math.max(0, chars - counted)).countedByPart.set(partId, Math.max(counted, chars));
  }

  noteReported(key: string, tokens: number, at: number, scope: ReportScope = 'message'): void {
    if (tokens <= 0) return;
    const entry = this.#entry(key);
    entry.scope = scope;
    if (scope === 'session') return;
    entry.requestReportedTokens = Math.max(entry.requestReportedTokens, tokens);
    if (entry.burst && at - entry.lastSignalAt <= POST_OUTPUT_TAIL_MS)
      entry.lastSignalAt = Math.max(entry.lastSignalAt, at);
  }

  /** The model has finished one answer; tools may run now. */
  completeRequest(key: string, at: number): void {
    const entry = this.#entries.get(key);
    if (!entry) return;
    const measured = settleBurst(entry, at, POST_OUTPUT_TAIL_MS) && !entry.requestUnmeasured;
    entry.requestUnmeasured = false;
    if (entry.requestReportedTokens > 0) this.#countTokens(entry, measured);
    entry.requests += 1;
    this.#learn(entry);
  }

  settleSession(sessionId: string, at: number): void {
    for (const key of this.#keysOf(sessionId)) this.completeRequest(key, at);
  }

  dropSession(sessionId: string): void {
    for (const key of this.#keysOf(sessionId)) this.#entries.delete(key);
  }

  /** Counts an open burst as if it ended now. */
  sample(key: string, at = Date.now()): GenerationSample | null {
    const entry = this.#entries.get(key);
    if (!entry) return null;
    const { chars, reportedTokens, requests, unmeasuredRequests, reportedIncomplete, burst } = entry;
    const span = burst ? spanOf(entry, burst, at, GENERATION_BURST_GAP_MS) : 0;
    const open = burst && isMeasurable(burst, span) ? { ms: span, chars: burst.chars } : { ms: 0, chars: 0 };
    return {
      activeMs: entry.activeMs + open.ms,
      chars,
      measuredChars: entry.measuredChars + open.chars,
      reportedTokens,
      requests,
      unmeasuredRequests,
      reportedIncomplete,
    };
  }

  #signal(key: string, at: number, chars: number): Entry {
    const entry = this.#entry(key);
    if (entry.burst && at - entry.lastSignalAt > GENERATION_BURST_GAP_MS && !settleBurst(entry, entry.lastSignalAt, 0))
      entry.requestUnmeasured = true;
    entry.burst ??= { start: at, chars: 0, signals: 0 };
    entry.burst.chars += chars;
    entry.burst.signals += 1;
    entry.lastSignalAt = at;
    entry.chars += chars;
    return entry;
  }

  /** Counts for single requests add up, those for a whole message replace each other. */
  #countTokens(entry: Entry, measured: boolean): void {
    const { requestReportedTokens: tokens, reportedTokens, scope } = entry;
    entry.requestReportedTokens = 0;
    if (scope === 'request') {
      if (measured) entry.reportedTokens = (reportedTokens ?? 0) + tokens;
      return;
    }
    entry.reportedTokens = Math.max(reportedTokens ?? 0, tokens);
    if (!measured) entry.reportedIncomplete = true;
  }

  #learn(entry: Entry): void {
    const chars = entry.chars - entry.learnedChars;
    const tokens = (entry.reportedTokens ?? 0) - entry.learnedTokens;
    entry.learnedChars = entry.chars;
    entry.learnedTokens = entry.reportedTokens ?? 0;
    if (chars <= 0 || tokens <= 0 || chars / tokens < MIN_PLAUSIBLE_CHARS_PER_TOKEN) return;
    this.#calibrationChars += chars;
    this.#calibrationTokens += tokens;
  }

  #entry(key: string): Entry {
    let entry = this.#entries.get(key);
    if (!entry) {
      entry = {
        activeMs: 0,
        chars: 0,
        measuredChars: 0,
        reportedTokens: null,
        requests: 0,
        unmeasuredRequests: 0,
        reportedIncomplete: false,
        burst: null,
        lastSignalAt: 0,
        countedByPart: new Map(),
        requestReportedTokens: 0,
        requestUnmeasured: false,
        scope: 'message',
        learnedChars: 0,
        learnedTokens: 0,
      };
      this.#entries.set(key, entry);
    }
    return entry;
  }

  #keysOf(sessionId: string): string[] {
    return [...this.#entries.keys()].filter((key) => key.startsWith(`${sessionId}\0`));
  }
}

/** False when the burst was too short or too fast to tell anything. */
function settleBurst(entry: Entry, at: number, tailMs: number): boolean {
  const { burst } = entry;
  if (!burst) return true;
  entry.burst = null;
  const span = spanOf(entry, burst, at, tailMs);
  if (!isMeasurable(burst, span)) {
    entry.unmeasuredRequests += 1;
    return false;
  }
  entry.activeMs += span;
  entry.measuredChars += burst.chars;
  return true;
}

function spanOf({ lastSignalAt }: Entry, { start }: Burst, at: number, tailMs: number): number {
  return Math.max(0, Math.min(at, lastSignalAt + tailMs) - start);
}

function isMeasurable({ chars, signals }: Burst, span: number): boolean {
  return signals >= MIN_BURST_SIGNALS && span >= MIN_BURST_MS && chars / span <= MAX_CHARS_PER_MS;
}

/** Takes the time of everything a model writes. Called with every event of a driver. */
export function noteGeneration(clock: GenerationClock, event: EngineEvent, at = Date.now()): void {
  switch (event.type) {
    case 'message.part.delta':
      return clock.noteDelta(
        GenerationClock.key(event.sessionId, event.messageId),
        at,
        event.partId,
        event.delta.length,
      );
    case 'message.part.updated': {
      const written = writtenCharacters(event.part);
      if (written !== undefined)
        clock.noteSnapshot(GenerationClock.key(event.sessionId, event.part.messageID), at, event.part.id, written);
      return;
    }
    case 'usage.updated':
    case 'message.completed': {
      const key = GenerationClock.key(event.sessionId, event.messageId);
      if (event.tokens) clock.noteReported(key, event.tokens.output, at);
      if (event.type === 'message.completed') clock.completeRequest(key, at);
      return;
    }
    case 'session.idle':
      return clock.settleSession(event.sessionId, at);
    default:
  }
}

/** A tool's results are not the model's words, but the call is. */
function writtenCharacters(part: AgentPart): number | undefined {
  if (part.type === 'text' || part.type === 'reasoning') return part.text.length;
  if (part.type !== 'tool' || (part.state.status !== 'pending' && part.state.status !== 'running')) return undefined;
  return JSON.stringify(part.state.input ?? '').length;
}
