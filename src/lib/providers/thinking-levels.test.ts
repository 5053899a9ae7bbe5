/*
 * Pins the order in which a starting level is chosen: a previous level the model still offers,
 * then the declared default, then the lowest known preset, or the first when none is known.
 */
import { expect, test } from 'vitest';
import { resolveDefaultThinkingLevel } from './thinking-levels.ts';

test.each<[string[], string | undefined, string | undefined, string | undefined]>([
  [['high', 'low'], undefined, undefined, 'low'],
  [['high', 'low'], 'low', 'high', 'high'],
  [['high', 'low'], 'high', 'medium', 'high'],
  [['odd', 'medium'], undefined, undefined, 'medium'],
  [['odd', 'other'], undefined, undefined, 'odd'],
  [[], undefined, 'high', undefined],
])('a model with %j and the default %s starts, after %s, at %s', (levels, declared, previous, level) => {
  const presets = levels.map((id) => ({ id }));
  expect(resolveDefaultThinkingLevel(presets, declared, previous)).toBe(level);
});
