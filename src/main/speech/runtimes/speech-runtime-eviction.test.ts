/*
 * Checks when engines are unloaded: after a time without use, when memory runs short and when too
 * many are resident. Fake timers move the clock and the timers together, so hours pass at once.
 * The fixture's host answers from plain sets that a test changes to play load and work, and
 * unloading removes an engine from its set. One test uses the real job queue instead, for the
 * timing of a job's end.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { SpeechCapability, SpeechRuntime } from '../../../lib/types/speech.ts';
import { SpeechJobQueue } from './speech-job-queue.ts';
import { SpeechRuntimeEviction } from './speech-runtime-eviction.ts';

const MINUTE = 60_000;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * busy holds capabilities and working holds runtimes, because the eviction asks for the two
 * separately.
 */
function fixture(...runtimes: SpeechRuntime[]) {
  const resident = new Set(runtimes);
  const busy = new Set<SpeechCapability>();
  const working = new Set<SpeechRuntime>();
  const memory = { isShort: false };
  const eviction = new SpeechRuntimeEviction({
    isCapabilityBusy: (capability) => busy.has(capability),
    isRuntimeIdle: (runtime) => !working.has(runtime),
    residentRuntimes: () => [...resident],
    disposeRuntime: async (runtime) => void resident.delete(runtime),
    memoryIsShort: async () => memory.isShort,
  });
  return { eviction, resident, busy, working, memory };
}

test('a model goes once nobody has used it for the chosen time', async () => {
  const { eviction, resident, busy } = fixture('sherpa-onnx', 'gguf');
  eviction.touch('asr', 'sherpa-onnx');
  await vi.advanceTimersByTimeAsync(29 * MINUTE);
  // One minute before the default 30 are over, this use begins them anew.
  eviction.touch('asr', 'sherpa-onnx');
  eviction.touch('cleanup', 'gguf');
  busy.add('cleanup');
  await vi.advanceTimersByTimeAsync(29 * MINUTE);
  expect(resident.size).toBe(2);
  // Minute 59 is 30 minutes after the last uses, so both timers fire now.
  await vi.advanceTimersByTimeAsync(MINUTE);
  // A clean-up still runs; its end begins the time anew.
  expect([...resident]).toEqual(['gguf']);
  busy.clear();
  eviction.touch('cleanup', 'gguf');
  // Keeping means no window at all, so the timer set by the touch above is dropped.
  eviction.updateUnloadOptions({ cleanup: 'keep' });
  await vi.advanceTimersByTimeAsync(600 * MINUTE);
  expect([...resident]).toEqual(['gguf']);
  // The last use lies 600 minutes back, far beyond five, so the timer gets its shortest delay of
  // half a second.
  eviction.updateUnloadOptions({ cleanup: '5m' });
  await vi.advanceTimersByTimeAsync(1000);
  expect(resident.size).toBe(0);
  // What may remain is the memory watch, which ends itself at its next tick once it finds nothing
  // resident.
  expect(vi.getTimerCount()).toBeLessThanOrEqual(1);
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect(vi.getTimerCount()).toBe(0);
});

test('a job that has just ended, and still counts as work, does not keep its model for good', async () => {
  const queue = new SpeechJobQueue();
  const resident = new Set<SpeechRuntime>(['sherpa-onnx']);
  const eviction = new SpeechRuntimeEviction({
    isCapabilityBusy: (capability) => queue.isBusy(capability),
    isRuntimeIdle: (runtime) => queue.isIdle(runtime),
    residentRuntimes: () => [...resident],
    disposeRuntime: async (runtime) => void resident.delete(runtime),
  });
  const job = queue.enqueue({ capability: 'asr', runtime: 'sherpa-onnx', run: async () => 'heard' });
  // The touch runs while the queue still lists the job as busy. If it set no timer for that
  // reason, nothing would unload the model later.
  await job.result.finally(() => eviction.touch('asr', 'sherpa-onnx'));
  await vi.advanceTimersByTimeAsync(31 * MINUTE);
  expect(resident.size).toBe(0);
});

test('an engine that hears and speaks stays for whichever is used', async () => {
  const { eviction, resident } = fixture('sherpa-onnx');
  eviction.touch('asr', 'sherpa-onnx');
  await vi.advanceTimersByTimeAsync(20 * MINUTE);
  eviction.touch('tts', 'sherpa-onnx');
  // At minute 40 the window for hearing has passed, but the one for speaking lasts from 20 to 50.
  await vi.advanceTimersByTimeAsync(20 * MINUTE);
  expect(resident.size).toBe(1);
  // Minute 51 is past both windows.
  await vi.advanceTimersByTimeAsync(11 * MINUTE);
  expect(resident.size).toBe(0);
});

test('memory that runs short frees what is neither kept nor in use', async () => {
  const { eviction, resident, memory, working } = fixture('sherpa-onnx', 'gguf', 'mlx');
  eviction.updateUnloadOptions({ cleanup: 'keep' });
  eviction.touch('asr', 'sherpa-onnx');
  eviction.touch('cleanup', 'gguf');
  working.add('mlx');
  memory.isShort = true;
  await eviction.relieveMemoryPressure();
  // Each has its own reason to stay: the first was used less than a minute ago, the second is kept
  // and the third is working.
  expect(resident.size).toBe(3);
  // The watch ticks each minute; at the first tick the first engine has rested for exactly 60
  // seconds, which is enough.
  await vi.advanceTimersByTimeAsync(2 * MINUTE);
  expect([...resident]).toEqual(['gguf', 'mlx']);
});

test('of too many engines the one that rested longest goes', async () => {
  const { eviction, resident } = fixture('mlx', 'coreml', 'gguf', 'sherpa-onnx');
  eviction.updateUnloadOptions({ cleanup: 'keep' });
  // Four are resident and three allowed. Those without a noted use tie at 0, so their order in the
  // list decides and mlx goes.
  eviction.touch('cleanup', 'gguf');
  await vi.advanceTimersByTimeAsync(1);
  // The engine that just went comes back as the fourth. This time coreml goes, being first among
  // those without a noted use.
  resident.add('mlx');
  eviction.touch('asr', 'mlx');
  await vi.advanceTimersByTimeAsync(1);
  eviction.touch('asr', 'sherpa-onnx');
  await vi.advanceTimersByTimeAsync(1);
  expect([...resident]).toEqual(['gguf', 'sherpa-onnx', 'mlx']);
});
