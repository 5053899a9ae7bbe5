/*
 * Drives `attach` over in-memory streams, once for the order of its answers and once for the end
 * of a silent connection. The first test runs on the real clock and so lasts about as long as the
 * wait for an unread write, while the second moves a fake clock.
 */
import { PassThrough } from 'node:stream';
import { text } from 'node:stream/consumers';
import { expect, test, vi } from 'vitest';
import { VANTLE_PULSE_MS, VANTLE_SILENCE_MS } from '../../../../lib/vantles/service-protocol.ts';
import { attach } from './attach.ts';

test('every request gets one answer, in order, whatever its text holds and however long a harness does not read', async () => {
  const input = new PassThrough();
  const output = new PassThrough();
  const printed = text(output);
  const stopped = Promise.withResolvers<string>();
  const attached = attach(input, output, {
    workspace: async (value) => value,
    rootOperation: async (value) => value,
    askDaemon: async (line) => {
      if (line.includes('"stop"')) stopped.resolve('{"ok":false,"error":"ended"}\n');
      // The write stays open until `stop` arrives, so the test would hang if `attach` waited for
      // this answer before it read on.
      if (line.includes('"write"')) return stopped.promise;
      return line.includes('"cut"') ? '' : '{"ok":true,"value":"done"}\n';
    },
  });
  // The blank line before each request gets no answer. `JSON.stringify` leaves U+2028 and U+2029
  // as they are, so a reader that took them for line ends would cut the first request.
  for (const request of [
    { method: 'workspace', protocolVersion: 1, input: 'a\u2028b\u2029c' },
    { method: 'workspace', protocolVersion: 2 },
    { method: 'cut' },
    { method: 'write' },
    { method: 'events' },
    { method: 'stop' },
  ])
    input.write(`\n${JSON.stringify(request)}\n`);
  input.end();
  await attached;
  output.end();
  expect(
    (await printed)
      .trim()
      .split('\n')
      .map((line): unknown => JSON.parse(line)),
  ).toEqual([
    { ok: true, value: 'a\u2028b\u2029c' },
    { ok: false, error: 'Vantle protocol version mismatch.' },
    { ok: false, error: 'Vantle request failed.' },
    { ok: false, error: 'ended' },
    { ok: true, value: 'done' },
    { ok: true, value: 'done' },
  ]);
});

test('a connection whose app has gone without a word ends, and an idle one stays', async () => {
  vi.useFakeTimers();
  try {
    const input = new PassThrough();
    const nothing = async (): Promise<string> => '';
    const ended = vi.fn<() => void>();
    void attach(input, new PassThrough(), { askDaemon: nothing, workspace: nothing, rootOperation: nothing }).then(
      ended,
    );
    // Twice the silence limit passes here, but each pulse restarts the count.
    for (let passed = 0; passed < 2 * VANTLE_SILENCE_MS; passed += VANTLE_PULSE_MS) {
      input.write('\n');
      await vi.advanceTimersByTimeAsync(VANTLE_PULSE_MS);
    }
    expect(ended).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(VANTLE_SILENCE_MS);
    expect(ended).toHaveBeenCalledOnce();
  } finally {
    vi.useRealTimers();
  }
});
