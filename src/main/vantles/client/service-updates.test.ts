import { expect, test, vi } from 'vitest';
import type { VantleProbe } from '../../../lib/vantles/service-protocol.ts';
import { ServiceUpdates, type ServiceUpdatesParts } from './service-updates.ts';

test('a service that stops after each repair is left in peace for a while', async () => {
  vi.useFakeTimers();
  const updates = new ServiceUpdates({} as ServiceUpdatesParts);
  const install = vi.spyOn(updates, 'install').mockResolvedValue({} as VantleProbe);
  const repairs = async (): Promise<number> => {
    install.mockClear();
    for (let request = 0; request < 10; request += 1)
      await updates.refreshService('attic', 'connect ECONNREFUSED /home/ada/service.sock');
    return install.mock.calls.length;
  };
  expect([await repairs(), await repairs()]).toEqual([4, 0]);
  vi.advanceTimersByTime(5 * 60_000);
  expect(await repairs()).toBe(4);
  vi.useRealTimers();
});
