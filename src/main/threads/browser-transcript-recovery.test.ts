/*
 * Runs the transcript recovery against a log and a message store held in memory. The helpers build
 * stream records, `recover` turns them into JSON lines and returns the writes in order, and the
 * tests compare these with the messages expected.
 */
import { expect, test } from 'vitest';
import type { AgentMessage, AgentPart } from '../../lib/types/agent-message.ts';
import { recoverBrowserTranscript } from './browser-transcript-recovery.ts';

/**
 * The recovery groups parts by the record's `messageId`, so the one inside the part has no effect.
 */
const text = (id: string, value: string): AgentPart => ({ id, messageID: 'ignored', type: 'text', text: value });
const snapshot = (messageId: string, ts: number, part: AgentPart) => ({
  kind: 'part.updated',
  sessionId: 's',
  messageId,
  turnId: '',
  ts,
  part,
});
const delta = (messageId: string, ts: number, partId: string, value: string) => ({
  kind: 'part.delta',
  sessionId: 's',
  messageId,
  partId,
  field: 'text',
  delta: value,
  turnId: '',
  ts,
});

async function recover(records: readonly object[], stored: AgentMessage[] = []) {
  const log = Buffer.from(records.map((record) => `${JSON.stringify(record)}\n`).join(''));
  const messages = new Map(stored.map((message) => [message.id, message]));
  const written: AgentMessage[] = [];
  await recoverBrowserTranscript(
    {
      // An empty log reports null, which ends the recovery before it reads a chunk.
      rawSize: async () => log.length || null,
      readRawChunk: async (_, from, length) => ({
        buffer: log.subarray(from, from + length),
        nextByte: Math.min(log.length, from + length),
      }),
    },
    { id: 't', projectId: 'browser-global', settings: { harnessId: 'pi' } },
    {
      read: async (id) => messages.get(id),
      // Updates the map as well, because a message that comes up again is read back from here and
      // continued.
      write: async (message) => {
        messages.set(message.id, message);
        written.push(message);
      },
    },
  );
  return written;
}

test('messages are rebuilt from the stream, one stretch at a time', async () => {
  // The first delta has no snapshot to build on, so `lost` is dropped, yet its time 0 becomes A's
  // `createdAt`. `Hel` and `lo` give `Hello`, which is written when B begins. The record with a
  // null `ts` is ignored. A's return starts from the written `Hello` and adds `!`. C never gets a
  // part, so it is not written.
  const written = await recover([
    delta('A', 0, 'a1', 'lost'),
    snapshot('A', 1, text('a1', 'Hel')),
    delta('A', 2, 'a1', 'lo'),
    { kind: 'part.delta', messageId: 'A', ts: null },
    snapshot('B', 3, text('b1', 'B')),
    delta('A', 4, 'a1', '!'),
    delta('C', 5, 'c1', 'no snapshot'),
  ]);
  const rebuilt = { role: 'assistant', origin: 'harness', visibility: 'conversation', harnessId: 'pi' };
  expect(written).toEqual([
    { ...rebuilt, id: 'A', createdAt: 0, parts: [text('a1', 'Hello')] },
    { ...rebuilt, id: 'B', createdAt: 3, parts: [text('b1', 'B')] },
    { ...rebuilt, id: 'A', createdAt: 0, parts: [text('a1', 'Hello!')] },
  ]);
});

test('stored messages of other origins stay, and a log that knows less drops nothing', async () => {
  const stored = (id: string, change: Partial<AgentMessage>): AgentMessage => ({
    id,
    role: 'assistant',
    parts: [text('x', 'whole')],
    createdAt: 1,
    ...change,
  });
  // The first two messages are skipped for their origin and role. For `streamed`, `wh` and `ole`
  // join to `whole`, `y` survives although the log lacks it, and `z` is appended.
  const written = await recover(
    [
      snapshot('provider', 1, text('x', 'other')),
      snapshot('prompt', 2, text('x', 'other')),
      snapshot('streamed', 3, text('x', 'wh')),
      delta('streamed', 4, 'x', 'ole'),
      snapshot('streamed', 4, text('z', 'new')),
    ],
    [
      stored('provider', { origin: 'provider' }),
      stored('prompt', { role: 'user', origin: 'harness' }),
      stored('streamed', { origin: 'harness', cost: 1, parts: [text('x', 'whole'), text('y', 'kept')] }),
    ],
  );
  expect(written).toEqual([
    stored('streamed', {
      origin: 'harness',
      cost: 1,
      parts: [text('x', 'whole'), text('y', 'kept'), text('z', 'new')],
    }),
  ]);
  expect(await recover([])).toEqual([]);
});
