/*
 * Tests what an extension gets from the app in answer to its requests, what it hears of downloads,
 * and how its copy on disk is prepared for loading. The setup writes a manifest, registers a
 * matching record and builds a loaded jar by hand, whose bridge collects each pushed command in
 * one array. The tests send requests as an extension would and then read that array, the list of
 * downloads or the manifest on disk.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { startTestExtensions } from '../../../../test/support/extensions-in-memory.ts';
import type { BridgeCommand } from '../../../lib/extensions/wire.ts';
import { applySiteRulesToManifest, ORIGINAL_MANIFEST_FILE } from '../copy/site-rules.ts';
import { extensionSourceDirectory } from '../copy/store-layout.ts';
import type { LoadedExtensionJar } from '../extension-service.ts';
import { prepareCopyForLoad } from '../installation/prepare-load.ts';
import { readExtensionRecord } from '../registry/extension-record.ts';
import { followDownloads } from './download-events.ts';
import { ExtensionRequests } from './extension-requests.ts';

const ID = 'cjpalhdlnbpafiamejdnhcphjbkeiagm';
const JAR = { projectId: 'browser-global', boxId: 'box:a' };

async function setUp(manifest: object) {
  const { browser, root, show, extensions } = await startTestExtensions();
  const folder = extensionSourceDirectory(root, ID);
  mkdirSync(folder, { recursive: true });
  const path = join(folder, 'manifest.json');
  // The given fields come last, so a test can replace the basic ones.
  writeFileSync(path, JSON.stringify({ manifest_version: 3, name: 'Keys', version: '1', ...manifest }));
  const { permissions } = manifest as { permissions?: string[] };
  // Permissions are checked on the record, while the hosts for cookies are read from the manifest
  // on disk, so both have to be set up.
  const record = readExtensionRecord(
    { id: ID, injected: 'prepend-classic', source: 'folder', boxes: ['box:a'], declaredPermissions: permissions },
    0,
  );
  if (!record) throw new Error('That is no record');
  await extensions.registry.upsert(record);

  const told: BridgeCommand[] = [];
  const push = async (command: BridgeCommand): Promise<void> => void told.push(command);
  // The id must be in ids, or a request for cookies is answered with an empty list.
  const jar: LoadedExtensionJar = {
    ...JAR,
    session: browser.sessions.sessionForProject(JAR.projectId, JAR.boxId),
    ids: new Set([ID]),
    bridges: new Map([[ID, { push, request: async () => true, ask: async () => undefined, wake: () => {} }]]),
    mail: new Map(),
  };
  // Downloads look up the jar by its partition, so this key has to equal the partition of JAR.
  extensions.loaded.set('box-a', jar);
  const requests = new ExtensionRequests(extensions, jar, ID, {
    native: extensions.nativeMessagingFor(JAR, ID),
    framesOf: async () => null,
    // Always fails, which shows that the sentence of the error reaches the extension.
    openPage: async (page) => {
      throw new Error(`No ${page} here`);
    },
    push,
  });
  return { extensions, record, requests, told, jar, path, show, browser };
}

test('an extension gets the cookies of the sites that it may reach, if it has declared that at all', async () => {
  const cookies = [{ requestId: 1, filter: {} }];
  // Both cookies set below are secure. The first pattern covers its host over https; the second is
  // for http only, so the bank's cookie is withheld; the third covers every host but is no web
  // pattern.
  const allowed = await setUp({
    permissions: ['cookies'],
    host_permissions: ['https://*.shop.example/*', 'http://bank.example/*', 'ws://*/*'],
  });
  for (const host of ['shop.example', 'bank.example'])
    await allowed.jar.session.cookies.set({
      url: `https://${host}/`,
      name: host,
      value: 'secret',
      httpOnly: true,
      secure: true,
    });
  // The frame request names no tab and so gets null. The cookies come last because they wait for
  // the manifest and the session.
  await allowed.requests.answer({ cookies, pages: [{ requestId: 2, page: 'options' }], frames: [{ id: 3 }] });
  expect(allowed.told).toMatchObject([
    { kind: 'frames-result', id: 3, frames: null },
    { kind: 'extension-page-result', requestId: 2, error: 'No options here' },
    { kind: 'cookies-result', requestId: 1, cookies: [{ name: 'shop.example', storeId: '0' }] },
  ]);
  // The user may have kept it off a site, or on a part of one, which gets the cookies of the whole.
  const rules = [{ blockedHosts: ['shop.example'] }, { blockedHosts: [], allowedHosts: ['old.shop.example'] }];
  for (const rule of rules) {
    await allowed.extensions.registry.patch(ID, rule);
    await allowed.requests.answer({ cookies });
  }
  // The first three commands belong to the answer checked above.
  expect(allowed.told.slice(3)).toMatchObject([{ cookies: [] }, { cookies: [{ name: 'shop.example' }] }]);

  // Access to every site does not replace the cookies permission: the answer is an error, not an
  // empty list.
  const silent = await setUp({ host_permissions: ['<all_urls>'] });
  await silent.jar.session.cookies.set({ url: 'https://shop.example/', name: 'a', value: 'secret' });
  await silent.requests.answer({ cookies });
  expect(silent.told).toEqual([
    { kind: 'cookies-result', requestId: 1, error: 'The extension has not declared that it reads cookies' },
  ]);
  // However many come at once, each is answered: an extension waits for that.
  await silent.requests.answer({ frames: Array.from({ length: 1000 }, (_, index) => ({ id: index + 1 })) });
  // A thousand answers for frames and the earlier error for cookies.
  expect(silent.told).toHaveLength(1001);
});

test('an extension hears of downloads, and ends them, only where it has declared it', async () => {
  // The second round is the counterpart: without the permission no event arrives, and the same
  // cancel has no effect.
  for (const permissions of [['downloads'], []]) {
    const { extensions, requests, told, browser, show } = await setUp({ permissions });
    followDownloads(extensions);
    const view = await show('browser:a', 'https://shop.example/', JAR);
    view.session.download('https://shop.example/list.csv', view);
    const list = () => browser.downloads.list(JAR.projectId);
    // The download appears only after a while, so the list is polled.
    await expect.poll(list).toHaveLength(1);
    const [created] = told.flatMap((each) => (each.kind === 'downloads' && each.name === 'onCreated' ? each.args : []));
    expect(created !== undefined).toBe(permissions.length > 0);
    await requests.answer({ downloads: [{ method: 'cancel', id: 1 }] });
    // Cancelling takes the download off the list, so one that remains shows that the command was
    // ignored.
    expect(list()).toHaveLength(permissions.length > 0 ? 0 : 1);
  }
});

test("a copy is loaded with the user's rules for sites, and without them as it was", async () => {
  const scripts = [
    { matches: ['<all_urls>'], js: ['a.js'] },
    { matches: ['https://other.example/*'], js: ['b.js'] },
  ];
  const { extensions, record, path } = await setUp({
    content_scripts: scripts,
    permissions: ['history'],
    background: { service_worker: 'worker.js' },
  });
  // Rules that a call does not name stay as the previous call left them.
  const load = async (rules: object) => {
    await extensions.registry.patch(ID, rules);
    // Read again, because a patch makes a new record and the one from the setup lacks the rules.
    await prepareCopyForLoad(extensions, extensions.registry.get(ID) ?? record);
    return JSON.parse(readFileSync(path, 'utf8')) as { content_scripts: object[]; permissions: string[] };
  };
  const patterns = (host: string) => [`*://${host}/*`, `*://*.${host}/*`];
  // The script for all sites is narrowed to the allowed host and its subdomains. The other is
  // gone, since other.example has nothing in common with shop.example.
  expect((await load({ blockedHosts: ['bank.example'], allowedHosts: ['shop.example'] })).content_scripts).toEqual([
    { js: ['a.js'], matches: patterns('shop.example'), exclude_matches: patterns('bank.example') },
  ]);
  // The first load had rewritten the manifest, so the full scripts can only return from a kept
  // original. The history permission stays out and is listed as missing.
  const without = await load({ blockedHosts: [], allowedHosts: [] });
  expect(without).toMatchObject({ content_scripts: scripts, permissions: [] });
  expect(extensions.list()).toMatchObject([{ missingCapabilities: ['history'] }]);
  // Another box may load the copy between two steps.
  for (const blockedHosts of [['bank.example'], []]) {
    await applySiteRulesToManifest(dirname(path), { blockedHosts, allowedHosts: [] });
    expect(JSON.parse(readFileSync(path, 'utf8'))).toMatchObject({ permissions: [] });
  }
  // It must not run on the bank's pages for want of space.
  rmSync(join(dirname(path), ORIGINAL_MANIFEST_FILE));
  // A folder in place of the original makes using that file fail. Loading must then be refused
  // while a site is blocked, but still succeed once no rule is left.
  mkdirSync(join(dirname(path), ORIGINAL_MANIFEST_FILE));
  await expect(load({ blockedHosts: ['bank.example'] })).rejects.toThrow('its rules for sites could not be applied');
  await load({ blockedHosts: [] });
});
