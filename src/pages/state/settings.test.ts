/*
 * Two changes to one settings group run at once against a fake app that answers after five
 * milliseconds and replaces top-level keys whole. Both can only survive if the second is computed
 * from what the first has stored.
 */
import { expect, test } from 'vitest';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { AppConfig } from '../../lib/types/app-config.ts';
import { Notices } from './notices.ts';
import { Settings } from './settings.ts';

test('of two parts of one setting that are changed before the first is stored, both count', async () => {
  let stored = { memory: { enabled: true, chatEnabled: true } } as AppConfig;
  const invoke = async (channel: string, patch?: Partial<AppConfig>) => {
    await new Promise((resolve) => setTimeout(resolve, 5));
    if (channel === 'config:update') stored = { ...stored, ...patch };
    return stored;
  };
  const settings = new Settings({ on: () => undefined, invoke } as unknown as PageApi, new Notices());
  await settings.load();
  // Computed from the state at the start, the second patch would carry `enabled: true` and undo
  // the first.
  const changes = [{ enabled: false }, { chatEnabled: false }].map((patch) =>
    settings.change(({ memory }) => ({ memory: { ...memory, ...patch } })),
  );
  expect(await Promise.all(changes)).toEqual([true, true]);
  expect(settings.config.get()).toEqual({ memory: { enabled: false, chatEnabled: false } });
});
