/*
 * Checks against Pi's real registry which providers offer neither an OAuth sign-in nor a plain
 * key, then signs in to one of them with scripted answers and reads the stored credential back
 * from a temporary agent folder.
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { LoginPrompt } from '../../../../lib/types/providers/provider-account.ts';
import { piAccounts } from './pi-accounts.ts';

test('a provider that needs more than a key is set up by its questions, the one for its address included', async () => {
  const offered = await piAccounts.listProviders();
  const asking = offered.filter(({ oauth, apiKey }) => !oauth && !apiKey).map(({ id }) => id);
  expect(asking.toSorted()).toEqual(['azure', 'cloudflare-ai-gateway', 'cloudflare-workers-ai']);

  const folder = await mkdtemp(join(tmpdir(), 'pi-accounts-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const page = 'https://bakery.openai.azure.com/openai/deployments/gpt/chat/completions?api-version=2024-06-01';
  const answers = [' azure-key ', 'bakery', page];
  // Answers are handed out in order, whatever the prompt says. As an address, 'bakery' does not
  // parse and the question would come again; the long address of the page does parse, and is
  // stored as its origin.
  const ask = async (_prompt: LoginPrompt) => answers.shift() ?? '';
  const dialog = { signal: new AbortController().signal, notify: () => {}, ask };
  await piAccounts.login('azure', { PI_CODING_AGENT_DIR: folder }, dialog);
  expect(JSON.parse(await readFile(join(folder, 'auth.json'), 'utf8'))).toEqual({
    azure: { type: 'api_key', key: 'azure-key', env: { AZURE_OPENAI_BASE_URL: 'https://bakery.openai.azure.com' } },
  });
});
