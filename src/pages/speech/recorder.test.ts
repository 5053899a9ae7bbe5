/*
 * Runs the window recorder against a fake microphone, a fake audio context and an API whose
 * storing of pieces fails. Finishing must then reject with the storage error and report the
 * capture as failed instead of finished.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import { recordHere } from './recorder.ts';

/** Hands over its only piece when it is stopped. */
class Recorder extends EventTarget {
  state = 'inactive';
  start(): void {
    this.state = 'recording';
  }
  stop(): void {
    this.state = 'inactive';
    // The piece is handed over at once and the stop event follows in a later task, so the failing
    // store is already queued when `finish` goes on.
    this.dispatchEvent(Object.assign(new Event('dataavailable'), { data: new Blob(['last piece']) }));
    setTimeout(() => this.dispatchEvent(new Event('stop')));
  }
}

afterEach(() => vi.unstubAllGlobals());

test('a recording whose last piece cannot be stored ends as a failed one, which is kept', async () => {
  const track = Object.assign(new EventTarget(), { stop() {} });
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia: async () => ({ getTracks: () => [track] }) } });
  vi.stubGlobal('MediaRecorder', Recorder);
  vi.stubGlobal(
    'AudioContext',
    class {
      createAnalyser = () => ({ frequencyBinCount: 16 });
      createMediaStreamSource = () => ({ connect() {} });
      async close(): Promise<void> {}
    },
  );
  const answers: Record<string, object> = {
    'speech:ensureMicrophoneAccess': { ok: true, value: { granted: true } },
    'speech:beginCapture': { ok: true, value: { sessionId: 'session', attemptId: 'attempt' } },
    'speech:appendCapture': { ok: false, error: { code: 'storage', message: 'The disk is full.', retryable: true } },
  };
  // Channels without an answer succeed, so a wrong call to finish would only show in the list of
  // calls below.
  const invoke = vi.fn(async (channel: string, ..._rest: unknown[]) => answers[channel] ?? { ok: true, value: {} });
  const onLost = vi.fn();
  const recording = await recordHere({ invoke } as unknown as PageApi, { kind: 'global' }, onLost);
  await expect(recording.finish()).rejects.toThrow('The disk is full.');
  expect(invoke.mock.calls.filter(([channel]) => /finish|fail/.test(channel))).toEqual([
    ['speech:failCapture', 'session', 'The disk is full.'],
  ]);
  // The caller learns of the failure from the rejected `finish`, not a second time from here.
  expect(onLost).not.toHaveBeenCalled();
});
