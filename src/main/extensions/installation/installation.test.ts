/*
 * Runs installing, updating, repairing, changing settings and uninstalling against a test store
 * and extensions held under temporary folders. Each test calls setUp for its own store, registry
 * and stubbed runtime, then checks three things: the returned views, the files in the copied
 * source, and what is left in the staging and download folders. Later steps in a test build on the
 * state that earlier ones left, so their order matters.
 */
import { randomUUID } from 'node:crypto';
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ExtensionStore, REAL_EXTENSIONS } from '../../../../test/support/extension-store.ts';
import { startTestExtensions } from '../../../../test/support/extensions-in-memory.ts';
import type { ExtensionInstallProgress } from '../../../lib/types/extension.ts';
import { extensionSourceDirectory, extensionStagingRoot, extensionDownloadRoot } from '../copy/store-layout.ts';
import type { ExtensionRuntime } from '../extension-service.ts';

/**
 * Has to be called inside a test, because the cleanup is registered with onTestFinished.
 */
async function setUp() {
  const folder = mkdtempSync(join(tmpdir(), 'reroruv-store-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const store = await ExtensionStore.start(folder);
  onTestFinished(() => store[Symbol.asyncDispose]());
  const { root, sent, browser, extensions } = await startTestExtensions(store.url);
  // Loads nothing. The two mocks can be watched by a test, and satisfies keeps their mock type, so
  // that mockClear stays available.
  const runtime = {
    reconcileLiveJars: vi.fn(async () => {}),
    settled: async () => {},
    ensureJarLoaded: async () => {},
    unloadEverywhere: vi.fn(async () => {}),
  } satisfies ExtensionRuntime;
  extensions.runtime = runtime;
  let last = 0;
  // Ids count up as i1, i2, i3 in the order of the calls, which lets a test pick out the progress
  // of one install.
  const install = (value: string, source: 'webstore' | 'folder' = 'webstore', boxes = ['box:a']) =>
    extensions.installation.install({ installId: `i${(last += 1)}`, source, value, boxes });
  const progress = () => sent('browser:extensionInstallProgress').map(([line]) => line as ExtensionInstallProgress);
  // Without a file name this is the source folder itself.
  const source = (id: string, file = ''): string => join(extensionSourceDirectory(root, id), file);
  /** Nothing half done stays. */
  const leftovers = () =>
    [extensionStagingRoot(root), extensionDownloadRoot(root)].flatMap((path) =>
      existsSync(path) ? readdirSync(path) : [],
    );
  return { folder, store, root, browser, extensions, runtime, install, progress, source, leftovers };
}

test('extensions that people use are installed from the store, two at a time', async () => {
  const { store, root, extensions, install, progress, source, leftovers } = await setUp();
  const ids = [];
  for (const [publisher, folder] of Object.entries(REAL_EXTENSIONS)) ids.push(await store.publish(publisher, folder));
  // The ids follow the order of REAL_EXTENSIONS, and so do the views below, since Promise.all
  // keeps the order.
  const [consent = '', recorder = '', remote = ''] = ids;
  store.gathers = 2;
  // The app was killed while it installed one.
  mkdirSync(join(extensionStagingRoot(root), `.copy.999999999.${randomUUID()}.tmp`, 'source'), { recursive: true });
  // The store link stands in for the bare id here; the other tests pass the id alone.
  const views = await Promise.all(ids.map((id) => install(`https://chromewebstore.google.com/detail/x/${id}?hl=en`)));
  expect(views).toMatchObject([
    { id: consent, name: 'Autoconsent', popupPath: 'popup.html', injected: 'prepend-classic', boxes: ['box:a'] },
    { id: recorder, name: 'Video Capture', optionsPath: 'options.html', missingCapabilities: ['tabCapture'] },
    { id: remote, name: 'Playwriter', injected: 'module-bootstrap', iconDataUrl: expect.stringMatching(/^data:image/) },
  ]);
  expect(
    extensions
      .list()
      .map(({ id }) => id)
      .toSorted(),
  ).toEqual(ids.toSorted());
  // Three installs start together, yet two is the most that may run at once, and it has to be
  // reached.
  expect(store.load.most).toBe(2);
  // This covers the abandoned copy made above as well as what these three installs used.
  expect(leftovers()).toEqual([]);
  // The third install cannot start at once, so it has to report that it is queued before anything
  // else.
  const phases = progress()
    .filter(({ installId }) => installId === 'i3')
    .map(({ phase }) => phase);
  expect([phases[0], phases.at(-1)]).toEqual(['queued', 'done']);
  // Chrome derives the id of an unpacked extension from this key, so the copy needs one to keep
  // its store id.
  const manifest = JSON.parse(readFileSync(source(remote, 'manifest.json'), 'utf8')) as { key: string };
  expect(manifest.key.length).toBeGreaterThan(100);

  // A choice of the user, set here to see that the repair below keeps it.
  await extensions.settings.update(recorder, { blockedHosts: ['bank.example'] });
  rmSync(source(recorder, 'options.html'));
  const openOptions = () => extensions.updates.ensureExtensionPagesAvailable(recorder, 'options');
  // The false size makes the repair fail. The next opening has to try again, so a failure must not
  // count as the one repair that is allowed.
  store.release(recorder).declared = { size: 1 };
  await expect(openOptions()).rejects.toThrow();
  store.release(recorder).declared = {};
  await openOptions();
  expect(existsSync(source(recorder, 'options.html'))).toBe(true);
  expect(extensions.registry.get(recorder)?.blockedHosts).toEqual(['bank.example']);
});

test('a package that is not whole, not its publisher’s or not credible is refused, and the old version stays', async () => {
  const { store, extensions, browser, install, source, leftovers, runtime } = await setUp();
  // The version is fixed so that the 2.0 published later is newer.
  const id = await store.publish('consent', REAL_EXTENSIONS.consent, (manifest) => (manifest.version = '1.0'));
  const foreign = await store.publish('recorder', REAL_EXTENSIONS.recorder);
  await install(id);
  const before = readFileSync(source(id, 'manifest.json'), 'utf8');
  // Both choices have to survive the update to 2.0 at the end.
  await extensions.settings.update(id, { pinned: true, blockedHosts: ['bank.example'] });

  // The new version also wants the history, which makes it wait for agreement. The flat call copes
  // with a manifest that lists no permissions.
  await store.publish('consent', REAL_EXTENSIONS.consent, (manifest) => {
    manifest.version = '2.0';
    manifest.permissions = [manifest.permissions ?? [], 'history'].flat();
  });
  const { bytes } = store.release(id);
  const damaged = Buffer.from(bytes);
  // Flips the lowest bit of the middle byte, 0x40 to 0x41 for example. The length stays the same,
  // so the size cannot give the damage away.
  damaged[bytes.length >> 1] = (damaged[bytes.length >> 1] ?? 0) ^ 1;
  // Each attempt expects its own message, which shows which check refused it. The last three
  // replace the whole declaration, so only one false claim stands at a time. They make no new
  // offer, so the 3.0 mismatch remains, and the hash and size have to be refused before the
  // version is compared.
  const attempts: [() => void, string][] = [
    [() => store.offer(id, damaged, '2.0'), 'The package is damaged, or was changed after its publisher signed it'],
    [
      () => store.offer(id, store.release(foreign).bytes, '2.0'),
      'The package is signed by a different publisher than the id it was fetched for',
    ],
    [() => store.offer(id, bytes, '3.0'), 'The downloaded package did not match the Web Store update'],
    [
      () => (store.release(id).declared = { hash: 'ab'.repeat(32) }),
      'The downloaded package did not match the hash the Web Store declared',
    ],
    [() => (store.release(id).declared = { size: 999_999_999 }), 'That package is larger than an extension can be'],
    [
      () => (store.release(id).declared = { size: bytes.length + 1 }),
      'The downloaded package was shorter than the Web Store said it would be',
    ],
  ];
  // After each refusal the installed manifest has to be the same text as before, not merely the
  // same version.
  for (const [tamper, message] of attempts) {
    tamper();
    await expect(extensions.updates.updateFromWebStore(id)).rejects.toThrow(message);
    expect(readFileSync(source(id, 'manifest.json'), 'utf8')).toBe(before);
  }
  expect(leftovers()).toEqual([]);
  expect(extensions.registry.get(id)?.version).toBe('1.0');

  store.offer(id, bytes, '2.0');
  // Fails one lookup only. It is the only extension installed, so the whole check has nothing else
  // to report, and it still resolves with text instead of rejecting.
  const away = vi.spyOn(extensions.environment.store, 'update').mockRejectedValueOnce(new Error('No answer'));
  expect(await extensions.updates.checkForUpdates()).toMatch(/ could not be looked up\. No answer$/);
  away.mockRestore();
  // Null means that no lookup failed, not that nothing is newer: the next line finds 2.0 on offer.
  expect(await extensions.updates.checkForUpdates()).toBeNull();
  expect(extensions.list().find((each) => each.id === id)?.updateAvailableVersion).toBe('2.0');
  // The install and the settings have called it already, so only calls from the update may count
  // below.
  runtime.reconcileLiveJars.mockClear();
  const updateAsks = ['Read and change the history'];
  // No agreement is passed, so this resolves with the old version and the lines to agree to.
  expect(await extensions.updates.updateFromWebStore(id)).toMatchObject({ version: '1.0', updateAsks });
  expect(extensions.list()).toMatchObject([{ version: '1.0', updateAsks }]);
  // The same lines come back as agreed, so the version goes in, and the offer and its questions
  // disappear.
  expect(await extensions.updates.updateFromWebStore(id, { agreed: updateAsks })).toMatchObject({
    updateAsks: [],
    version: '2.0',
    pinned: true,
    blockedHosts: ['bank.example'],
    updateAvailableVersion: null,
  });
  expect(runtime.reconcileLiveJars).toHaveBeenCalled();
  // It has run there once.
  mkdirSync(join(browser.environment.profilesFolder, 'box-former'), { recursive: true });
  await extensions.installation.uninstall(id);
  expect([existsSync(source(id)), extensions.list()]).toEqual([false, []]);
  // The extension was installed in box:a only, so its data in box-former is found through the
  // profile folder on disk.
  expect(browser.web.session('box-former').extensions).toMatchObject({ erased: [id] });
});

test('who installs an extension in one more place keeps it in the others, and off the sites that it must not see', async () => {
  const { store, extensions, install } = await setUp();
  const id = await store.publish('consent', REAL_EXTENSIONS.consent);
  const { installedAt } = await install(id);
  const chosen = { pinned: true, blockedHosts: ['bank.example'], allowedHosts: [] };
  await extensions.settings.update(id, chosen);
  // The extension is on, so the new box joins the old: box:a and box:b. The time of the first
  // install stays.
  const again = await install(id, 'webstore', ['box:b']);
  expect(again).toMatchObject({ ...chosen, boxes: ['box:a', 'box:b'], installedAt });
  // Where it was switched off, nobody has asked for it again.
  await extensions.settings.update(id, { enabled: false });
  // Starting from off, the new box replaces the list: box:a and box:b become box:c alone, and the
  // extension is on again. The pin and the blocked sites stay.
  const inOne = await install(id, 'webstore', ['box:c']);
  expect(inOne).toMatchObject({ ...chosen, enabled: true, boxes: ['box:c'] });
});

test('a folder is copied without what links to elsewhere, and refused where that cannot work', async () => {
  const { folder, root, extensions, install, source } = await setUp();
  const own = join(folder, 'own');
  mkdirSync(own);
  // Points outside the folder, so following it would copy files that are not part of the
  // extension.
  symlinkSync('/etc', join(own, 'link'));
  writeFileSync(
    join(own, 'manifest.json'),
    '{"manifest_version":3,"name":"Own","action":{"default_popup":"gone.html"}}',
  );
  const hidden = 'tdl-original-manifest.json';
  // This one asks for all sites while the real manifest asks for none, so mixing them up would
  // matter.
  writeFileSync(join(own, hidden), '{"manifest_version":3,"name":"Own","host_permissions":["<all_urls>"]}');
  const view = await install(own, 'folder');
  // It would be loaded in place of the one whose permissions are shown.
  expect(existsSync(source(view.id, hidden))).toBe(false);
  expect(view).toMatchObject({ name: 'Own', popupPath: null, injected: 'none', source: 'folder' });
  expect(view.warnings).toEqual([
    '1 symbolic links in the folder were skipped',
    'Its popup page is missing from the package, so it has no popup to open.',
  ]);
  // The declared popup file does not exist, which leaves no button to pin.
  await expect(extensions.settings.update(view.id, { pinned: true })).rejects.toThrow('declares no popup');

  // An action without a popup still counts as a button, so this one can be pinned, unlike the
  // folder above.
  const clicker = join(folder, 'clicker');
  mkdirSync(clicker);
  writeFileSync(
    join(clicker, 'manifest.json'),
    '{"manifest_version":3,"name":"Clicker","action":{},"options_page":"options.html"}',
  );
  const { id, hasButton } = await install(clicker, 'folder');
  expect(hasButton).toBe(true);
  expect(await extensions.settings.update(id, { pinned: true })).toMatchObject({ pinned: true });

  const old = join(folder, 'old');
  cpSync(own, old, { recursive: true, filter: (path) => !path.endsWith('link') });
  writeFileSync(join(old, 'manifest.json'), '{"manifest_version":2,"name":"Old"}');
  // With a manifest here, the store folder can only be refused for being the store, not for
  // lacking one.
  writeFileSync(join(root, 'manifest.json'), '{}');
  // Each path is wrong in one way, and its message shows which check caught it. The last key is
  // itself the path, the bare word relative.
  const refused = {
    [old]: 'Old is a Manifest V2 extension, which this browser no longer runs',
    [root]: "That folder holds the app's own extension store",
    [join(root, 'browser/extensions')]: "That folder is inside the app's own extension store",
    [join(old, 'manifest.json')]: 'That is not a folder',
    [folder]: 'That folder is not an extension: it has no manifest.json',
    relative: 'An extension folder has to be given as an absolute path',
  };
  for (const [path, message] of Object.entries(refused)) await expect(install(path, 'folder')).rejects.toThrow(message);
  await expect(install('no id')).rejects.toThrow('That is not a Chrome Web Store id or link');

  const record = extensions.registry.get(id);
  // Two extensions are installed, so free runs from 38 down to 1 and fills the registry to 40. Its
  // low four bits and the rest give two letters, repeated to 32 characters: 38 gives g and c. No
  // two values share a pair, so no record overwrites another.
  for (let free = 40 - extensions.list().length; record && free > 0; free -= 1)
    await extensions.registry.upsert({
      ...record,
      id: String.fromCodePoint(97 + (free % 16), 97 + (free >> 4)).repeat(16),
    });
  // The folder was refused above for Manifest V2. Now it is valid, so only the full registry can
  // refuse it as the forty-first.
  writeFileSync(join(old, 'manifest.json'), '{"manifest_version":3,"name":"One more"}');
  await expect(install(old, 'folder')).rejects.toThrow('There is room for 40 extensions');
});
