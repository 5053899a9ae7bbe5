import { afterEach, expect, test, vi } from 'vitest';
import { CoolifyProvider } from './coolify-provider.ts';

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const list = () => new CoolifyProvider({ baseUrl: 'https://coolify.invalid', token: 't' }).listContainers();

test('a refused certificate is told as that, and only silence as a time-out', async () => {
  const cause = Object.assign(new Error('self-signed certificate'), { code: 'DEPTH_ZERO_SELF_SIGNED_CERT' });
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('fetch failed', { cause })));
  await expect(list()).rejects.toThrow('does not trust');

  vi.unstubAllGlobals();
  vi.spyOn(AbortSignal, 'timeout').mockReturnValue(AbortSignal.abort(new DOMException('Late', 'TimeoutError')));
  await expect(list()).rejects.toThrow('Coolify request timed out');
});
