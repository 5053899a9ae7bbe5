/*
 * One ordered list of level names yields the type, checks loose values and sorts a model's offered
 * levels into labelled presets.
 */
import type { ThinkingPreset } from './types/provider-catalog.ts';

/** Lowest first. */
export const THINKING_LEVEL_ORDER = ['minimal', 'low', 'medium', 'high', 'xhigh', 'max', 'ultra'] as const;
export type ThinkingLevel = (typeof THINKING_LEVEL_ORDER)[number];

const LABELS: Readonly<Record<ThinkingLevel, string>> = {
  minimal: 'Minimal',
  low: 'Low',
  medium: 'Medium',
  high: 'High',
  xhigh: 'Extra high',
  max: 'Max',
  ultra: 'Ultra',
};

export function parseThinkingLevel(value: unknown): ThinkingLevel | undefined {
  // Matches exactly, so `High` or a non-string gives undefined.
  return THINKING_LEVEL_ORDER.find((level) => level === value);
}

/** The named levels as a model offers them, lowest first. */
export function thinkingPresets(levels: readonly string[]): ThinkingPreset[] {
  // Filtering the fixed order rather than `levels` sorts the result and drops unknown names and
  // duplicates: `['high', 'foo', 'low', 'low']` gives low, then high.
  return THINKING_LEVEL_ORDER.filter((level) => levels.includes(level)).map((level) => ({
    id: level,
    label: LABELS[level],
  }));
}
