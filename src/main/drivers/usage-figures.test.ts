/*
 * Feeds one and the same request to each driver's usage mapping, in the shape that driver reports
 * it, and expects one common result. The table is built while the module loads, so the mappings
 * run there and the test body only compares. The inputs differ in whether input already holds
 * cached tokens and whether output already holds thinking, which is what the mappings have to even
 * out.
 */
import { expect, test } from 'vitest';
import type { MessageTokens, NormalizedUsage } from '../../lib/types/usage.ts';
import { acpUsage } from './acp/acp-prompts.ts';
import { mapAntigravityUsage } from './antigravity/antigravity-usage.ts';
import { aggregateModelUsage } from './claude-code/claude-usage.ts';
import { mapClineUsage } from './cline/cline-usage.ts';
import { mapCodexUsage } from './codex/codex-usage.ts';
import { mapOpenCodeUsage } from './opencode/wire.ts';
import { usageOfMessage } from './pi/pi-usage.ts';

/**
 * With 20,000 new tokens, input is 20,000 + 50,000 = 70,000. Adding 1,000 written and 300 output
 * gives the total of 71,300; reports with an input of 71,000 count the written tokens in it too.
 */
const [read, written, said, thinking] = [50_000, 1_000, 200, 100];
const output = said + thinking;

interface Figures {
  tokens?: MessageTokens;
  normalizedUsage?: NormalizedUsage;
}

/** One request with 20,000 new tokens, as each agent reports it. */
test.each<[agent: string, figures: Figures | undefined]>([
  [
    'Claude Code',
    aggregateModelUsage({
      opus: {
        inputTokens: 20_000,
        cacheReadInputTokens: read,
        cacheCreationInputTokens: written,
        outputTokens: output,
        thinkingTokens: thinking,
      },
    }),
  ],
  [
    'Codex',
    codexFigures({
      totalTokens: 71_300,
      inputTokens: 71_000,
      cachedInputTokens: read,
      cacheWriteInputTokens: written,
      outputTokens: output,
      reasoningOutputTokens: thinking,
    }),
  ],
  [
    'OpenCode',
    mapOpenCodeUsage({
      total: 71_300,
      input: 20_000,
      output: said,
      reasoning: thinking,
      cache: { read, write: written },
    }),
  ],
  [
    'Pi',
    usageOfMessage(
      { input: 20_000, output, reasoning: thinking, cacheRead: read, cacheWrite: written, totalTokens: 71_300 },
      undefined,
      0,
    ),
  ],
  [
    'Cline',
    mapClineUsage(
      {
        inputTokens: 71_000,
        outputTokens: said,
        reasoningTokenCount: thinking,
        cacheReadTokens: read,
        cacheWriteTokens: written,
        totalInputTokens: 71_000,
      },
      'cost',
    ),
  ],
  ...[said, output].map((told): [string, Figures] => [
    `Antigravity, whose output is ${told}`,
    mapAntigravityUsage({
      input_tokens: 70_000,
      output_tokens: told,
      thinking_tokens: thinking,
      cache_read_tokens: read,
      cache_write_tokens: written,
      total_tokens: 70_300,
    }),
  ]),
  [
    'an added agent',
    acpUsage({
      inputTokens: 20_000,
      outputTokens: said,
      thoughtTokens: thinking,
      cachedReadTokens: read,
      cachedWriteTokens: written,
      totalTokens: 71_300,
    }),
  ],
])(
  '%s: output holds thinking, and input what was read from the cache, not what was written to it',
  (agent, figures) => {
    // Matches in part, so a driver may add further fields here, while the tokens below must have
    // no others.
    expect(figures?.normalizedUsage).toMatchObject({
      uncachedInput: 20_000,
      cachedInput: read,
      cacheWrite: written,
      output,
      reasoning: thinking,
    });
    // The Antigravity rows report a total of 70,300, which is 70,000 + 300 without the 1,000
    // written, and that figure is expected unchanged.
    expect(figures?.tokens).toEqual({
      input: 70_000,
      output,
      reasoning: thinking,
      cacheRead: read,
      cacheWrite: written,
      total: agent.startsWith('Antigravity') ? 70_300 : 71_300,
    });
  },
);

/**
 * Has to stay a function declaration: the table above calls it before this line is reached.
 */
function codexFigures(last: Record<string, number>): Figures {
  // Codex names its token counts differently, so they are renamed to fit the shared assertions.
  // Without a result both fields stay absent and the assertions fail.
  const { aggregateTokens: tokens, normalizedUsage } = mapCodexUsage({ last }) ?? {};
  return { ...(tokens && { tokens }), ...(normalizedUsage && { normalizedUsage }) };
}
