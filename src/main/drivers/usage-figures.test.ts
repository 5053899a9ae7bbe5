import { expect, test } from 'vitest';
import { acpUsage } from './acp/acp-prompts.ts';
import { tokenUsage } from './claude-code/claude-usage.ts';
import { mapClineUsage } from './cline/cline-usage.ts';
import { mapCodexUsage } from './codex/codex-usage.ts';
import { mapOpenCodeUsage } from './opencode/wire.ts';
import { usageOfMessage } from './pi/pi-usage.ts';

const [read, written, output] = [50_000, 1_000, 300];

/** One request with 20,000 new tokens, as each agent reports it. */
test.each([
  [
    'Claude Code',
    tokenUsage({
      input_tokens: 20_000,
      cache_read_input_tokens: read,
      cache_creation_input_tokens: written,
      output_tokens: output,
    }),
  ],
  [
    'Codex',
    mapCodexUsage({
      last: {
        totalTokens: 71_300,
        inputTokens: 71_000,
        cachedInputTokens: read,
        cacheWriteInputTokens: written,
        outputTokens: output,
        reasoningOutputTokens: 0,
      },
    })?.aggregateTokens,
  ],
  [
    'OpenCode',
    mapOpenCodeUsage({ total: 71_300, input: 20_000, output, reasoning: 0, cache: { read, write: written } }).tokens,
  ],
  [
    'Pi',
    usageOfMessage({ input: 20_000, output, cacheRead: read, cacheWrite: written, totalTokens: 71_300 }, undefined, 0)
      .tokens,
  ],
  [
    'Cline',
    mapClineUsage(
      {
        inputTokens: 71_000,
        outputTokens: output,
        cacheReadTokens: read,
        cacheWriteTokens: written,
        totalInputTokens: 71_000,
      },
      'cost',
    )?.tokens,
  ],
  [
    'an added agent',
    acpUsage({
      inputTokens: 20_000,
      outputTokens: output,
      cachedReadTokens: read,
      cachedWriteTokens: written,
      totalTokens: 71_300,
    }).tokens,
  ],
])('%s: input counts what was read from the cache, and not what was written to it', (_agent, tokens) => {
  expect(tokens).toEqual({
    input: 70_000,
    output: 300,
    reasoning: 0,
    cacheRead: 50_000,
    cacheWrite: 1_000,
    total: 71_300,
  });
});
