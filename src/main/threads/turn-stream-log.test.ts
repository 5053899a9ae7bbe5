/*
 * Checks the forward and the backward reader of a turn stream log against each other and against
 * compaction of the same events. Events are serialized to the bytes of a log, served from memory
 * or from a temporary file, and read back from a starting time. The source in memory also counts
 * the bytes it hands out, which lets a test bound the cost of a read.
 */
import { appendFileSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, describe, expect, test } from 'vitest';
import type { TurnStreamEvent } from '../../lib/types/turn-stream.ts';
import { compactTurnStreamEvents, foldTurnStreamEvents } from './turn-stream.ts';
import { fileTurnStreamSource, readTurnStreamLog, readTurnStreamTail } from './turn-stream-log.ts';
import type { TurnStreamSource } from './turn-stream-log.ts';

/**
 * JSON.stringify keeps this key order, so `ts` lands right behind `turnId`, where the readers find
 * a line's time without parsing it.
 */
const snapshot = (partId: string, ts: number, text = '', turnId = 'turn'): TurnStreamEvent => ({
  kind: 'part.updated',
  sessionId: 's',
  messageId: 'm',
  turnId,
  ts,
  part: { id: partId, messageID: 'm', type: 'text', text },
});
/**
 * Here the free text is serialized ahead of `turnId` and `ts`, so a reader has to get past
 * whatever it contains to find the time.
 */
const delta = (partId: string, ts: number, text: string, turnId = 'turn'): TurnStreamEvent => ({
  kind: 'part.delta',
  sessionId: 's',
  messageId: 'm',
  partId,
  field: 'text',
  delta: text,
  turnId,
  ts,
});

const logOf = (events: readonly TurnStreamEvent[], lineEnd = '\n') =>
  Buffer.from(events.map((event) => JSON.stringify(event) + lineEnd).join(''));

function memorySource(log: Uint8Array): TurnStreamSource & { bytesRead: number } {
  return {
    bytesRead: 0,
    // Counts on `this`, so it must be called as a method of the source. A range past the end gives
    // an empty buffer.
    async readChunk(fromByte, length) {
      const buffer = log.subarray(fromByte, fromByte + length);
      this.bytesRead += buffer.length;
      return { buffer, nextByte: fromByte + buffer.length };
    },
  };
}

/** The same numbers for the same seed. */
function randomNumbers(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    state = (state * 1_103_515_245 + 12_345) % 2_147_483_648;
    // The state stays below the modulus, so the result runs from 0 to `below` - 1.
    return Math.floor((state / 2_147_483_648) * below);
  };
}

/** A log of several chunks with parts that live across turns, text of every width and some late records. */
function randomLog(seed: number): { events: TurnStreamEvent[]; boundary: number } {
  const random = randomNumbers(seed);
  // Characters of one to four bytes, some that JSON escapes, and text that imitates the marks the
  // readers search for. Escaping puts a backslash before each quote, so this text does not match a
  // real mark.
  const alphabet = ['a', 'é', '漢', '😀', '"', '\\', '\n', '","ts":1', '"kind":"part.updated"'];
  const longest = [20, 400, 4_000][seed % 3]!;
  const events = Array.from({ length: 200 + random(600) }, (_, index) => {
    const ts = 1_000 + index - (random(20) === 0 ? random(6) : 0);
    // Three ids are in use at a time and shift every 50 records: `part-2` can occur from index 0
    // to 149 and so crosses the turn change at 100.
    const partId = `part-${Math.floor(index / 50) + random(3)}`;
    const text = alphabet[random(alphabet.length)]!.repeat(1 + random(longest));
    const turnId = random(10) === 0 ? '' : `turn-${Math.floor(index / 100)}`;
    return random(3) === 0 ? snapshot(partId, ts, text, turnId) : delta(partId, ts, text, turnId);
  });
  // Can fall past the newest time, which leaves the window empty.
  return { events, boundary: 1_000 + random(events.length + 10) };
}

/**
 * Makes comparisons ignore order, since the two directions may arrange the baselines of several
 * parts differently.
 */
const sorted = (events: readonly TurnStreamEvent[]) => events.map((event) => JSON.stringify(event)).toSorted();
const partOf = (event: TurnStreamEvent) => (event.kind === 'part.updated' ? event.part.id : event.partId);

describe('on random logs', () => {
  test.each(Array.from({ length: 24 }, (_, seed) => seed + 1))(
    'both directions read the same turn (%i)',
    async (seed) => {
      const { events, boundary } = randomLog(seed);
      const log = logOf(events);
      const forward = await readTurnStreamLog(memorySource(log), 0, log.length, boundary);
      const backward = await readTurnStreamTail(memorySource(log), log.length, boundary);

      // Inside the window nothing may be dropped or moved, so order does count here.
      const turn = events.filter(({ ts }) => ts >= boundary);
      expect(forward.events.filter(({ ts }) => ts >= boundary)).toEqual(turn);
      expect(backward.events.filter(({ ts }) => ts >= boundary)).toEqual(turn);
      expect([forward.nextByte, backward.nextByte]).toEqual([log.length, log.length]);

      // Forward keeps what compacting the whole log keeps; backward leaves out baselines that a snapshot makes needless.
      expect(sorted(forward.events)).toEqual(sorted(compactTurnStreamEvents(events, boundary)));
      const snapshotted = new Set(turn.flatMap((event) => (event.kind === 'part.updated' ? [partOf(event)] : [])));
      expect(sorted(backward.events)).toEqual(
        sorted(forward.events.filter((event) => event.ts >= boundary || !snapshotted.has(partOf(event)))),
      );
    },
  );
});

test('the tail read costs the turn and not the history', async () => {
  const history = Array.from({ length: 4_000 }, (_, index) => snapshot(`old-${index}`, index, 'x'.repeat(2_000)));
  const log = logOf([...history, snapshot('new', 9_000, 'a'), delta('new', 9_001, 'b')]);
  const source = memorySource(log);
  const read = await readTurnStreamTail(source, log.length, 9_000);
  expect(foldTurnStreamEvents(read.events)).toMatchObject([{ id: 'new', text: 'ab' }]);
  // The history alone exceeds 8 million bytes, so a tenth of the log leaves room for one tail
  // chunk of 524,288 bytes but not for two.
  expect(source.bytesRead).toBeLessThan(log.length / 10);

  // No record reaches 10,000, so the walk may stop after the first chunk: it has met older lines
  // and no part waits for a baseline.
  const idle = memorySource(log);
  expect(await readTurnStreamTail(idle, log.length, 10_000)).toMatchObject({ events: [], latestTurnId: '' });
  expect(idle.bytesRead).toBeLessThan(log.length / 10);
});

test('a window ends before its end and starts from baselines', async () => {
  const events = [
    snapshot('a', 1, 'old', 'one'),
    snapshot('b', 2, 'gone'),
    snapshot('a', 3, 'base', 'one'),
    delta('a', 4, '…', 'one'),
    delta('a', 5, '+', 'two'),
    delta('a', 6, '!', ''),
    snapshot('a', 9, 'later', 'three'),
  ];
  // The carriage return stays on the split line, where JSON parsing takes it as whitespace.
  const log = logOf(events, '\r\n');
  // The window holds times 5 and 6. Part `a` goes on in it, so its snapshot from 3 and the delta
  // from 4 come along, while `b` does not. The empty turn id at 6 leaves `two` standing, and
  // `nextByte` still covers the line at 9.
  expect(await readTurnStreamLog(memorySource(log), 0, log.length, 5, 9)).toEqual({
    events: events.slice(2, 6),
    latestTurnId: 'two',
    nextByte: log.length,
  });
  // One byte less cuts the final line feed, so the snapshot at 9 is no line yet. Were it read, it
  // would make the baseline of `a` needless and the text before 5 would be missing.
  const tail = await readTurnStreamTail(memorySource(log), log.length - 1, 5);
  expect(foldTurnStreamEvents(tail.events, undefined, 5, 9)).toMatchObject([{ text: 'base…+!' }]);
});

test('damaged lines are passed over, and members in another order are still read by their time', async () => {
  // With `ts` ahead of `turnId` the quick lookup finds no time, so the line has to be parsed.
  const reordered = `{"ts":7,"kind":"part.updated","turnId":"t","sessionId":"s","part":{"id":"p","messageID":"m","type":"text","text":""}}`;
  const log = Buffer.from(`{"kind":\n\n${reordered}\n{"kind":"other","turnId":"t","ts":8}\n`);
  for (const [start, count] of [
    [7, 1],
    [8, 0],
  ] as const) {
    expect((await readTurnStreamLog(memorySource(log), 0, log.length, start)).events).toHaveLength(count);
    expect((await readTurnStreamTail(memorySource(log), log.length, start)).events).toHaveLength(count);
  }
});

describe('a log on disk', () => {
  const folder = mkdtempSync(join(tmpdir(), 'turn-stream-'));
  afterAll(() => rmSync(folder, { recursive: true }));

  test('a line counts once it has ended', async () => {
    const path = join(folder, 'stream.jsonl');
    const source = fileTurnStreamSource(path);
    expect(await readTurnStreamLog(source, 0, 10)).toEqual({ events: [], latestTurnId: '', nextByte: 0 });
    expect(await readTurnStreamTail(source, 0)).toEqual({ events: [], latestTurnId: '', nextByte: 0 });

    const whole = logOf([snapshot('a', 1)]);
    // Longer than a chunk of either reader, so the unfinished line has to be carried over several
    // reads.
    const landing = logOf([snapshot('b', 2, 'x'.repeat(3_000_000))]);
    writeFileSync(path, Buffer.concat([whole, landing.subarray(0, -1)]));
    const size = whole.length + landing.length - 1;
    for (const read of [await readTurnStreamLog(source, 0, size), await readTurnStreamTail(source, size, 1)]) {
      expect(read).toMatchObject({ events: [{ ts: 1 }], nextByte: whole.length });
    }
    appendFileSync(path, '\n');
    // Resuming at the earlier `nextByte` picks up the line that has now ended, without repeating
    // the first.
    expect(await readTurnStreamLog(source, whole.length, size + 1)).toMatchObject({
      events: [{ ts: 2 }],
      nextByte: size + 1,
    });
  });
});
