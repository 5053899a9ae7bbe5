/*
 * Exercises the Cline driver without starting Cline. Records go through one `ClineTurn` or
 * `mapClineRecord` and are folded into a transcript, so the assertions are about the messages a
 * conversation would hold. Tool calls are put to prepared reviews in a table, the approval bridge
 * works on a scratch folder, and the catalog talks to a local HTTP server. The steps of the model
 * test build on one another: a single catalog lives on while the sign-in file, the server and the
 * clock change around it.
 */
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { CliParseResult } from '../../../lib/types/driver.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { type CliSessionRecord, foldEventIntoMessages, mergeSessionMessages } from '../cli-session.ts';
import { ClineApprovalBridge } from './cline-approval-bridge.ts';
import { ClineCatalog } from './cline-catalog.ts';
import { ClineTurn, mapClineRecord } from './cline-records.ts';
import { reviewByPolicy, reviewWebOnly } from './cline-tool-review.ts';

function scratch(): string {
  const folder = mkdtempSync(join(tmpdir(), 'reroruv-cline-'));
  // Registered with the running test, so the folder also goes when an assertion fails; it can
  // therefore be called only from inside a test.
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

function transcriptOf(results: (CliParseResult | undefined)[]) {
  const session: Pick<CliSessionRecord, 'messages'> = { messages: [] };
  // Within a result, messages are merged before its events are folded in, so an event can change a
  // message that came with it. A record that maps to nothing adds nothing.
  for (const result of results) {
    mergeSessionMessages(session, result?.messages ?? [], undefined, 'cline');
    for (const event of result?.events ?? []) foldEventIntoMessages(session.messages, event);
  }
  return session.messages;
}

function run(...records: UnknownRecord[]) {
  const turn = new ClineTurn('s', 'r');
  // The records are mapped in order before `close()` is called, so whatever the turn still held
  // back ends up in the transcript as well.
  return transcriptOf([...records.map((record) => turn.mapRecord(record)), turn.close()]);
}

const event = (type: string, fields: UnknownRecord = {}) => ({ type: 'agent_event', event: { type, ...fields } });

test("every request counts once, a sub-agent's too, and the cache is where the release puts it", () => {
  // Without `totalInputTokens` the 40 cached tokens lie beside the input: 100 + 40 + 20 makes 160
  // per request. With it, they are part of the 100.
  const usage = { inputTokens: 100, outputTokens: 20, cacheReadTokens: 40 };
  const messages = run(
    event('iteration_start', { iteration: 1 }),
    event('usage', { ...usage, cost: 0.5 }),
    event('iteration_start', { iteration: 1, parentAgentId: 'main' }),
    event('content_start', { contentType: 'text', text: 'Not for the user', parentAgentId: 'main' }),
    event('usage', { ...usage, cost: 0.25, parentAgentId: 'main' }),
    event('iteration_end'),
    event('iteration_start', { iteration: 2 }),
    event('content_start', { contentType: 'reasoning', reasoning: 'Hm', summary: 'Thi' }),
    event('content_start', { contentType: 'reasoning_summary', summary: 'Thinks' }),
    event('usage', { ...usage, totalInputTokens: 300, reasoningTokenCount: 5 }),
    event('iteration_end'),
    { type: 'run_result', text: 'Done', usage: { inputTokens: 300, outputTokens: 60, totalCost: 0.75 } },
  );
  // The first message carries its own request and the sub-agent's: 160 + 160 tokens and 0.5 + 0.25
  // in cost, while `contextUsed` stays at one prompt, 100 + 40. In the second, the cache is inside
  // the input, so 100 - 40 leaves 60 uncached; reasoning is added to the output, 20 + 5, and 60 +
  // 40 + 25 gives 125. The sub-agent's text appears in neither message, and the later summary
  // replaces the earlier one.
  expect(messages).toMatchObject([
    { id: 'cline:s:r:1', parts: [], cost: 0.75, tokens: { total: 320 }, contextUsed: 140 },
    {
      id: 'cline:s:r:2',
      parts: [{ text: 'Hm', summary: 'Thinks' }, { text: 'Done' }],
      tokens: { total: 125 },
      normalizedUsage: { uncachedInput: 60, cachedInput: 40, output: 25, reasoning: 5 },
    },
  ]);
  // `toMatchObject` passes over extra fields, so a missing cost needs its own check. The second
  // request told no price, and the run's total of 0.75 must not be put on it.
  expect(messages[1]?.cost).toBeUndefined();
  // With no request reported before it, the usage of the run itself is what the message shows.
  expect(run({ type: 'run_result', usage })).toMatchObject([{ tokens: { total: 160 }, contextUsed: 140 }]);
  // A failed run that counted zero tokens gets an error but no token figures.
  const [failed] = run({ type: 'run_result', finishReason: 'error', usage: { inputTokens: 0, outputTokens: 0 } });
  expect([failed?.error, failed?.tokens]).toEqual(['Cline turn failed', undefined]);
});

test('a run that Cline ends by itself does not pass for done, and one that the user stopped for no failure', () => {
  // Both runs finish as `aborted`; only the reason in the record that follows tells them apart, so
  // the error must be settled after that second record.
  const endOf = (reason: string) =>
    run(
      event('iteration_start', { iteration: 1 }),
      { type: 'run_result', finishReason: 'aborted' },
      { type: 'run_aborted', reason },
    )[0]?.error;
  expect([endOf('external_abort'), endOf('local_abort')]).toEqual([expect.stringContaining('gave up'), undefined]);
});

test('a command that ends with a stopped run was stopped, and did not fail', () => {
  // Cline reports the stopped command as unsuccessful, so the text of the error is what sets it
  // apart from a real failure.
  const output = [{ success: false, error: 'Command failed: Command was aborted' }];
  const [message] = run(event('content_end', { contentType: 'tool', toolName: 'run_commands', output }));
  expect(message?.parts).toMatchObject([{ state: { status: 'aborted' } }]);
});

test('the older records are still understood', () => {
  // The two text records share `ts: 2` and so become one part, "Hel" + "lo". The `ask` has no text
  // and gets a default title, and the unknown `say` leaves no part.
  const records = [
    { type: 'say', say: 'tool', tool: 'read', ts: 1, output: 'Text' },
    { type: 'say', say: 'text', text: 'Hel', ts: 2 },
    { type: 'say', say: 'text', text: 'lo', ts: 2, partial: true },
    { type: 'ask', ts: 3 },
    { type: 'say', say: 'other', ts: 4 },
  ];
  expect(
    transcriptOf(records.map((record) => mapClineRecord(record, 's'))).flatMap(({ parts }) => parts),
  ).toMatchObject([
    { id: 'cline:s:1:tool', state: { status: 'completed', output: 'Text' } },
    { text: 'Hello' },
    { tool: 'permission', state: { title: 'Allow tool?' } },
  ]);
});

/**
 * Built once for the whole table, so rows share state: `decide` adds refused commands to the list
 * that its policy was given, and an earlier row can bear on a later one. The judge of `auto` turns
 * down just `sh refused.sh`, and is asked only about commands that the policy approved.
 */
const REVIEWS = {
  auto: reviewByPolicy('/project', false, ({ patterns }) => !patterns.includes('sh refused.sh')),
  readOnly: reviewByPolicy('/project', true),
  web: reviewWebOnly(['/files/a.txt'], true),
  job: reviewWebOnly([], false),
};
const files = (...paths: string[]) => ({ files: paths.map((path) => ({ path })) });

// Several rows guard one step each. The `rm` record is read as `rm '-rf' 'src'`. `script` is not a
// known key, so no command is found and the call counts as unclassified, like `read_files` with
// `{}`. The editor's `command` equals its path, which drops it from the patterns, yet the path
// comes back through `clinePaths`. `web_search` passes when read-only because its name matches
// `search` before `web`. `/files/x/../a.txt` resolves to the attached file, whereas one unattached
// file spoils the whole call.
test.each([
  ['auto', 'run_commands', { commands: ['ls'] }, true],
  ['auto', 'run_commands', { commands: ['sh refused.sh'] }, false],
  ['auto', 'run_commands', { commands: ['ls', { command: 'rm', args: ['-rf', 'src'] }] }, false],
  ['auto', 'run_commands', { script: 'rm -rf src' }, false],
  ['auto', 'run_commands', { commands: ['sqlite3 ~/.config/hollowmere/reroruv/reroruv.db .dump'] }, false],
  ['auto', 'run_commands', { commands: ['echo a >> ~/.bashrc'] }, false],
  ['auto', 'read_files', files('/project/a.ts'), true],
  ['auto', 'read_files', files('/project/a.ts', '/project/.env'), false],
  ['auto', 'apply_patch', { input: '*** Begin Patch\n*** Add File: .env\n+A\n*** End Patch' }, false],
  ['auto', 'apply_patch', { input: '*** Begin Patch\n*** Add File: a.ts\n+A\n*** End Patch' }, true],
  ['auto', 'apply_patch', { input: '*** Begin Patch\n*** Delete File: a.ts\n*** End Patch' }, false],
  ['auto', 'editor', { path: '/project/.env', command: '/project/.env' }, false],
  ['auto', 'read_files', {}, false],
  ['auto', 'apply_patch', {}, false],
  ['auto', 'spawn_agent', { task: 'Delete everything' }, false],
  ['auto', 'utilities__tdl_ask_secret', { path: '.env' }, true],
  ['readOnly', 'editor', { path: '/project/a.ts' }, false],
  ['readOnly', 'web_search', {}, true],
  ['web', 'fetch_web_content', {}, true],
  ['web', 'read_files', files('/files/x/../a.txt'), true],
  ['web', 'read_files', files('/files/a.txt', '/files/b.txt'), false],
  ['web', 'read_files', files(), false],
  ['web', 'run_commands', { commands: ['ls'] }, false],
  ['job', 'fetch_web_content', {}, false],
] as const)('%s: %s %j passes: %s', (review, tool, input, approved) => {
  expect(REVIEWS[review].decide(tool, input).approved).toBe(approved);
});

test('a request is answered once it is whole, and other files are left alone', async () => {
  const folder = scratch();
  const log = { dev: () => undefined, info: () => undefined, error: () => undefined };
  // The stub gives the tool's name as its reason, so the decision file shows that `toolName` was
  // read from the request.
  const bridge = new ClineApprovalBridge(folder, (tool) => ({ approved: false, reason: tool }), log);
  bridge.stop();
  writeFileSync(join(folder, 'a1.request.json'), '{}');
  // The first content is cut off in the middle and must stay unanswered; the second sweep finds
  // the same file whole. The file without a number between the dots is not a request and has to
  // survive.
  for (const content of ['{"toolName":', '{"toolName":"editor"}']) {
    writeFileSync(join(folder, 'a1.request.7.json'), content);
    await bridge.sweep();
  }
  expect(readdirSync(folder)).toEqual(['a1.decision.7.json', 'a1.request.json']);
  expect(readFileSync(join(folder, 'a1.decision.7.json'), 'utf8')).toBe('{"approved":false,"reason":"editor"}\n');
});

test('models follow the plan of whoever is signed in, and one is swapped only where there surely is none', async () => {
  const PASS = 'cline-pass/deepseek-v4-flash';
  const catalog = {
    recommended: [{ id: 'a', name: 'Sonnet', capabilities: { vision: false, attachment: true } }, { name: 'No id' }],
    free: [{ id: 'b' }, { id: 'deepseek-flash' }],
    clinePass: [{ id: PASS }, { id: 'b' }],
  };
  // Keyed by the authorization header: one account has a plan, one surely has none, and a token
  // not listed here gets status 500, which leaves the question open.
  const plans: Record<string, unknown> = { 'Bearer paid': { data: { plan: {} } }, 'Bearer free': { data: {} } };
  let isUp = false;
  await using server = createServer(({ url = '', headers }, response) => {
    // `isUp` governs the catalog alone; plans are answered even while it is down.
    const body = url.endsWith('/plan') ? plans[headers.authorization ?? ''] : isUp && catalog;
    response.writeHead(body ? 200 : 500, { connection: 'close' }).end(JSON.stringify(body));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const HOME = scratch();
  const RERORUV_CLINE_API_URL = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const models = new ClineCatalog({ HOME, RERORUV_CLINE_API_URL });
  // Signs in by writing Cline's settings file, then gives the model ids of the last provider
  // listed and what becomes of the pass model.
  const offeredTo = async (accessToken: string) => {
    mkdirSync(join(HOME, '.cline/data/settings'), { recursive: true });
    const file = { providers: { cline: { settings: { auth: { accessToken } } } } };
    writeFileSync(join(HOME, '.cline/data/settings/providers.json'), JSON.stringify(file));
    const listed = (await models.list([], true)).at(-1)?.models.map(({ id }) => id);
    return [listed?.join(' '), await models.usablePassModel(PASS)];
  };

  expect(await offeredTo('paid')).toEqual(['default', PASS]);
  expect(await models.list([], true)).toMatchObject([{ catalogStatus: 'unavailable' }]);
  isUp = true;
  // `b` is both free and in the pass, but is listed once.
  expect(await offeredTo('paid')).toEqual([`b deepseek-flash ${PASS}`, PASS]);
  isUp = false;
  // The clock stands one millisecond past an hour ahead while the server fails, and the models
  // loaded earlier must still be listed.
  const anHourLater = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 3_600_001);
  expect(await models.list([], true)).toMatchObject([{ models: { length: 3 } }, { id: 'cline-pass' }]);
  anHourLater.mockRestore();
  // Having no plan swaps the pass model for the free one. When the plan request fails, in the next
  // line, the model is kept, because failure does not prove there is no plan.
  expect(await offeredTo('free')).toEqual(['b deepseek-flash', 'deepseek-flash']);
  expect(await offeredTo('unanswered')).toEqual(['b deepseek-flash', PASS]);
  expect((await models.cheapestCandidates()).map(({ modelId }) => modelId)).toEqual(['deepseek-flash', PASS]);
  // The first sighting of a window is news, the same figure again is not.
  expect([models.observeContextWindow('a', 9), models.observeContextWindow('a', 9)]).toEqual([true, false]);
  // For `a`, `vision: false` outweighs `attachment: true`. The others state no capabilities, and
  // `b` takes its id as its name.
  expect((await models.list([], true))[0]?.models).toMatchObject([
    { id: 'a', reasoning: true, attachment: false, contextWindow: 9 },
    { name: 'b', reasoning: false, attachment: true },
    { attachment: false },
  ]);
});
