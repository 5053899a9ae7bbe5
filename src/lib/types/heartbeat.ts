import type { InferenceMode } from './thread.ts';

/** At each of its times, one small request goes to exactly this model. */
export interface HeartbeatInput {
  name: string;
  harnessId: string;
  providerId: string;
  modelId: string;
  /** The harness's default account when absent. */
  accountId?: string;
  inferenceMode?: InferenceMode;
  contextWindow?: number;
  thinkingLevel?: string;
  /** `HH:mm` on the 24-hour clock, where the user is. */
  times: string[];
  enabled: boolean;
}

/** Null takes the model's own context window again. */
export type HeartbeatPatch = Partial<Omit<HeartbeatInput, 'contextWindow'>> & { contextWindow?: number | null };

export interface Heartbeat extends HeartbeatInput {
  id: string;
  lastPing?: { at: number; error?: string };
}
