/*
 * Takes one install through a stop and a second run, with a fake `download` that reports 40 of 100
 * bytes, pauses 20 ms, then throws the abort reason or finishes.
 */
import { expect, it, vi } from 'vitest';
import type { LlamaRuntimeStatus } from '../../../lib/types/local-ai.ts';
import { RuntimeInstall } from './runtime-install.ts';

it('is one download for every page, which can be followed, stopped and begun again', async () => {
  const status: LlamaRuntimeStatus = {
    available: false,
    installations: [],
    managedDir: '',
    releaseTag: 'b1',
    downloadRequired: true,
    downloadByteSize: 100,
  };
  const download = vi.fn(async (signal: AbortSignal, onProgress?: (received: number) => void) => {
    onProgress?.(40);
    await new Promise((resolve) => setTimeout(resolve, 20));
    signal.throwIfAborted();
    onProgress?.(100);
    return { ...status, available: true };
  });
  const told: (number | undefined)[] = [];
  const install = new RuntimeInstall({ status: async () => status, download }, (progress) =>
    told.push(progress?.bytesReceived),
  );
  const stopped = install.start();
  expect(install.cancel()).toBe(true);
  await expect(stopped).rejects.toThrow('The download was stopped.');
  expect(install.cancel()).toBe(false);
  const [one, other] = await Promise.all([install.start(), install.start()]);
  expect(one).toBe(other);
  expect(one.available).toBe(true);
  expect(download).toHaveBeenCalledTimes(2);
  // The stopped run ends after 40, with the null that `progress?.` turns into undefined. In the
  // second, 100 follows 40 well within 120 ms and is still told, as it completes the total.
  expect(told).toEqual([0, 40, undefined, 0, 40, 100, undefined]);
  expect(install.isRunning).toBe(false);
});
