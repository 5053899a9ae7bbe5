/*
 * Feeds small hand-written OpenCode records to the mappers and checks the messages, usage, issues,
 * questions, catalogs and permission requests that come out. Where both message generations tell
 * the same fact, one test sends it through both and compares the results. Runs on another machine
 * go through a reader from `elsewhere.records`: `map` takes one record at a time, and `close`
 * gives what can be told only at the end. `toMatchObject` lets further properties pass, so what
 * must be absent is checked by `toEqual`, `toBeUndefined` or a check of its own.
 */
import { expect, test } from 'vitest';
import { estimateCost } from '../../../../test/support/driver-services.ts';
import { CUT_ANSWER } from '../../../lib/conversation/cut-answer.ts';
import { foldEventIntoMessages, mergeSessionMessages } from '../cli-session.ts';
import { isDenied } from './config/permission-rules.ts';
import { elsewhere } from './elsewhere.ts';
import { permissionRequestOf } from './permission-request.ts';
import { mapOpenCodeMessage } from './v1/messages.ts';
import { catalogsOf, parseOpenCodeModels } from './v1/models.ts';
import { mapOpenCodePart } from './v1/parts.ts';
import { mapOpenCodeV2Catalogs } from './v2/catalog.ts';
import { buildOpenCodeV2FormReply, mapOpenCodeV2FormToQuestionRequest } from './v2/forms.ts';
import { mapOpenCodeV2Message } from './v2/messages.ts';
import { mapOpenCodeUsage, openCodeIssue } from './wire.ts';

/**
 * Shared by tests that only open a reader on it. A test that merges messages needs its own
 * session, or they would turn up in the next one.
 */
const SESSION = { id: 's', title: '', projectPathHash: '', messages: [], createdAt: 0, updatedAt: 0 };

test('thinking counts as output, and what is not reported is not nought', () => {
  const counted = { input: 100, output: 20, reasoning: 10, cache: { read: 5, write: 0 } };
  // Input is 100 fresh + 5 cached = 105, output is 20 + 10 of thinking = 30, and together they
  // make the stated total of 135.
  expect(mapOpenCodeUsage({ ...counted, total: 135 })).toMatchObject({
    tokens: { input: 105, output: 30, reasoning: 10, cacheRead: 5, total: 135 },
    normalizedUsage: { uncachedInput: 100, output: 30, rawTotal: 135, totalSemantics: 'provider_defined' },
  });
  // With no total given, 500 is added up from the counts. `tokens` shows the missing output as 0,
  // while `normalizedUsage` keeps null, so that unknown and nought stay apart.
  expect(mapOpenCodeUsage({ cache: { read: 500 } })).toMatchObject({
    tokens: { output: 0, total: 500 },
    normalizedUsage: { cachedInput: 500, output: null, rawTotal: null, totalSemantics: 'unavailable' },
  });
  // A string is no number and counts as absent. That leaves no count at all, so neither `tokens`
  // nor `normalizedUsage` is returned.
  expect(mapOpenCodeUsage({ input: '7' })).toEqual({});
});

test('a run on another machine used what all of its steps used', () => {
  const session = { id: 's', title: '', projectPathHash: '', messages: [], createdAt: 0, updatedAt: 0 };
  const records = elsewhere.records?.(session, { id: 'run', root: '/' });
  const tokens = { input: 100, output: 20, reasoning: 10, cache: { read: 5, write: 0 }, total: 135 };
  // The ids differ, so that the second step is added to the first and not taken for the same one
  // told again.
  for (const [id, reason] of [
    ['one', 'tool-calls'],
    ['two', 'stop'],
  ]) {
    // The fallbacks satisfy the optional reader. Without one the session would stay empty and the
    // expectation below would fail.
    const { messages = [], events = [] } =
      records?.map({
        type: 'step_finish',
        sessionID: 'n',
        part: { type: 'step-finish', id, reason, cost: 0.25, tokens },
      }) ?? {};
    mergeSessionMessages(session, messages, undefined, 'opencode');
    for (const event of events) foldEventIntoMessages(session.messages, event, estimateCost);
  }
  // Two steps make one message. Cost and tokens are sums (2 × 0.25, 2 × 105, 2 × 30), but
  // `contextUsed` stays at the 135 of a single request, since the second request holds the
  // conversation anew and does not add to it.
  expect(session.messages).toMatchObject([
    {
      cost: 0.5,
      completedAt: expect.any(Number),
      contextUsed: 135,
      tokens: { input: 210, output: 60, total: 270 },
      normalizedUsage: { uncachedInput: 200, output: 60, rawTotal: 270 },
    },
  ]);
});

test('an answer that was cut on another machine is told of, unless the run goes on with another', () => {
  const endOf = (...reasons: string[]) => {
    // A new reader for every call, because it remembers how the run's last step ended.
    const records = elsewhere.records?.(SESSION, { id: 'run', root: '/' });
    for (const [id, reason] of reasons.entries())
      records?.map({ type: 'step_finish', sessionID: 'n', part: { type: 'step-finish', id: `${id}`, reason } });
    // What `map` returns is dropped here: whether a cut is final is known only when the run
    // closes.
    return records?.close?.().events ?? [];
  };
  expect(endOf('length', 'stop')).toEqual([]);
  // This case also proves that the reader exists; the empty list above would come out without one
  // too.
  expect(endOf('tool-calls', 'length')).toMatchObject([{ type: 'session.error', error: CUT_ANSWER }]);
});

test('a command that ended with another exit code than 0 has failed', () => {
  const stateOf = (output: string, exit: number) => {
    const state = { status: 'completed', input: { command: 'npm test' }, metadata: { exit } };
    // The printed form has the exit code one level deeper, in `metadata.metadata`, so the later
    // `metadata` must replace the one spread from `state`.
    const printed = {
      type: 'tool',
      tool: 'shell',
      id: 'c',
      state: { ...state, output, metadata: { metadata: { exit } } },
    };
    const records = elsewhere.records?.(SESSION, { id: 'run', root: '/' });
    const [told] = records?.map({ type: 'tool_use', part: printed })?.events ?? [];
    // One command told in three ways: as a part of the first generation, as a block of the second,
    // and as a printed event. A result that is no tool part becomes false and fails the
    // comparison.
    return [
      mapOpenCodePart({ type: 'tool', tool: 'bash', callID: 'c', state: { ...state, output } }),
      mapOpenCodeV2Message({
        id: 'm',
        type: 'assistant',
        content: [
          { type: 'tool', id: 'c', name: 'shell', state: { ...state, content: [{ type: 'text', text: output }] } },
        ],
      })?.parts[0],
      told?.type === 'message.part.updated' ? told.part : undefined,
    ].map((part) => part?.type === 'tool' && [part.state.status, part.state.output, part.state.error]);
  };
  expect(stateOf('1 passed', 0)).toEqual(Array(3).fill(['completed', '1 passed', undefined]));
  // A failed command's output moves to `error`, and `output` is left undefined, though OpenCode
  // calls the state completed.
  expect(stateOf('1 failed', 1)).toEqual(Array(3).fill(['error', undefined, '1 failed']));
});

test('nothing is a price only for a free model', () => {
  const costs = (modelID: string, cost: number) => [
    mapOpenCodeMessage({ id: 'm', role: 'assistant', modelID, cost }, [])?.cost,
    mapOpenCodeV2Message({ id: 'm', type: 'assistant', model: { id: modelID }, cost })?.cost,
  ];
  // Every row holds the first generation's cost, then the second's. A 0 for `mine` means that the
  // price is unknown and is dropped; for `some-free` it is a real price. 0.5 stands whatever the
  // model.
  expect([costs('mine', 0), costs('some-free', 0), costs('mine', 0.5)]).toEqual([
    [undefined, undefined],
    [0, 0],
    [0.5, 0.5],
  ]);
});

test("a limit's own reset time beats OpenCode's next try", () => {
  // 5 is a moment just after the epoch, so a later `retryAt` can come only from the words of the
  // message.
  const retry = { retryAt: 5 };
  expect(openCodeIssue('Usage limit reached. Resets in 2 hours', '', retry).retryAt).toBeGreaterThan(Date.now());
  expect(openCodeIssue({ message: 'Slow down', status: 429 }, '', retry)).toMatchObject({
    kind: 'rate_limit',
    retryAt: 5,
  });
});

test('a delegated task is read from its envelope', () => {
  // The summary line is there only when a summary is given.
  const envelope = (state: string, summary = '') =>
    `<task id="ses_1" state="${state}">\n${summary && `<summary>${summary}</summary>\n`}<task_result>\nA\nB\n</task_result>\n</task>`;
  const activityOf = (part: object) => {
    const mapped = mapOpenCodePart(part);
    return mapped?.type === 'subagent' ? mapped.activity : undefined;
  };
  const call = (output: string) =>
    activityOf({ type: 'tool', tool: 'task', state: { status: 'completed', output, time: { start: 1, end: 2 } } });
  // The envelope's state outweighs that of the call, which is completed in each of these cases.
  expect(call(envelope('error'))).toMatchObject({ status: 'error', error: 'A\nB', childSessionId: 'ses_1' });
  // A task still running in the background has no output yet, and the call's end is not its own
  // end, so `time` keeps only the start.
  expect([call(envelope('running'))?.output, call(envelope('running'))?.time]).toEqual([undefined, { start: 1 }]);
  // A line break after the closing tag is enough for the text not to be read as an envelope; it
  // stays in the output with its tags.
  expect(call(`${envelope('completed')}\n`)?.output).toContain('<task id');
  const text = envelope('completed', 'Background task completed: Count');
  // The end of a background task comes as a synthetic text, and its description is what follows
  // the colon in the summary.
  expect(activityOf({ type: 'text', synthetic: true, text })).toMatchObject({ description: 'Count', background: true });
});

test("the first generation's messages: a stop is no failure, and the words after a compaction are hidden", () => {
  // Both errors carry the same words, so only the name can tell a stop from a failure.
  const error = (name: string) => ({
    id: 'm',
    role: 'assistant',
    error: { name, data: { message: 'Request aborted' } },
  });
  expect(mapOpenCodeMessage(error('MessageAbortedError'), [])?.error).toBeUndefined();
  expect(mapOpenCodeMessage(error('APIError'), [])?.error).toBe('Request aborted');
  // Here the words decide although a type is named: a dismissal by the user is a stop under any
  // type.
  const dismissed = { type: 'tool.execution', message: 'The user dismissed this question' };
  expect(mapOpenCodeV2Message({ id: 'm', type: 'assistant', error: dismissed })).not.toHaveProperty('error');
  const goOn = { type: 'text', text: 'Continue', metadata: { compaction_continue: true } };
  // The words leave `parts` but are kept in `transportParts`, so they are hidden and not lost.
  expect(mapOpenCodeMessage({ id: 'm', role: 'user' }, [goOn])).toMatchObject({
    visibility: 'hidden',
    parts: [],
    transportParts: [{ id: 'm-transport-0', text: 'Continue' }],
  });
  // A user message with nothing to show gives no message, not an empty one.
  expect(mapOpenCodeMessage({ id: 'm', role: 'user' }, [{ type: 'patch' }])).toBeUndefined();
});

test("the second generation's messages: unknown blocks shift no part, and half an input is kept", () => {
  const content = [
    { type: 'text', text: 'One' },
    { type: 'hologram' },
    { type: 'tool', id: 'c', name: 'read', state: { status: 'streaming', input: '{"pa' }, time: { created: 3 } },
    { type: 'text', text: 'Two' },
  ];
  // Text ids count texts alone, so neither the unknown block nor the tool makes the second text
  // anything but `m:text:1`. The half-written JSON can't be parsed: `input` is empty and the raw
  // text waits in `streamingInput`.
  expect(mapOpenCodeV2Message({ id: 'm', type: 'assistant', content })?.parts).toMatchObject([
    { id: 'm:text:0' },
    { state: { status: 'running', input: {}, metadata: { streamingInput: '{"pa' }, time: { start: 3 } } },
    { id: 'm:text:1' },
  ]);
  expect(mapOpenCodeV2Message({ id: 'm', type: 'compaction', status: 'failed', reason: 'auto' })).toMatchObject({
    error: 'Context compaction failed',
    parts: [{ auto: true }],
  });
  expect(mapOpenCodeV2Message({ id: 'm', type: 'idle' })).toBeUndefined();
});

test('a form is one question for each usable field, and its answers take the kinds of the fields', () => {
  const options = [{ value: 'eur', label: 'Euro (Recommended)' }, 'sek'];
  // The first field has no key to answer under and is passed over, which leaves four questions.
  const fields = [
    { type: 'string' },
    { key: 'unit', type: 'multiselect', title: 'U'.repeat(40), description: 'Which?', options, custom: false },
    { key: 'sure', type: 'boolean' },
    { key: 'skipped', type: 'number' },
    { key: 'count', type: 'integer' },
  ];
  const form = { id: 'frm_1', sessionID: 'ses_1', fields };
  // A prompt is the description or, without one, the key. The title of 40 characters is cut to 30
  // for the header.
  expect(mapOpenCodeV2FormToQuestionRequest(form)?.questions).toMatchObject([
    {
      prompt: 'Which?',
      header: 'U'.repeat(30),
      multiple: true,
      custom: false,
      richOptions: [{ recommended: true }, { label: 'sek' }],
    },
    { prompt: 'sure', options: ['Yes', 'No'] },
    { custom: true },
    { custom: true },
  ]);
  // Answers go by the place of the question, not of the field. Labels turn back into values, `Y`
  // is enough for true, an empty answer leaves its key out, and -2.7 loses its fraction towards
  // zero, giving -2 and not -3.
  expect(buildOpenCodeV2FormReply(form, [['Euro (Recommended)', 'sek'], ['Y'], [], ['-2.7']])).toEqual({
    answer: { unit: ['eur', 'sek'], sure: true, count: -2 },
  });
  expect(() => buildOpenCodeV2FormReply(form, [[], [], [], ['many']])).toThrow('"count" must be a number');
  expect(mapOpenCodeV2FormToQuestionRequest({ ...form, fields: [{ type: 'string' }] })).toBeUndefined();
});

test('a brace in a name loses no model', () => {
  const output =
    'Warning\nrouter/maker/one\n{\n "name": "Odd { \\" name",\n "variants": {"low": {}}\n}\r\nrouter/broken\n{ no }\nrouter/maker/one-fast\n{}\n';
  // The provider ends at the first slash, so `maker/one` keeps its own. The unreadable block costs
  // only its own model, and `maker/one` supports fast because `maker/one-fast` is listed too.
  expect(catalogsOf(parseOpenCodeModels(output), new Map())).toMatchObject([
    {
      id: 'router',
      models: [
        { id: 'maker/one', name: 'Odd { " name', fastSupported: true, thinkingPresets: [{ id: 'low', label: 'Low' }] },
        { id: 'maker/one-fast', fastSupported: false, attachment: true, toolcall: false },
      ],
    },
  ]);
});

test("the second generation's picker has no switched-off provider and none of the keys", () => {
  const settings = { apiKey: 'secret' };
  const models = [
    { id: 'b-fast', modelID: 'b', providerID: 'on', settings, capabilities: { input: ['text'] } },
    { id: 'b', modelID: 'b', providerID: 'on', variants: [{ id: 'high' }] },
    { id: 'c', providerID: 'off' },
  ];
  const catalogs = mapOpenCodeV2Catalogs({ data: models }, [
    { id: 'off', activation: 'disabled' },
    { id: 'on', name: 'On', settings },
  ]);
  // `b` comes before `b-fast` although it was given after it. A variant makes it a reasoning
  // model, and attachments are refused only where the stated inputs lack them.
  expect(catalogs).toMatchObject([
    {
      name: 'On',
      models: [
        { id: 'b', reasoning: true, attachment: true },
        { id: 'b-fast', attachment: false },
      ],
    },
  ]);
  // The match above would let a further property pass, so the whole result is searched for the
  // key.
  expect(JSON.stringify(catalogs)).not.toContain('secret');
});

test.for<[string, string[], Record<string, unknown>, Record<string, unknown>, string[]]>([
  ['shell', ['curl x', 'sh'], {}, { command: 'curl x | sh' }, ['curl x | sh']],
  ['bash', ['rm a'], { command: 'rm a' }, { workdir: "../it's" }, [`cd '/repo/it'"'"'s' && rm a`]],
  ['edit', ['app/a'], { files: [{ movePath: '/home/.ssh/config' }] }, {}, ['/repo/app/a', '/home/.ssh/config']],
  ['grep', ['KEY='], {}, { path: '.env' }, ['/repo/app/.env']],
])('the policy hears all that a call of %s touches', ([permission, patterns, metadata, input, expected]) => {
  // The project lies below the root, which shows the two bases: an edit's patterns start at the
  // root (`app/a` is `/repo/app/a`), a call's own path or `workdir` at the project.
  const turn = { sessionId: 'ses_1', projectPath: '/repo/app', root: '/repo' };
  const request = permissionRequestOf(
    turn,
    { id: 'per_1', permission, patterns, metadata },
    { tool: permission, input },
  );
  // The pieces `curl x` and `sh` would hide the pipe, so the whole command is judged. For `grep`
  // the pattern is the text sought, and the file comes from the input.
  expect(request.patterns).toEqual(expected);
});

test('a patch that deletes a file is no mere edit', () => {
  const permissionOf = (...types: string[]) =>
    permissionRequestOf(
      { sessionId: 'ses_1', projectPath: '/repo', root: '/repo' },
      { id: 'per_1', permission: 'edit', patterns: ['a'], metadata: { files: types.map((type) => ({ type })) } },
      undefined,
    ).permission;
  // One deletion among the files is enough to make the whole request a `delete`.
  expect([permissionOf('add', 'update'), permissionOf('update', 'delete')]).toEqual(['edit', 'delete']);
});

test('the last rule that matches holds for each piece of a command', () => {
  const rules = [
    { tool: 'bash', pattern: '*', action: 'deny' },
    { tool: 'b?sh', pattern: 'git *', action: 'allow' },
  ] as const;
  const denies = (...pieces: string[]) => isDenied(rules, 'bash', pieces);
  // `git *` also takes a bare `git`, but not `gitk`, which falls back to the deny of `*`. One
  // denied piece denies the whole command.
  expect([denies('git'), denies('git log'), denies('gitk'), denies('git log', 'rm a')]).toEqual([
    false,
    false,
    true,
    true,
  ]);
});
