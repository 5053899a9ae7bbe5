/*
 * Checks how a turn is fitted into a model's input, from the window down to single letters.
 * Budgets come from `computePromptBudget`, and `composeBudgetedSend` shares them out among user
 * text, system prompt, hidden context and recap. Expected sizes are worked out in estimated
 * tokens, so the cases depend on the weights and shares set beside the code.
 */
import { expect, test } from 'vitest';
import {
  budgetToolResult,
  composeBudgetedSend,
  computePromptBudget,
  estimateTextTokens,
  recapTokenBudget,
  RESTORED_BELOW,
  truncateToTokenBudget,
} from './prompt-budget.ts';

/**
 * A letter below U+0370 weighs a fourth of a token, so four of them make exactly one and nothing
 * is rounded.
 */
const tokens = (count: number, letter = 'x') => letter.repeat(count * 4);

test('a window that cannot be true counts as unknown, and reserves never eat it up', () => {
  expect(computePromptBudget({ contextWindow: 200 })).toEqual(computePromptBudget());
  expect(computePromptBudget({ contextWindow: 20_000, outputTokens: 90_000 }).availableInputTokens).toBe(1);
});

test('hidden context is served before the recap, which keeps its newest end', () => {
  const sent = composeBudgetedSend({
    userText: tokens(100),
    systemPrompt: tokens(96),
    hiddenText: tokens(300, 'h'),
    recapText: `${tokens(500, 'o')}newest`,
    availableInputTokens: 1000,
  });
  // User text, its label and the system prompt take 200 of 1000, so all 300 hidden tokens fit. The
  // recap could have the remaining 500 but stops at its own share of 400.
  expect(sent.driverText).toBe(`${tokens(300, 'h')}\n\nUser message:\n${tokens(100)}`);
  expect(sent.recapText.endsWith('newest')).toBe(true);
  expect(estimateTextTokens(sent.recapText)).toBe(recapTokenBudget(1000));
  expect(sent.totalTokens).toBe(100 + 4 + 96 + 300 + recapTokenBudget(1000));
});

test('a recap that loses its beginning still says what it is and where to look up the rest', () => {
  const recapText = `About it${RESTORED_BELOW}${tokens(1_000, 'o')}newest`;
  const sent = composeBudgetedSend({ userText: 'Go on', systemPrompt: '', recapText, availableInputTokens: 1_000 });
  expect(sent.recapText).toMatch(/^About it\n\nRestored history, whose beginning is left out:\n\no+newest$/);
  expect(estimateTextTokens(sent.recapText)).toBeLessThanOrEqual(recapTokenBudget(1_000));
});

test('a history in any script is cut to what the model has room for', () => {
  for (const [letter, length] of [
    ['x', 400],
    ['ж', 200],
    ['好', 100],
  ] as const) {
    // A budget of 100 tokens is 400 fourths. From the tail, `!` takes one, leaving room for 199
    // Cyrillic letters at two each.
    const text = `${letter.repeat(5_000)}!`;
    expect(truncateToTokenBudget(text, 100)).toBe(letter.repeat(length));
    expect(truncateToTokenBudget(text, 100, 'tail')).toMatch(new RegExp(`^${letter}{${length - 1}}!$`));
  }
});

test('what the user wrote is sent whole or not at all', () => {
  const full = { userText: tokens(100), systemPrompt: '', availableInputTokens: 104 };
  // The reserve counts when room is granted, not when a turn is refused: 104 fits exactly, then
  // hidden context gets nothing and its label goes too.
  expect(composeBudgetedSend({ ...full, hiddenText: 'context', systemReserveTokens: 50 }).driverText).toBe(
    full.userText,
  );
  expect(() => composeBudgetedSend({ ...full, availableInputTokens: 99 })).toThrow(
    'The selected model input budget (99 tokens) is too small for this user message plus the system/behavior/tool prompt',
  );
});

test('a tool result is cut to what its turn has left', () => {
  expect(budgetToolResult('short')).toMatchObject({ content: 'short', truncated: false, truncatedTokens: 0 });
  expect(budgetToolResult(tokens(10), { turnTokens: 1_000_000 })).toMatchObject({
    content: '',
    truncated: true,
    truncatedTokens: 10,
  });
});
