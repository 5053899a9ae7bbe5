/*
 * Ranks thinking levels by their place in one ordered list, which also decides what parses as a
 * level and how a model's presets are sorted. The starting level comes from the previous choice,
 * the declared default or that ranking, in this order.
 */
import type { ThinkingPreset } from '../types/provider-catalog.ts';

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
  // Compared strictly, so another type or another casing gives undefined.
  return THINKING_LEVEL_ORDER.find((level) => level === value);
}

/** The named levels as a model offers them, lowest first. */
export function thinkingPresets(levels: readonly string[]): ThinkingPreset[] {
  return THINKING_LEVEL_ORDER.filter((level) => levels.includes(level)).map((level) => ({
    id: level,
    label: LABELS[level],
  }));
}

export const DEFAULT_THINKING_LEVEL = 'medium';
export const PAWN_DEFAULT_THINKING_LEVEL = 'minimal';

/** The level a newly selected model starts with; nothing leaves the current one untouched. */
export function resolveDefaultThinkingLevel(
  presets: readonly Pick<ThinkingPreset, 'id'>[] = [],
  defaultLevel?: string,
  previousLevel?: string,
): string | undefined {
  // The previous level survives only where this model offers it too.
  if (previousLevel && presets.some(({ id }) => id === previousLevel)) return previousLevel;
  if (defaultLevel) return defaultLevel;
  return presets.reduce<string | undefined>((lowest, { id }) => {
    if (lowest === undefined) return id;
    const [rank, lowestRank] = [rankOf(id), rankOf(lowest)];
    // A known level replaces an unknown one: "odd" ranks -1, so "medium" wins. Among unknown ones
    // the first stays.
    return rank !== -1 && (lowestRank === -1 || rank < lowestRank) ? id : lowest;
  }, undefined);
}

const rankOf = (level: string): number => THINKING_LEVEL_ORDER.findIndex((known) => known === level);
