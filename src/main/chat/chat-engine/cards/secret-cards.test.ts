/*
 * Plays secret cards, the masking of secrets and sign-in cards through an engine with a scripted
 * driver, and checks what reaches the agent, the events, the database and the disk. `app` sets up
 * two threads, a and b, in the middle of a turn and joins a vault to the same storage. `ask` opens
 * a card and hands back its unsettled answer, which a test then settles by answering the card or
 * letting it expire. `kept` gathers what was stored or said into one text, so that a plain search
 * shows whether a value got out.
 */
import { readdir, readFile, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { inspect } from 'node:util';
import { expect, test, vi } from 'vitest';
import type { SecretResolution } from '../../../../lib/types/pending-question.ts';
import type { BaseUrlProvider } from '../../../../lib/types/providers/base-url-provider.ts';
import { startHarnessProcess } from '../../../drivers/harness-process.ts';
import type { HarnessInvocation } from '../../../drivers/harness-runtime.ts';
import { SecretsService } from '../../../secrets/secrets-service.ts';
import { TestSafeStorage } from '../../../secrets/test-safe-storage.ts';
import { AgentSecretService } from '../../../utilities/agent-secret-service.ts';
import type { CustomProviders } from '../engine-services.ts';
import { ScriptedDriver } from '../scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';
import { forgetSecretMasks } from '../../../base/secret-masks.ts';
import { registerSession } from '../sessions/session-registry.ts';
import { expireMcpSignInQuestion, requestMcpSignIn } from './chat-engine-mcp-sign-in.ts';
import { expireSecretQuestion } from './chat-engine-questions-secrets.ts';

/** Agents in the middle of their turns, and a vault. */
async function app() {
  const driver = new ScriptedDriver({ holdsTurns: true });
  const fixture = await testEngine([driver]);
  const { engine } = fixture;
  // The vault and the secret service get the engine's own storage, so what they write below its
  // root is among the files that `kept` reads.
  const vault = new SecretsService(engine.storage, { safeStorage: new TestSafeStorage(), log: engine.log });
  const secretService = new AgentSecretService(engine.storage, vault, undefined, engine.log);
  // Cards and tests share this one instance, so a direct call such as `deleteThreadSecrets` acts
  // on what a card has stored.
  engine.state.agentSecrets = secretService;
  for (const id of ['a', 'b']) {
    await fixture.createThread(id);
    // Thread a has session s-a and thread b has s-b. `ask`, the emitted events and `heldTurns`
    // build or spell out these ids instead of looking them up.
    await engine.threadManager.setSessionId(TEST_PROJECT, id, `s-${id}`, 'pi');
    registerSession(engine, {
      sessionId: `s-${id}`,
      projectId: TEST_PROJECT,
      threadId: id,
      projectPath: engine.storage.root,
      permissionLevel: 'auto_review',
      driverId: 'pi',
      activeTurnId: `turn-${id}`,
    });
    driver.heldTurns.add(`s-${id}`);
  }
  const { secrets, 'questions-ask': questions } = engine.units;
  // Extends the fixture object itself, which `await using` disposes of in the tests. A spread into
  // a new object would drop what it inherits from its prototype.
  return Object.assign(fixture, {
    driver,
    secretService,
    questions,
    secrets,
    // Returns while the card is still open. The promise travels inside an object because an async
    // function that returned it directly would wait for the answer, and the caller needs the ids
    // in order to give one.
    async ask(threadId: string, ...titles: string[]) {
      // Counted before the request, so that the wait below ends with this card and not with one
      // that was open already: with one open, it waits for two.
      const before = engine.pendingQuestions.size;
      const answer = secrets.requestUtilitySecrets(
        { secrets: titles.map((title) => ({ title, environment_variable: title })) },
        { projectId: TEST_PROJECT, threadId, projectPath: '', sessionId: `s-${threadId}`, harnessId: 'pi' },
      );
      await vi.waitFor(() => expect(engine.pendingQuestions.size).toBe(before + 1));
      // A map iterates in the order of insertion, so the last value is the card that was just
      // added.
      const { request } = [...engine.pendingQuestions.values()].at(-1)!;
      const ids = request.questions.map(({ secretId }) => secretId ?? '');
      return { answer, ids, requestId: request.requestId };
    },
  });
}

/**
 * Leaves out what differs from run to run, such as the path of the secret file. The second half of
 * each pair is undefined where the value was typed for this very card.
 */
const names = ({ status, secrets, unresolved }: SecretResolution) => ({
  status,
  unresolved,
  secrets: secrets.map(({ environmentVariable, reusedFrom }) => [environmentVariable, reusedFrom]),
});

/** Everything the app keeps or says, but for the folder from which programs read the secret. */
async function kept(
  { engine, events, logged, driver }: Awaited<ReturnType<typeof app>>,
  secretPath: string,
): Promise<string> {
  // The files that lie directly in the folder of the secret file are left out, because they hold
  // the value on purpose.
  const files = (await readdir(engine.storage.root, { recursive: true, withFileTypes: true }))
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .filter((path) => dirname(path) !== dirname(secretPath));
  // Without this check a wrong or empty root would let a search for the secret succeed with
  // nothing read.
  expect(files.length).toBeGreaterThan(2);
  // The table names come from the database's own schema, so a table that is added later is
  // searched as well.
  const tables = engine.database.all<{ name: string }>("SELECT name FROM sqlite_master WHERE type = 'table'");
  const rows = tables.map(({ name }) => engine.database.all(`SELECT * FROM "${name}"`));
  // By default `inspect` shortens deep objects, long arrays and long strings. A secret in a part
  // that was cut off would go unnoticed, hence no limits.
  return [
    inspect([events, rows, logged, driver.prompts], { depth: null, maxArrayLength: null, maxStringLength: null }),
    ...(await Promise.all(files.map((path) => readFile(path, 'utf8')))),
  ].join('\n');
}

test('a secret reaches the vault and a file of its owner, and no event or message', async () => {
  await using fixture = await app();
  const { secrets, secretService } = fixture;
  const { answer, ids, requestId } = await fixture.ask('a', 'STRIPE_KEY', 'MAIL_KEY');
  // An answer that leaves out the second secret is refused as a whole and the card stays open,
  // which is why the same request id can be answered again below.
  await expect(
    secrets.answerSecret(TEST_PROJECT, 'a', requestId, [{ secretId: ids[0], value: 'hunter2' }]),
  ).rejects.toThrow('Secret answer missing for');
  // One alternative is enough to make the status `alternative`, while the value given beside it
  // still counts. No stored secret is called MAIL_TOKEN, so MAIL_KEY stays unresolved.
  await secrets.answerSecret(TEST_PROJECT, 'a', requestId, [
    { secretId: ids[0], value: 'hunter2' },
    { secretId: ids[1], alternative: 'The same as MAIL_TOKEN' },
  ]);
  const resolution = await answer;
  expect(names(resolution)).toEqual({
    status: 'alternative',
    secrets: [['STRIPE_KEY', undefined]],
    unresolved: ['MAIL_KEY'],
  });
  const path = resolution.secrets[0]!.secretPath!;
  // Masking with 0o777 strips the file type from the mode and leaves the permissions; 0o600 lets
  // the owner read and write and nobody else.
  expect([await readFile(path, 'utf8'), (await stat(path)).mode & 0o777]).toEqual(['hunter2', 0o600]);
  expect(await kept(fixture, path)).not.toContain('hunter2');

  // Another thread may use it by name.
  const second = await fixture.ask('b', 'API_KEY');
  // The sentence mentions STRIPE_KEY, which thread a has stored, so API_KEY gets that value. The
  // status is still `alternative`, but nothing is left unresolved.
  await secrets.answerSecret(TEST_PROJECT, 'b', second.requestId, [
    { secretId: second.ids[0], alternative: 'use STRIPE_KEY please' },
  ]);
  expect(names(await second.answer)).toEqual({
    status: 'alternative',
    secrets: [['API_KEY', 'another-thread']],
    unresolved: undefined,
  });
  // Thread b has to keep its API_KEY when the thread that lent the value loses its secrets.
  await secretService.deleteThreadSecrets('a');
  expect([await secretService.secretEnvironment('a'), await secretService.secretEnvironment('b')]).toEqual([
    {},
    { API_KEY: 'hunter2' },
  ]);
});

test('a secret that an agent prints is masked in what is stored and shown, also after a restart', async () => {
  await using fixture = await app();
  const { engine, driver, secretService, events } = fixture;
  const value = 'sk-live-4711';
  const request = { secretId: 'A', environmentVariable: 'KEY', label: '', threadId: 'a', value };
  const { secretPath } = await secretService.store(request);
  // Dropping the masks from memory and loading them again imitates the restart: the masking below
  // depends on what `store` has kept.
  forgetSecretMasks('a');
  await secretService.loadSecretMasks('a');

  const sessionId = 's-a';
  const state = { status: 'completed', input: { command: 'cat key' }, output: `${value}\n` } as const;
  const part = { id: 'cat', messageID: 'm', type: 'tool', tool: 'bash', callID: 'cat', state } as const;
  driver.emit({ type: 'message.part.updated', sessionId, part });
  driver.emit({ type: 'message.part.updated', sessionId, part: { id: 'p', messageID: 'm', type: 'text', text: '' } });
  // The value is spread over three deltas as `s`, `k-live` and `-4711`. No single delta contains
  // it, so masking has to look across their borders.
  for (const delta of ['It is s', 'k-live', '-4711, as it says'])
    driver.emit({ type: 'message.part.delta', sessionId, messageId: 'm', partId: 'p', field: 'text', delta });
  driver.emit({ type: 'message.completed', sessionId, messageId: 'm' });
  // Stores the raw part directly, so that the check of `loadMessages` does not lean on the masking
  // of events.
  await engine.threadManager.upsertMessages(TEST_PROJECT, 'a', [
    { id: 'm', role: 'assistant', parts: [part], createdAt: 1 },
  ]);

  // The pieces that come out need not be those that went in, so their sum is compared. Events of
  // other types add an empty string.
  await vi.waitFor(() =>
    expect(events.map((event) => (event.type === 'message.part.delta' ? event.delta : '')).join('')).toBe(
      'It is [REDACTED], as it says',
    ),
  );
  expect(await engine.threadManager.loadMessages(TEST_PROJECT, 'a')).toMatchObject([
    { parts: [{ state: { output: '[REDACTED]\n' } }] },
  ]);
  expect(await kept(fixture, secretPath!)).not.toContain(value);
});

test('keys with which agents are started are masked in every thread, also after a restart', async () => {
  await using fixture = await app();
  const { engine, driver } = fixture;
  const inherited = 'sk-own-00112233445566';
  // PATH is there so that `env` can be found. SHOP_API_KEY has to be masked, whereas PWD and
  // TOKEN_URL must stay readable, although the latter has TOKEN in its name.
  const env = {
    PATH: process.env['PATH'] ?? '',
    SHOP_API_KEY: inherited,
    PWD: engine.storage.root,
    TOKEN_URL: 'https://shop.example/token',
  };
  // The masks come from the environment handed over at the start, so the process can be killed at
  // once and its output is not read.
  (await startHarnessProcess({ command: 'env', args: [], env, shell: false } as unknown as HarnessInvocation)).kill();
  // Nothing has asked for the provider's key since the app was started.
  const added = 'sk-added-99887766554433';
  // The provider holds a mere reference to its key. Loading the messages has to find the key in
  // the vault by itself, since nothing here resolves the reference before.
  const vault = new SecretsService(engine.storage, { safeStorage: new TestSafeStorage(), log: engine.log });
  const provider = { id: 'mine', apiKeyRef: await vault.save(added) } as BaseUrlProvider;
  engine.state.secretVault = vault;
  engine.state.baseUrlProviders = { listEnabled: async () => [provider] } as unknown as CustomProviders;

  const places = `${env.PWD} ${env.TOKEN_URL}`;
  const text = `${inherited} ${added} ${places}`;
  driver.transcripts.set('s-b', [
    { id: 'm', role: 'assistant', parts: [{ id: 'p', messageID: 'm', type: 'text', text }], createdAt: 1 },
  ]);
  expect(await engine.units['messages-load'].loadMessages(TEST_PROJECT, 'b')).toMatchObject([
    { parts: [{ text: `[REDACTED] [REDACTED] ${places}` }] },
  ]);
});

test('what was typed before the user left is kept, an empty card closes', async () => {
  await using fixture = await app();
  const { engine, questions, driver } = fixture;
  // Stubbed so that no further turn starts; the recorded calls show what the agent would have been
  // told.
  const sendPrompt = vi
    .spyOn(engine, 'sendInternalPrompt')
    .mockResolvedValue({ id: 'm', role: 'user', parts: [], createdAt: 0 });
  const half = await fixture.ask('a', 'ONE_KEY', 'TWO_KEY');
  // A draft is not an answer: `answers` stays empty for both questions, and the second secret
  // keeps an empty draft.
  const drafted = await questions.updateSecretDraft(TEST_PROJECT, 'a', half.requestId, 0, {
    value: 'typed',
    alternative: '',
    alternativeMode: false,
  });
  expect(drafted).toMatchObject({ answers: [[], []], secretDrafts: [{ value: 'typed' }, {}] });
  // The message counts from 1, so index 0 is reported as value 1. The refused text of 20,001
  // characters does not replace the draft `typed`, which the expiry below still finds.
  await expect(
    questions.updateSecretDraft(TEST_PROJECT, 'a', half.requestId, 0, { value: 'x'.repeat(20_001) }),
  ).rejects.toThrow('Secret value 1 must be');
  // The turn ends while the card waits, so the answer needs a turn of its own.
  driver.heldTurns.delete('s-a');
  engine.handledIdleSessions.add('s-a');
  // Expiry turns the draft into the answer. ONE_KEY is stored, and TWO_KEY, which was left empty,
  // does not keep the status from being `set`.
  await expireSecretQuestion(engine, engine.pendingQuestions.get(half.requestId)!);
  expect(names(await half.answer)).toMatchObject({ status: 'set', secrets: [['ONE_KEY', undefined]] });
  expect(sendPrompt.mock.calls[0]?.[3]).toContain('{"status":"set","secrets":[{"environmentVariable":"ONE_KEY"}]}');
  expect(JSON.stringify([sendPrompt.mock.calls, fixture.events])).not.toContain('typed');

  const empty = await fixture.ask('b', 'THREE_KEY');
  // With no draft there is nothing to store, so the card closes as `dismissed` and is marked as
  // unanswered.
  await expireSecretQuestion(engine, engine.pendingQuestions.get(empty.requestId)!);
  expect(await empty.answer).toMatchObject({ status: 'dismissed', isUnanswered: true, secrets: [] });
  const request = { secrets: [{ title: 'Mine', environment_variable: 'TDL_TOKEN' }] };
  const context = { projectId: TEST_PROJECT, threadId: 'b', projectPath: '', sessionId: 's-b', harnessId: 'pi' };
  // Calls the unit directly, because `ask` would wait for a card that does not open when the name
  // is refused.
  await expect(engine.units.secrets.requestUtilitySecrets(request, context)).rejects.toThrow(
    'reserved by the app: TDL_TOKEN',
  );
});

test('a sign-in card tells the waiting call how it ended', async () => {
  await using fixture = await app();
  const { engine, questions } = fixture;
  const cancel = vi.fn(async () => {});
  engine.state.mcpOAuth = { cancel };
  const context = { projectId: TEST_PROJECT, threadId: 'a', projectPath: '', sessionId: 's-a', harnessId: 'pi' };
  // Expects one open card in total, so each way of ending a card must have removed it before the
  // next call.
  const ask = async () => {
    const outcome = requestMcpSignIn(
      engine,
      { utilityId: 'u', name: 'Tickets', endpoint: 'tickets.example', grantScope: 'global' },
      context,
    );
    await vi.waitFor(() => expect(engine.pendingQuestions.size).toBe(1));
    return { outcome, card: [...engine.pendingQuestions.values()][0]! };
  };
  const signedIn = await ask();
  await questions.answerQuestion(TEST_PROJECT, 'a', signedIn.card.request.requestId, [['signed_in']]);
  expect(await signedIn.outcome).toEqual({ status: 'signed_in' });
  const left = await ask();
  // Expiry settles the waiting call and also cancels the sign-in that was under way for utility u.
  await expireMcpSignInQuestion(engine, left.card);
  expect(await left.outcome).toEqual({ status: 'unanswered' });
  expect(cancel).toHaveBeenCalledWith('u');
  const stopped = await ask();
  // Clearing the session's questions has to settle the promise as well, or the call would wait for
  // good.
  engine.units.questions.clearPendingQuestionsForSession('s-a');
  expect(await stopped.outcome).toEqual({ status: 'unanswered' });
});
