/*
 * Checks the sessions of command-line harnesses with hand-made data: finding and loading them,
 * merging message snapshots, folding events into messages, raising cards for calls that ask, and
 * reading lines of output. The helpers at the top fill in plain defaults, so that a test states
 * only what matters to it. Nothing touches the disk: storage is an object that reads and lists a
 * plain record.
 */
import { describe, expect, test } from 'vitest';
import type { AgentEvent } from '../../lib/types/agent-event.ts';
import type { AgentMessage, AgentPart, ToolPart } from '../../lib/types/agent-message.ts';
import type { CliParseResult } from '../../lib/types/driver.ts';
import { normalizeCliInteractionEvents } from './cli-interactions.ts';
import { PersistentCliLineReader, recoverJsonValue } from './cli-line-reader.ts';
import {
  findLatestThreadCliSession,
  foldEventIntoMessages,
  hashProjectPath,
  mergeSessionMessages,
  requireCliSession,
} from './cli-session.ts';
import type { CliSessionRecord, CostEstimate } from './cli-session.ts';

const text = (id: string, value: string): AgentPart => ({ id, messageID: 'm', type: 'text', text: value });
const message = (id: string, createdAt: number, change: Partial<AgentMessage> = {}): AgentMessage => ({
  id,
  role: 'assistant',
  parts: [],
  createdAt,
  ...change,
});
/**
 * The lookups below rely on the folder `/p` and the thread `t`; a test overrides one of them to
 * make a record that must not match.
 */
const session = (id: string, change: Partial<CliSessionRecord> = {}): CliSessionRecord => ({
  id,
  title: '',
  projectPathHash: hashProjectPath('/p'),
  threadId: 't',
  messages: [],
  createdAt: 1,
  updatedAt: 1,
  ...change,
});
const tokens = { input: 1, output: 1, reasoning: 0, cacheRead: 0, cacheWrite: 0, total: 2 };

test('a session answers only for its own folder, and a thread finds its latest', async () => {
  // Only `a` and `b` fit. `c` is newer but in another folder, `d` newer but of another thread, `e`
  // is no session, and `notes.txt` has the latest time but not the ending `.json`.
  const files: Record<string, unknown> = {
    'a.json': session('a', { updatedAt: 5 }),
    'b.json': session('b', { updatedAt: 5 }),
    'c.json': session('c', { updatedAt: 9, projectPathHash: hashProjectPath('/other') }),
    'd.json': session('d', { updatedAt: 9, threadId: 'other' }),
    'e.json': { damaged: true },
    'notes.txt': session('n', { updatedAt: 99 }),
  };
  const storage = {
    read: async (path: string) => files[path.replace('drivers/pi/sessions/', '')] ?? null,
    list: async (folder: string) =>
      folder === 'drivers/pi/sessions' ? Object.keys(files) : Promise.reject(new Error('missing')),
  };
  // `a` and `b` tie at 5, and the one listed first wins.
  expect((await findLatestThreadCliSession(storage, 'pi', '/p', 't'))?.id).toBe('a');
  // Here `list` rejects, which must read as no session.
  expect(await findLatestThreadCliSession(storage, 'none', '/p', 't')).toBeNull();

  const cache = new Map<string, CliSessionRecord>();
  // Both calls start before either has read the file. They must still share one record, or a
  // change made to one would be missing from the other.
  const [first, second] = await Promise.all([
    requireCliSession(storage, 'pi', cache, '/p', 'a'),
    requireCliSession(storage, 'pi', cache, '/p', 'a'),
  ]);
  expect([second, cache.get('a')].every((record) => record === first)).toBe(true);
  for (const id of ['c', 'gone']) {
    await expect(requireCliSession(storage, 'pi', cache, '/p', id)).rejects.toThrow(
      `CLI session is unavailable: ${id}`,
    );
  }
  // The refused ids left nothing in the cache.
  expect(cache.size).toBe(1);
});

test('snapshots replace messages without losing what streamed or was counted', () => {
  const record = session('s');
  const merge = (...messages: AgentMessage[]) => mergeSessionMessages(record, messages, { modelId: 'model' }, 'pi');
  merge(
    message('b', 2, {
      tokens,
      cost: 1,
      costProvenance: { source: 'provider', currency: 'USD', capturedAt: 1 },
      parts: [text('1', 'Hello'), text('2', 'gone')],
    }),
  );
  // The newer snapshot decides which parts there are and in what order: `3` comes in and `2` goes.
  // For part `1` it brings only `Hel`, so the longer `Hello` that had already streamed stays.
  // Tokens and cost, which it leaves out, stay as well.
  merge(message('b', 2, { parts: [text('3', 'new'), text('1', 'Hel')], providerId: 'own' }), message('a', 1));
  expect(record.messages).toEqual([
    message('a', 1, { harnessId: 'pi', modelId: 'model' }),
    message('b', 2, {
      harnessId: 'pi',
      modelId: 'model',
      providerId: 'own',
      tokens,
      cost: 1,
      costProvenance: { source: 'provider', currency: 'USD', capturedAt: 1 },
      parts: [text('3', 'new'), text('1', 'Hello')],
    }),
  ]);
  // The old provenance described the cost of 1, so it goes when a cost of 2 comes without one. The
  // time 0 also moves `b` ahead of `a`, which stands at 1.
  merge(message('b', 0, { cost: 2 }));
  expect(record.messages[0]).toMatchObject({ id: 'b', cost: 2 });
  expect(record.messages[0]).not.toHaveProperty('costProvenance');
});

test('an answer stands behind its prompt, also where the clock was set back between them', () => {
  const record = session('a');
  const now = Date.now();
  // The prompt is dated an hour (3,600,000 ms) after the answer, so sorting by `createdAt` alone
  // would put the answer first.
  for (const each of [message('prompt', now + 3_600_000, { role: 'user' }), message('answer', now)])
    mergeSessionMessages(record, [each], undefined, 'pi');
  expect(record.messages.map(({ id }) => id)).toEqual(['prompt', 'answer']);
});

describe('events', () => {
  const fold = (messages: AgentMessage[], events: AgentEvent[], estimate?: () => CostEstimate | null) => {
    for (const event of events) foldEventIntoMessages(messages, event, estimate);
    return messages[0]!;
  };

  test('reach the message and part they name', () => {
    // The first delta comes before its part exists and is dropped; the update then sets `Hel`, and
    // the next delta makes it `Hello`. The update for `unknown` changes nothing. The cost of 3
    // lands in `sessionCostUsd`, not in the message's own `cost`, a `contextUsed` of 0 is kept as
    // a value, and the old error is gone at the end.
    const folded = fold(
      [message('m', 1, { error: 'old' })],
      [
        { type: 'message.part.delta', sessionId: 's', messageId: 'm', partId: '1', field: 'text', delta: 'lost' },
        { type: 'message.part.updated', sessionId: 's', part: text('1', 'Hel') },
        { type: 'message.part.delta', sessionId: 's', messageId: 'm', partId: '1', field: 'text', delta: 'lo' },
        { type: 'message.part.updated', sessionId: 's', part: { ...text('1', 'x'), messageID: 'unknown' } },
        { type: 'usage.updated', sessionId: 's', messageId: 'm', cost: 3, contextUsed: 0 },
        { type: 'message.completed', sessionId: 's', messageId: 'm', tokens },
      ],
    );
    expect(folded).toEqual(
      message('m', 1, {
        parts: [text('1', 'Hello')],
        sessionCostUsd: 3,
        contextUsed: 0,
        tokens,
        completedAt: expect.any(Number),
      }),
    );
  });

  test('price what the harness did not', () => {
    const rates = {
      inputUsdPer1M: 1,
      outputUsdPer1M: 1,
      cacheReadUsdPer1M: 1,
      cacheWriteUsdPer1M: 1,
      reasoningUsdPer1M: 1,
    };
    const prices = [1, 2, null];
    const estimate = () => {
      const costUsd = prices.shift();
      return typeof costUsd === 'number' ? { costUsd, entryId: 'e', rates, window: null, priceVersion: null } : null;
    };
    const usage: AgentEvent = { type: 'usage.updated', sessionId: 's', messageId: 'm' };
    const messages = [message('m', 7)];
    expect(fold(messages, [usage], estimate)).toMatchObject({
      cost: 1,
      costProvenance: { source: 'model_catalog', sourceId: 'e', capturedAt: 7 },
    });
    // An estimated cost is priced anew with each usage event: 2 replaces 1, and then a null
    // estimate takes the cost and its provenance away again.
    expect(fold(messages, [usage], estimate).cost).toBe(2);
    expect(fold(messages, [usage], estimate)).toEqual(message('m', 7));
    // A cost of 0 is still a reported one, so the estimate must not even be called; a test for
    // truthiness would take it for missing.
    expect(
      fold([message('m', 7, { cost: 0 })], [usage], () => {
        throw new Error('a reported cost stands');
      }).cost,
    ).toBe(0);
  });
});

test('a tool call that asks raises one card', () => {
  const seen = new Set<string>();
  // The original event comes first, so `slice(1)` leaves only what was added.
  const promoted = (part: AgentPart) =>
    normalizeCliInteractionEvents('pi', seen, 's', [{ type: 'message.part.updated', sessionId: 's', part }]).slice(1);
  const tool = (name: string, callID: string, status: ToolPart['state']['status'] = 'pending'): ToolPart => ({
    id: `part-${callID}`,
    messageID: 'm',
    type: 'tool',
    callID,
    tool: name,
    state: { status, input: { question: 'Sure?', command: 'rm x' } },
  });

  const [asked, ...rest] = promoted(tool('ask_question', 'c1'));
  expect(asked).toMatchObject({
    type: 'question.asked',
    questions: [{ prompt: 'Sure?' }],
    tool: { messageID: 'm', callID: 'c1' },
  });
  // `c1` is a later snapshot of a call already raised, `c2` is first seen when finished, and
  // `bash` is no tool that asks.
  expect([
    rest,
    promoted(tool('ask_question', 'c1', 'running')),
    promoted(tool('ask_question', 'c2', 'completed')),
    promoted(tool('bash', 'c3')),
  ]).toEqual([[], [], [], []]);

  const [shown] = promoted({ id: 'q', messageID: 'm', type: 'question', callID: 'c1', question: { prompt: 'Sure?' } });
  expect(shown).toMatchObject({
    type: 'question.asked',
    questions: [{ prompt: 'Sure?', requestId: expect.any(String) }],
  });
  // The question part shares the call id `c1` with the tool call above, yet has a request id of
  // its own and so raises its own card.
  expect(shown).not.toMatchObject({ requestId: asked?.type === 'question.asked' ? asked.requestId : '' });

  // The input holds a question as well, but the tool's name decides which card is raised.
  expect(promoted(tool('request_permission', 'c4'))).toMatchObject([
    {
      type: 'permission.asked',
      permission: { permission: 'request_permission', patterns: ['rm x'], metadata: { tool: 'request_permission' } },
    },
  ]);
});

test('records are read between the noise of a harness', () => {
  const applied: CliParseResult[] = [];
  const raw: unknown[] = [];
  const lines: unknown[][] = [];
  const reader = new PersistentCliLineReader({
    driverId: 'pi',
    parse: (value) => (JSON.stringify(value).includes('skip') ? undefined : { nativeSessionId: JSON.stringify(value) }),
    apply: (result) => applied.push(result),
    log: { dev: (...args) => lines.push(args) },
  });
  const record = session('s');
  // Blank lines are skipped without a log entry, text around a single object is cut away, and
  // `noise` is logged by its length of 5 only.
  for (const line of ['{"a":1}\r', '\r', '  ', 'working… {"b":2}', '{"skip":1}', 'noise']) {
    reader.consumeLine(line, record, '/p', { onJsonRecord: (value) => raw.push(value) });
  }
  // The hook also gets the record that `parse` finds no meaning in, since it runs first.
  expect(raw).toEqual([{ a: 1 }, { b: 2 }, { skip: 1 }]);
  expect([applied.length, record.nativeSessionId, lines]).toEqual([
    2,
    '{"b":2}',
    [['pi emitted a non-JSONL stdout line', { characters: 5 }]],
  ]);
  // On the error stream no object is searched for inside a line, so this one is neither applied
  // nor logged.
  reader.consumeLineIfPresent('warning {"b":2}', record, '/p');
  expect([applied.length, lines.length]).toEqual([2, 1]);
  // A stray brace outside the object hints at a torn record, and `{"a":` never closes; only an
  // object with brace-free text around it is recovered.
  expect(['} {"a":1}', '{"a":1} {', '{"a":', 'a {"b":1} c'].map(recoverJsonValue)).toEqual([
    null,
    null,
    null,
    { b: 1 },
  ]);
});
