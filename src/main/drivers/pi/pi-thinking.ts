/** Lowest first. */
export const PI_THINKING_LEVELS = ['off', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'] as const;
export type PiThinkingLevel = (typeof PI_THINKING_LEVELS)[number];

export function parsePiThinkingLevel(value: unknown): PiThinkingLevel | undefined {
  return PI_THINKING_LEVELS.find((level) => level === value);
}

/** Pi lowers a level that a model does not take. */
export function piThinkingLevel(appLevel: string | undefined): PiThinkingLevel {
  return appLevel === 'ultra' ? 'max' : (parsePiThinkingLevel(appLevel) ?? 'medium');
}
