/*
 * Checks that switching the extension off succeeds even when its loaded background rejects every
 * request, as it does after its page has gone.
 */
import { expect, test } from 'vitest';
import { startTestExtensions } from '../../../../test/support/extensions-in-memory.ts';
import { readExtensionRecord } from '../registry/extension-record.ts';
import { DARK_READER_EXTENSION_ID as ID } from './dark-reader-tabs.ts';

test('Dark Reader can be switched off though it no longer answers', async () => {
  const { browser, extensions } = await startTestExtensions();
  const record = readExtensionRecord({ id: ID, source: 'folder', boxes: [''] }, 0);
  if (!record) throw new Error('That is no record');
  await extensions.registry.upsert(record);
  const jar = { projectId: 'browser-global', boxId: null };
  // Rejects at once instead of hanging, so the test needn't wait for a time limit.
  const request = async (): Promise<never> => {
    throw new Error('Its page has gone');
  };
  const bridge = { request, ask: request, push: async () => {}, wake: () => {} };
  // Entered by hand, so the registry's record has a loaded counterpart with a bridge to ask.
  extensions.loaded.set('jar', {
    ...jar,
    session: browser.sessions.sessionForProject(jar.projectId, jar.boxId),
    ids: new Set([ID]),
    bridges: new Map([[ID, bridge]]),
    mail: new Map(),
  });
  expect(await extensions.settings.update(ID, { enabled: false })).toMatchObject({ enabled: false });
});
