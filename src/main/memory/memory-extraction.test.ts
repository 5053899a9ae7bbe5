/*
 * Checks which messages yield a memory candidate and how the extraction service limits and defers
 * its model calls. The first test needs only the pure detection function. The second passes its
 * own clock values to one service and builds on the state of earlier calls, so its steps cannot be
 * reordered. Limits come from stubbed environment variables, and files go to a temporary folder.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { StorageEngine } from '../storage/storage-engine.ts';
import { detectMemoryCandidates } from './memory-candidates.ts';
import { MemoryService } from './memory-service.ts';

const log = { dev: () => undefined, info: () => undefined, error: () => undefined };
const root = mkdtempSync(join(tmpdir(), 'memory-extraction-'));
const memory = new MemoryService(new StorageEngine({ root, log }), log);
// Runs after each test, so the second one starts with the folder already gone.
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(root, { recursive: true, force: true });
});

test('only what is meant to last is found', () => {
  const found = (userMessage: string) =>
    detectMemoryCandidates({ userMessage, existingEntries: [], projectId: 'shop' })[0];
  // Only the fields named here are compared, and the message is passed along to show which case
  // failed.
  for (const [message, expected] of [
    ['Always use pnpm here', { content: 'Always use pnpm here', category: 'preference', priority: 'high' }],
    ['Add a test. From now on, always add one.', { content: 'From now on, always add one.' }],
    ['Fix the build, and never commit without running it', { category: 'behavioral' }],
    ['I told you before: never use outlines', { category: 'behavioral' }],
    ['My name is Ada and I work as a designer', { category: 'identity' }],
    ['Every migration must be reversible in this codebase.', { category: 'project-rule' }],
  ] as const)
    expect(found(message), message).toMatchObject({ scopes: ['projects'], ...expected });
  for (const message of [
    '',
    'always do it',
    'Thanks, looks good, go on please',
    'Fix the test that always fails on Mondays',
    'Can you add a dark theme to the settings page?',
    'What does this function return here?',
    'The build is red and the log says nothing about why.',
    'Please rename the button to Save',
  ])
    expect(found(message), message).toBeUndefined();
});

test('a conversation is not asked about again and again, and what waits for a model is given up in the end', async () => {
  const { extraction } = memory;
  const ask = (now: number, input: object = {}) =>
    extraction.evaluateMemoryExtraction({
      userMessage: 'Always use pnpm here',
      assistantResponse: 'x'.repeat(50_000),
      owners: { projectId: 'shop', threadId: 't1' },
      now,
      ...input,
    });
  // The service reads its limits at each evaluation, so stubbing them after its construction still
  // works.
  vi.stubEnv('RERORUV_MEMORY_DEBOUNCE_MS', '1000');
  vi.stubEnv('RERORUV_MEMORY_TOKEN_BUDGET', '20');
  vi.stubEnv('RERORUV_MEMORY_MAX_PER_WINDOW', '3');
  const first = await ask(0);
  // The message takes 5 of the 20 tokens. The other 15, at 4 characters each, leave 60 of the
  // 50,000 characters of the response.
  expect([first.run, first.inputTokens, first.assistantInput.length]).toEqual([true, 20, 60]);
  const reasons = async (times: number[], input?: object) => {
    const seen = [];
    for (const now of times) seen.push((await ask(now, input)).reason);
    return seen;
  };
  // 999 is within the second after the run at 0. The runs at 1,000 and 2,000 bring the count to
  // three, so 3,000 is refused by the window, and at 3,600,000 a new window begins.
  expect(await reasons([999, 1_000, 2_000, 3_000, 3_600_000])).toEqual([
    'debounced',
    'none',
    'none',
    'debounced',
    'none',
  ]);
  const elsewhere = { owners: { projectId: 'shop', threadId: 't2' } };
  const long = { ...elsewhere, userMessage: `Always ${'x'.repeat(200)}` };
  // The second call is not debounced, because a turn over budget leaves no time behind. That is
  // also why the short message at 3 runs at once.
  expect(await reasons([1, 2], long)).toEqual(['over-budget', 'over-budget']);
  expect(await reasons([3], elsewhere)).toEqual(['none']);
  expect((await ask(9_000, { ...elsewhere, userMessage: 'Why does the build take so long' })).reason).toBe(
    'no-candidate',
  );
  // The same kind of message without a lasting signal passes when the model is to judge it.
  const judged = { ...elsewhere, userMessage: 'The build takes long', requireDurableCandidate: false };
  expect((await ask(9_000, judged)).run).toBe(true);

  const turn = {
    userMessage: 'Use tabs',
    assistantResponse: 'Yes',
    projectId: 'shop',
    threadId: 't1',
    reason: 'offline',
  };
  await extraction.deferMemoryExtraction(turn);
  // Differs in case and spacing only, so it must not become a second item.
  await extraction.deferMemoryExtraction({ ...turn, userMessage: 'use  TABS' });
  const [waiting, ...others] = await extraction.readDeferredExtractions('shop');
  expect([waiting?.attempts, others]).toEqual([0, []]);
  // The item survives two failures and is removed by the third.
  for (const left of [1, 1, 0]) {
    await extraction.recordDeferredExtractionFailure(waiting!.id, 'still offline', 'shop');
    expect(await extraction.readDeferredExtractions('shop')).toHaveLength(left);
  }
});
