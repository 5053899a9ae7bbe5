/*
 * Keeps the estimated sizes of sent prompts in memory until the totals of their turn arrive, then
 * writes both sides to the dev log. episodeFromPieces reduces prompt layers to sizes,
 * recordPromptAttribution holds them under a key, and recordTurnTotals takes out the episode with
 * the same key, so a prompt has to be recorded before its turn ends to count as paired. Unless the
 * recorder is enabled, nothing is stored or logged and no version probe starts.
 */
import type { Log } from '../../../base/logger.ts';
import { layerSize } from '../../prompt-assembler/prompt-assembler.ts';
import type { PromptLayer } from '../../../../lib/types/prompt-layer.ts';
import { OPENCODE_COMMAND } from '../../../../lib/opencode-version.ts';
import { runHarnessCommand } from '../../../drivers/harness-runtime.ts';

export interface PromptLayerSize {
  title: string;
  characters: number;
  estimatedTokens: number;
}

/** The sizes of one system prompt, never its text. */
export interface PromptEpisode {
  /** Pairs it with the usage of its turn. */
  key: string;
  mode: string;
  driverId: string;
  harnessVersion?: string;
  layers: PromptLayerSize[];
  totalCharacters: number;
  totalEstimatedTokens: number;
}

export interface TurnTotals {
  key: string | null;
  agent: string | null;
  driverId: string | null;
  harnessVersion: string | null;
  providerId: string | null;
  modelId: string | null;
  reportedInputTokens: number | null;
  reportedTotalTokens: number | null;
}

const MAX_PENDING = 200;
const VERSION_TIMEOUT_MS = 15_000;
const VERSION_MAX_BYTES = 65_536;

export function episodeFromPieces(
  key: string,
  mode: string,
  driverId: string,
  harnessVersion: string | undefined,
  pieces: readonly Pick<PromptLayer, 'title' | 'content'>[],
): PromptEpisode {
  // Blank layers go before anything is measured, so both totals are sums over exactly the layers
  // listed; no layers give zeros.
  const layers = pieces
    .filter(({ content }) => content.trim())
    .map(({ title, content }) => ({ title, ...layerSize(content) }));
  return {
    key,
    mode,
    driverId,
    ...(harnessVersion && { harnessVersion }),
    layers,
    totalCharacters: layers.reduce((sum, { characters }) => sum + characters, 0),
    totalEstimatedTokens: layers.reduce((sum, { estimatedTokens }) => sum + estimatedTokens, 0),
  };
}

/** A development aid: what the app believes to have sent, beside what the provider counted. */
export class TokenUsageAttributionRecorder {
  readonly #isEnabled: boolean;
  readonly #log: Pick<Log, 'dev'>;
  readonly #pending = new Map<string, PromptEpisode>();
  /** Undefined until the one probe is over. */
  #version: string | null | undefined;
  #probing = false;

  constructor(log: Pick<Log, 'dev'>, isEnabled = process.env.RERORUV_TOKEN_ATTRIBUTION === '1') {
    this.#log = log;
    this.#isEnabled = isEnabled;
  }

  pendingCount(): number {
    return this.#pending.size;
  }

  recordPromptAttribution(episode: PromptEpisode): void {
    if (!this.#isEnabled) return;
    // A Map keeps insertion order, and setting a key it already holds leaves that key in its old
    // place. Deleting first makes a repeated key the newest.
    this.#pending.delete(episode.key);
    this.#pending.set(episode.key, episode);
    // The first key is the one waiting longest. It goes when the insert above brings the count to
    // 201, so turns whose totals never come cannot pile up.
    const [oldest] = this.#pending.keys();
    if (this.#pending.size > MAX_PENDING && oldest !== undefined) this.#pending.delete(oldest);
    this.#log.dev('token-attribution prompt episode recorded', episode);
  }

  recordTurnTotals(totals: TurnTotals): void {
    if (!this.#isEnabled) return;
    const episode = this.#pending.get(totals.key ?? '');
    // An episode pairs once: further totals with the same key log paired as false unless a prompt
    // was recorded in between.
    this.#pending.delete(totals.key ?? '');
    this.#log.dev('token-attribution turn totals recorded', {
      ...totals,
      paired: episode !== undefined,
      mode: episode?.mode ?? null,
      estimatedPromptCharacters: episode?.totalCharacters ?? null,
      estimatedPromptTokens: episode?.totalEstimatedTokens ?? null,
    });
  }

  /** Nothing waits for the probe; prompts after it carry the version. */
  currentHarnessVersion(): string | null {
    if (!this.#isEnabled) return null;
    // #probing is never set back, so one recorder starts the command once at most. A failed run or
    // a blank first line settles the version as null, which no longer counts as undefined.
    if (this.#version === undefined && !this.#probing) {
      this.#probing = true;
      void runHarnessCommand(OPENCODE_COMMAND, ['--version'], {
        timeoutMs: VERSION_TIMEOUT_MS,
        maxOutputBytes: VERSION_MAX_BYTES,
      })
        .then(
          ({ stdout }) => stdout.split(/\r?\n/, 1)[0]?.trim() || null,
          () => null,
        )
        .then((version) => {
          this.#version = version;
        });
    }
    return this.#version ?? null;
  }
}
