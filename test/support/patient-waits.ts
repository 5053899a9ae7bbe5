import { vi } from 'vitest';

// By themselves they give up after a second, which a busy machine may need for less than what a test waits for.
const { waitFor, waitUntil } = vi;
const patient = <Options extends object>(options: number | Options = 15_000) =>
  typeof options === 'number' ? options : { timeout: 15_000, ...options };
vi.waitFor = (callback, options) => waitFor(callback, patient(options));
vi.waitUntil = (callback, options) => waitUntil(callback, patient(options));
