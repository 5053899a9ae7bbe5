const VERDANE_OUTCOMES = [
  'answered',
  'below-threshold',
  'rejected',
  'rate-limited',
  'unavailable',
  'invalid-response',
  'disabled',
  'not-configured',
  'over-budget',
  'cooling-down',
] as const;
/** How a call to the decision service ended. */
export type VerdaneOutcome = (typeof VERDANE_OUTCOMES)[number];
export type VerdaneFailure = Exclude<VerdaneOutcome, 'answered'>;

/** Where the key was found; the first that has one is used. */
export type VerdaneKeySource = 'device' | 'environment' | 'utility' | 'thread';

export type VerdaneAvailability = 'unconfigured' | 'rejected' | 'rate-limited' | 'unavailable' | 'ready' | 'unverified';

export interface VerdaneUsage {
  inputTokens: number;
  outputTokens: number;
}

/** What pages see of the decision service. It never holds the key. */
export interface VerdaneStatus {
  /** False when this build names no address for it: then nothing is sent. */
  hasAddress: boolean;
  hasKey: boolean;
  keySource: VerdaneKeySource | null;
  keySourceDetail?: string;
  availability: VerdaneAvailability;
  /** A call has succeeded with this key since the app started. */
  verified: boolean;
  model?: string;
  secureStorageAvailable: boolean;
  lastFailure?: { status: VerdaneFailure; detail: string; requestId?: string; at: number };
  verifiedAt?: number;
}

export type VerdaneCheck =
  | { ok: true; model: string; latencyMs: number; usage?: VerdaneUsage }
  | { ok: false; status: VerdaneFailure; detail: string; requestId?: string };
