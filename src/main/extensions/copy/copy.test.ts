/*
 * Tests how an extension package becomes a copy on disk: unpacking, reading the manifest,
 * stripping permissions, and adding and renewing the app's code. The tests work on real temporary
 * folders made by `makeCopy`, and compare file contents afterwards. The last one runs as a
 * sequence, in which each step starts from the files that the step before it left behind.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { writeZip } from '../../base/zip.ts';
import { ensureInjectionCurrent, injectCompatibilityPreamble } from './compatibility.ts';
import { hashExtensionDirectory } from './fingerprint.ts';
import {
  actionIconRelativePath,
  extensionPageFileExists,
  readManifestIconDataUrl,
  readManifestObject,
  readManifestRecord,
  stripUnknownPermissions,
  writeManifest,
} from './manifest.ts';
import { extractZipToDirectory, safeRelativeEntryPath } from './unpack.ts';

const ID = 'cjpalhdlnbpafiamejdnhcphjbkeiagm';

/**
 * Writes the given files, keyed by path, into a fresh temporary folder, creating folders in
 * between. The folder is removed when the running test ends, so this must be called from within a
 * test.
 */
function makeCopy(files: Record<string, string>): string {
  const folder = mkdtempSync(join(tmpdir(), 'reroruv-copy-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), text);
  }
  return folder;
}

test('an entry of a package lands inside its folder or nowhere', async () => {
  // Each path stands beside its expected result. Leading slashes and `./` are dropped and
  // backslashes turned, while drive letters, dot segments and empty segments inside refuse the
  // entry. `_metadata` is refused as a top folder, but not as a name further down.
  const paths = {
    './a/b.js': 'a/b.js',
    '//a.js': 'a.js',
    'a\\b.js': 'a/b.js',
    'C:/a.js': null,
    'a/../../b.js': null,
    'a/./b.js': null,
    'a//b.js': null,
    'a/': null,
    '_metadata/x': null,
    'a/_metadata': 'a/_metadata',
    '__MACOSX/a': null,
    'a\0b': null,
  };
  expect(Object.keys(paths).map(safeRelativeEntryPath)).toEqual(Object.values(paths));

  const folder = makeCopy({});
  const zip = writeZip([
    ['manifest.json', '{}'],
    ['../outside.js', 'x'],
    ['link', '/etc/passwd'],
    ['deep/er/file.js', 'y'],
  ]);
  // The directory entry of the link gets the file mode of one.
  const place = zip.lastIndexOf('link') - 46;
  // The name follows a central directory header of 46 bytes. The upper half of its external
  // attributes, at byte 40, holds the Unix mode, and 0o120000 marks a symbolic link.
  zip.writeUInt16LE(0o120777, place + 40);
  const counts: number[] = [];
  // Two of the four entries are written, the manifest and the deep file; the callback hears the
  // running count after each.
  expect(await extractZipToDirectory(zip, folder, (count) => counts.push(count))).toBe(2);
  expect(counts).toEqual([1, 2]);
  expect(readFileSync(join(folder, 'deep/er/file.js'), 'utf8')).toBe('y');
  expect(() => readFileSync(join(folder, 'link'))).toThrow('ENOENT');
  expect(() => readFileSync(join(folder, '../outside.js'))).toThrow('ENOENT');

  // It says that it unpacks to gigabytes.
  const bomb = writeZip([['a', 'a'.repeat(1_000)]]);
  // Searching back from before the 22-byte end record finds the name in the central directory, and
  // byte 24 of its header holds the unpacked size. It now claims 4,026,531,840 bytes instead of
  // 1,000.
  bomb.writeUInt32LE(0xf000_0000, bomb.lastIndexOf('a', bomb.length - 22) - 46 + 24);
  await expect(extractZipToDirectory(bomb, folder)).rejects.toThrow('unpacks to more than may be read');
});

test('a manifest tells what people see of an extension', async () => {
  const folder = makeCopy({
    'manifest.json': JSON.stringify({
      name: '__MSG_name__',
      description: '__MSG_Name__',
      version: '2.1',
      manifest_version: '3',
      default_locale: '../../elsewhere',
      options_page: '//',
      options_ui: { page: '/options.html' },
      action: { default_popup: 'popup.html?from=bar' },
      permissions: ['cookies', 7, 'cookies'],
      optional_permissions: ['history'],
      icons: { 16: 'small.png', 48: '/../outside.png', 128: 'large.webp', x: 'none.png' },
      declarative_net_request: { rule_resources: [{ id: 'ads', enabled: true }, { enabled: true }] },
      background: { service_worker: 'worker.js', type: 'module' },
    }),
    '_locales/fr/messages.json': '{"name":{"message":"Bloqueur"}}',
    '_locales/en/messages.json': '{"other":{"message":"no"}}',
    'popup.html': '',
    'small.png': 'S',
    'large.webp': 'L'.repeat(1024 * 1024 + 1),
  });
  // The version `'3'` is no number, so the default 3 applies. The default locale is not among the
  // folders and `en` lacks the key, so the name comes from `fr`. Keys are case-sensitive, which
  // leaves the description's placeholder standing. `'//'` is an empty page path, so `options_ui`
  // supplies the page.
  expect(await readManifestRecord(folder)).toEqual({
    manifestVersion: 3,
    name: 'Bloqueur',
    version: '2.1',
    description: '__MSG_Name__',
    popupPath: 'popup.html?from=bar',
    optionsPath: 'options.html',
    hasButton: true,
    declaredPermissions: ['cookies', 'history'],
    ruleResources: [{ id: 'ads', enabled: true }],
    key: null,
  });
  // The 128 icon is one byte over the limit, the 48 one leads out of the folder and `x` is no
  // size. What remains is `small.png`, whose single letter S is `Uw==` in base64.
  expect(await readManifestIconDataUrl(folder, await readManifestObject(folder))).toBe('data:image/png;base64,Uw==');
  expect(await extensionPageFileExists(folder, 'popup.html?from=bar')).toBe(true);
  expect(await extensionPageFileExists(folder, '../outside.html')).toBe(false);

  // Covers the extension's own address, rooted and relative paths, then another extension's
  // address, a web address and a broken percent escape, which give null.
  const icons = {
    [`chrome-extension://${ID}/icons/on%20air.png?x#y`]: 'icons/on air.png',
    '/a.png': 'a.png',
    'a.png': 'a.png',
    [`chrome-extension://${'a'.repeat(32)}/a.png`]: null,
    'https://example.com/a.png': null,
    '/%E0%A4%A': null,
  };
  expect(Object.keys(icons).map((address) => actionIconRelativePath(address, ID))).toEqual(Object.values(icons));
});

test('the engine gets none of the permissions that the app answers for, which it does beside a background', () => {
  const manifest = {
    permissions: ['contextMenus', 'downloads', 'storage', 'contextMenus'],
    optional_permissions: 'all',
  };
  const background = { service_worker: 'worker.js' };
  // Shares the permissions array with `manifest`. That does no harm, since stripping assigns a new
  // list instead of changing the old one.
  const replaced = { ...manifest, background };
  // Without a background nothing is taken out. With one, `contextMenus` is reported once though it
  // is listed twice, and `'all'`, being no list, stays as it is.
  expect([stripUnknownPermissions(manifest), stripUnknownPermissions(replaced)]).toEqual([[], ['contextMenus']]);
  expect(replaced).toEqual({ permissions: ['downloads', 'storage'], optional_permissions: 'all', background });
});

/**
 * The two differ in the preamble alone, so that is what decides between `current` and `rewritten`.
 */
const OLD = { preamble: 'old()', bridge: 'bridge()' };
const NEW = { preamble: 'fresh()', bridge: 'bridge()' };

test("the app's code comes before the extension's own, and is exchanged with the app", async () => {
  const classic = makeCopy({ 'w.js': 'own()' });
  const plain = { background: { service_worker: 'w.js' }, permissions: ['cookies'] };
  const added = { injection: 'prepend-classic', entry: 'w.js' };
  expect(await injectCompatibilityPreamble(classic, plain, OLD)).toEqual(added);
  // A second injection must recognise the start marker; otherwise `old()` would appear twice in
  // the worker.
  await injectCompatibilityPreamble(classic, plain, OLD);
  const text = () => readFileSync(join(classic, 'w.js'), 'utf8');
  expect(text().match(/old\(\)|own\(\)/g)).toEqual(['old()', 'own()']);
  expect(await ensureInjectionCurrent(classic, plain, OLD)).toBe('current');
  expect(await ensureInjectionCurrent(classic, plain, NEW)).toBe('rewritten');
  // Without the separate preamble file the old block can't be measured by its length, so its end
  // has to be found by the end marker.
  rmSync(join(classic, 'tdl-compat-preamble.js'));
  expect(await ensureInjectionCurrent(classic, plain, OLD)).toBe('rewritten');
  expect(text().match(/fresh\(\)|old\(\)|own\(\)/g)).toEqual(['old()', 'own()']);

  // The `ü` shows that the page's bytes survive being read and written as latin1, and the
  // attribute that a `<head>` with attributes is found.
  const page = '<!DOCTYPE html><html><head lang="ü"><script src="own.js"></script></head>';
  // Neither `row.html` nor `ask.html` has page markup. `ask.html` still counts as a page because
  // the manifest names it as the options page; `row.html` is named just as a web-accessible
  // resource and stays untouched.
  const folder = makeCopy({ 'js/w.js': 'own()', 'pages/a.html': page, 'row.html': '<li>', 'ask.html': '<p>' });
  const manifest = {
    options_page: 'ask.html',
    web_accessible_resources: [{ resources: ['row.html'] }],
    background: { service_worker: '/js/w.js', type: 'module' },
  };
  await injectCompatibilityPreamble(folder, manifest, OLD);
  await writeManifest(folder, manifest);
  expect(manifest.background.service_worker).toBe('tdl-compat-bootstrap.js');
  // The first line, a banner, is left out. The preamble's import must precede the worker's, since
  // modules run in the order of their imports.
  expect(readFileSync(join(folder, 'tdl-compat-bootstrap.js'), 'utf8').split('\n').slice(1)).toEqual([
    'import "./tdl-compat-preamble.js"',
    'import "./js/w.js"',
    '',
  ]);
  expect(readFileSync(join(folder, 'js/w.js'), 'utf8')).toBe('own()');
  expect(readFileSync(join(folder, 'pages/a.html'), 'utf8')).toBe(
    page.replace('<script', '<script src="/tdl-compat-preamble.js"></script><script'),
  );
  const markup = ['row.html', 'ask.html'].map((name) => readFileSync(join(folder, name), 'utf8'));
  expect(markup).toEqual(['<li>', '<script src="/tdl-compat-preamble.js"></script><p>']);
  // The separate preamble file is part of the hash, so renewing it changes the fingerprint
  // although the extension's own files stay the same.
  const before = await hashExtensionDirectory(folder);
  expect(await ensureInjectionCurrent(folder, manifest, NEW)).toBe('rewritten');
  expect(await hashExtensionDirectory(folder)).not.toBe(before);

  expect(await injectCompatibilityPreamble(folder, {}, OLD)).toEqual({ injection: 'none', entry: null });
  // One path names a missing file, the other leads out of the folder; both are refused with the
  // same message.
  for (const path of ['gone.js', '../w.js'])
    await expect(injectCompatibilityPreamble(folder, { background: { service_worker: path } }, OLD)).rejects.toThrow(
      `The extension declares a background worker that is not in the package (${path})`,
    );
});
