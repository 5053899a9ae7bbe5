/*
 * Keeps a list in memory of recent small model calls and adds it up by feature on demand. Each
 * call becomes one record, older records fall off the end, and totals are computed afresh from
 * what is still held, so they cover the latest calls and are lost on restart.
 */
import type { CostStatus, UsageEventFeature } from '../../lib/types/usage.ts';

const MAX_RECORDS = 500;
/** Lessons from dictation are no part of a turn. */
type AuxiliaryFeature = UsageEventFeature | 'speech_lesson';

const AUXILIARY_FEATURES = ['memory', 'title', 'search_nudge', 'speech_lesson'] as const;

interface Measurement {
  outputTokens: number;
  costUsd?: number;
  costStatus: CostStatus;
}

interface UsageRecord {
  feature: AuxiliaryFeature;
  inputTokens: number;
  inputChars: number;
  outputTokens: number;
  estimatedCost: number;
  unavailableCost: boolean;
  timestamp: number;
}

export interface AuxiliaryUsageTotals {
  calls: number;
  inputChars: number;
  inputTokens: number;
  outputTokens: number;
  estimatedCost: number;
  unavailableCalls: number;
}

/** What the app's own small model calls used since it started, for the diagnostics report. */
export class AuxiliaryUsage {
  #records: UsageRecord[] = [];

  recordAuxiliaryUsage(
    feature: AuxiliaryFeature,
    inputTokens: number,
    inputChars: number,
    { outputTokens, costUsd = 0, costStatus }: Measurement = { outputTokens: 0, costStatus: 'unavailable' },
  ): void {
    // Only a cost marked 'estimated' is kept; with any other status costUsd is stored as 0. A
    // caller that passes no measurement records an unavailable cost and no output tokens.
    this.#records.push({
      feature,
      inputTokens,
      inputChars,
      outputTokens,
      estimatedCost: costStatus === 'estimated' ? costUsd : 0,
      unavailableCost: costStatus === 'unavailable',
      timestamp: Date.now(),
    });
    // The limit is shared by all features: the 501st record pushes out the oldest one, whichever
    // feature that belongs to.
    this.#records = this.#records.slice(-MAX_RECORDS);
  }

  auxiliaryUsageByFeature(): Record<string, AuxiliaryUsageTotals> {
    // Listed features without records still get an entry of zeros, so readers need not check for a
    // missing key.
    return Object.fromEntries(
      AUXILIARY_FEATURES.map((feature) => {
        const records = this.#records.filter((record) => record.feature === feature);
        const sum = (key: 'inputChars' | 'inputTokens' | 'outputTokens' | 'estimatedCost'): number =>
          records.reduce((total, record) => total + record[key], 0);
        return [
          feature,
          {
            calls: records.length,
            inputChars: sum('inputChars'),
            inputTokens: sum('inputTokens'),
            outputTokens: sum('outputTokens'),
            estimatedCost: sum('estimatedCost'),
            unavailableCalls: records.filter(({ unavailableCost }) => unavailableCost).length,
          },
        ];
      }),
    );
  }
}
