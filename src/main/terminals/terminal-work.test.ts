/*
 * Checks which model a local server's command line is reported to be downloading. A hub reference
 * counts whether it follows its flag or is joined by `=`; folders and a flag without a value yield
 * nothing.
 */
import { expect, test } from 'vitest';
import { localAiPtyId } from '../../lib/local-ai/server-entry.ts';
import { terminalWork } from './terminal-work.ts';

test.for([
  ['llama-server -hf owner/repo:Q5_K_M --port 1', ['owner/repo:Q5_K_M']],
  ['mlx_lm.server --model=owner/repo', ['owner/repo']],
  ['mlx_lm.server --model models/my/own/folder', []],
  ['mlx_lm.server --model /models/qwen', []],
  ['llama-server -m weights.gguf -hf', []],
] as const)('%s fetches %j', ([command, models]) => {
  const server = { id: localAiPtyId('server'), source: 'provider_login' as const, argv: command.split(' ') };
  expect(terminalWork([server]).map(({ name }) => name)).toEqual(models);
});
