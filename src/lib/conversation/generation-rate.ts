import type { AgentMessage } from '../types/agent-message.ts';

/** How much of a message's output was seen while it was generated. */
export interface GenerationWindow {
  /** Every character of output. */
  chars: number;
  /** Those that came at a speed at which models write. */
  measuredChars: number;
}

/** Below this share most of the output came in flushes, and its time says nothing about the model. */
const MIN_MEASURED_SHARE = 0.8;

/** Whether a rate may be shown for the message, live and when it is opened again. */
export function windowCoversOutput({ chars, measuredChars }: GenerationWindow): boolean {
  return chars > 0 && measuredChars / chars >= MIN_MEASURED_SHARE;
}

/** Until harnesses' own counts tell better. */
const USUAL_CHARS_PER_TOKEN = 4;

/** Tokens a second in an answer that is being written; nothing where that cannot be told. */
export function liveRate(
  sample: (GenerationWindow & { activeMs: number }) | null,
  charsPerToken: number | null,
): number | undefined {
  if (!sample || sample.activeMs <= 0 || !windowCoversOutput(sample)) return undefined;
  return (sample.measuredChars / (charsPerToken ?? USUAL_CHARS_PER_TOKEN) / sample.activeMs) * 1_000;
}

/** Tokens a second over the answers whose time is known. */
export function storedRate(messages: readonly AgentMessage[]): number | undefined {
  const timed = messages.filter(({ generationMs, tokens }) => generationMs && tokens?.output);
  const ms = timed.reduce((sum, { generationMs = 0 }) => sum + generationMs, 0);
  return ms > 0 ? (timed.reduce((sum, { tokens }) => sum + (tokens?.output ?? 0), 0) / ms) * 1_000 : undefined;
}
