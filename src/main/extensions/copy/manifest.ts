/*
 * Turns an extension's manifest.json into checked values for the rest of the app, and takes
 * permissions out of it. Most fields of a wrong type become a default, an empty list or null,
 * whereas an unreadable file or a missing name throws. `readManifestRecord` gathers the results of
 * small readers that work on the parsed object alone; icon and page paths go through `pathInCopy`
 * before a file is touched. `stripUnknownPermissions` changes the object it is given, so its
 * caller has to write the manifest afterwards.
 */
import { readdir, readFile, stat } from 'node:fs/promises';
import { extname, join, resolve } from 'node:path';
import {
  IMPLEMENTED_EXTENSION_PERMISSIONS,
  RUNTIME_UNKNOWN_EXTENSION_PERMISSIONS,
} from '../../../lib/extensions/permissions.ts';
import type { ExtensionRuleResource } from '../../../lib/types/extension.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { textsIn } from '../../../lib/wire-readers.ts';
import { isInside } from '../../base/contained-path.ts';
import { atomicWrite } from '../../base/stored-files.ts';
import { extensionIdFromManifestKey } from '../packages/extension-key.ts';

export const MANIFEST_FILE = 'manifest.json';
/**
 * Reading and stripping both go through these keys, so they cover the same lists.
 */
const PERMISSION_KEYS = ['permissions', 'optional_permissions'];
const MAX_ICON_BYTES = 1024 * 1024;
const ICON_MIME_TYPES: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.bmp': 'image/bmp',
  '.ico': 'image/x-icon',
  '.svg': 'image/svg+xml',
};
const PLACEHOLDER = /^__MSG_(.+)__$/;

export interface ExtensionBackground {
  serviceWorker: string | null;
  isModule: boolean;
}

export interface ExtensionManifestRecord {
  manifestVersion: number;
  name: string;
  version: string;
  description: string;
  popupPath: string | null;
  optionsPath: string | null;
  hasButton: boolean;
  declaredPermissions: string[];
  ruleResources: ExtensionRuleResource[];
  key: string | null;
}

/**
 * What can be shown of an extension: the ID computed from the key stands in for the key itself.
 */
export type ExtensionSourceSummary = Omit<ExtensionManifestRecord, 'key'> & { id: string | null };

/** A path that an extension names, made absolute; null when it leads out of the copy. */
export function pathInCopy(folder: string, path: string): string | null {
  // Leading slashes go first, because `resolve` would take `/js/w.js` as a path from the root of
  // the disk.
  const target = resolve(folder, path.replace(/^\/+/, ''));
  // The folder itself is refused too, so an empty path or `/` gives null.
  return !path.includes('\0') && target !== resolve(folder) && isInside(folder, target) ? target : null;
}

export async function readManifestObject(folder: string): Promise<UnknownRecord> {
  try {
    // `JSON.parse` rejects a byte order mark, so it is cut off first.
    const manifest: unknown = JSON.parse((await readFile(join(folder, MANIFEST_FILE), 'utf8')).replace(/^\uFEFF/, ''));
    // Valid JSON that is no object becomes an empty manifest, which `readManifestRecord` then
    // refuses for want of a name.
    return isRecord(manifest) ? manifest : {};
  } catch (cause) {
    throw new Error('The extension has no readable manifest.json', { cause });
  }
}

export const writeManifest = (folder: string, manifest: UnknownRecord): Promise<void> =>
  atomicWrite(join(folder, MANIFEST_FILE), `${JSON.stringify(manifest, null, 2)}\n`);

/** The text to show for a name or description, which may stand in the copy's message catalogues. */
export async function resolveManifestText(folder: string, manifest: UnknownRecord, value: unknown): Promise<string> {
  if (typeof value !== 'string') return '';
  // For `__MSG_name__` the key is `name`; a text without the placeholder has none and is returned
  // as it stands.
  const key = PLACEHOLDER.exec(value)?.[1];
  const locales = key === undefined ? [] : await readdir(join(folder, '_locales')).catch((): string[] => []);
  const preferred = [manifest['default_locale'], 'en', 'en_US'].filter((locale) => typeof locale === 'string');
  // The default locale comes first, then English, then whatever else is there; the set drops
  // repeats and keeps the first place.
  for (const locale of new Set([...preferred, ...locales])) {
    // A locale is used only if the listing of `_locales` has it, so a `default_locale` such as
    // `../../elsewhere` never becomes part of a path. An empty message moves on to the next
    // locale.
    const message = locales.includes(locale) && key ? await readMessage(folder, locale, key) : undefined;
    if (message) return message;
  }
  return value;
}

async function readMessage(folder: string, locale: string, key: string): Promise<string | undefined> {
  try {
    const catalogue: unknown = JSON.parse(await readFile(join(folder, '_locales', locale, 'messages.json'), 'utf8'));
    // `hasOwn` keeps a key such as `constructor` from finding something inherited.
    const entry = isRecord(catalogue) && Object.hasOwn(catalogue, key) ? catalogue[key] : undefined;
    return isRecord(entry) && typeof entry['message'] === 'string' ? entry['message'] : undefined;
  } catch {
    // A missing or broken catalogue counts as one without the key, so the search goes on.
    return undefined;
  }
}

export async function readManifestRecord(folder: string): Promise<ExtensionManifestRecord> {
  const manifest = await readManifestObject(folder);
  const { name, version, description, key, manifest_version: manifestVersion } = manifest;
  if (typeof name !== 'string' || name === '') throw new Error('The extension manifest declares no name');
  return {
    manifestVersion: typeof manifestVersion === 'number' ? manifestVersion : 3,
    name: await resolveManifestText(folder, manifest, name),
    version: typeof version === 'string' ? version : '0',
    description: await resolveManifestText(folder, manifest, description),
    popupPath: popupPathOf(manifest),
    optionsPath: optionsPathOf(manifest),
    hasButton: hasButton(manifest),
    declaredPermissions: [...new Set([...declaredPermissionsOf(manifest), ...sitesOf(manifest)])],
    ruleResources: ruleResourcesOf(manifest),
    key: typeof key === 'string' ? key : null,
  };
}

export function summariseExtensionSource({ key, ...shown }: ExtensionManifestRecord): ExtensionSourceSummary {
  return { id: extensionIdFromManifestKey(key), ...shown };
}

export const declaredPermissionsOf = (manifest: UnknownRecord): string[] => [
  ...new Set(PERMISSION_KEYS.flatMap((key) => textsIn(manifest[key]))),
];

/** Where it may act, and where its code runs by itself. */
function sitesOf(manifest: UnknownRecord): string[] {
  // Entries that are no objects count as scripts without patterns.
  const scripts = Array.isArray(manifest['content_scripts']) ? manifest['content_scripts'] : [];
  return [
    ...textsIn(manifest['host_permissions']),
    ...scripts.flatMap((script) => textsIn(recordOf(script)['matches'])),
  ];
}

export const popupPathOf = (manifest: UnknownRecord): string | null =>
  pagePath(recordOf(manifest['action'])['default_popup']);

export const hasButton = (manifest: UnknownRecord): boolean => isRecord(manifest['action']);

/**
 * `pagePath` gives null for an empty path, so an `options_page` of `//` still falls through to
 * `options_ui`.
 */
export const optionsPathOf = (manifest: UnknownRecord): string | null =>
  pagePath(manifest['options_page']) ?? pagePath(recordOf(manifest['options_ui'])['page']);

/**
 * An empty worker name counts as none. Injection and stripping both look at a null `serviceWorker`
 * to leave the extension alone.
 */
export function backgroundOf(manifest: UnknownRecord): ExtensionBackground {
  const { service_worker: worker, type } = recordOf(manifest['background']);
  return {
    serviceWorker: typeof worker === 'string' && worker !== '' ? worker : null,
    isModule: type === 'module',
  };
}

export function ruleResourcesOf(manifest: UnknownRecord): ExtensionRuleResource[] {
  const resources = recordOf(manifest['declarative_net_request'])['rule_resources'];
  // Rule sets without an ID are dropped, and anything but a literal true means disabled.
  return (Array.isArray(resources) ? resources : [])
    .map(recordOf)
    .flatMap(({ id, enabled }) => (typeof id === 'string' && id !== '' ? [{ id, enabled: enabled === true }] : []));
}

/** The best of the icons, as a `data:` address. */
export async function readManifestIconDataUrl(folder: string, manifest: UnknownRecord): Promise<string | null> {
  // Largest first, so 128 is tried before 48; names that are not numbers are left out.
  const icons = Object.entries(recordOf(manifest['icons']))
    .map(([size, path]) => ({ size: Number(size), path }))
    .filter(({ size }) => Number.isFinite(size))
    .toSorted((one, other) => other.size - one.size)
    .map(({ path }) => path);
  const button = recordOf(manifest['action'])['default_icon'];
  // The button's icons come after the manifest's own, and the first one that can be read wins.
  for (const path of [...icons, ...(typeof button === 'string' ? [button] : Object.values(recordOf(button)))]) {
    const icon = typeof path === 'string' ? await readIconDataUrl(folder, path) : null;
    if (icon) return icon;
  }
  return null;
}

/** One of the copy's pictures as a `data:` address; null when there is none of a known kind and size. */
export async function readIconDataUrl(folder: string, path: string): Promise<string | null> {
  // The kind is judged by the file's ending alone; an unknown one gives null before the disk is
  // touched.
  const type = ICON_MIME_TYPES[extname(path).toLowerCase()];
  const file = type && pathInCopy(folder, path);
  if (!file) return null;
  try {
    const { size } = await stat(file);
    // The size is checked before reading, so an oversized file is never loaded. Exactly 1,048,576
    // bytes still pass.
    if (size === 0 || size > MAX_ICON_BYTES) return null;
    return `data:${type};base64,${(await readFile(file)).toString('base64')}`;
  } catch {
    return null;
  }
}

/** For the address of an icon that a worker has set: its path in the copy. */
export function actionIconRelativePath(address: string, extensionId: string): string | null {
  const own = `chrome-extension://${extensionId}/`;
  // A full address must be the extension's own; without a scheme it is taken as a path in the
  // copy.
  if (!address.startsWith(own) && !address.startsWith('/') && address.includes('://')) return null;
  // Query and fragment are cut before decoding, so an escaped `%3F` stays part of the file name.
  // `/icons/on%20air.png?x` gives `icons/on air.png`.
  const [path = ''] = (address.startsWith(own) ? address.slice(own.length) : address.replace(/^\/+/, '')).split(/[?#]/);
  try {
    // A broken escape throws and ends as null, and so does an empty path.
    return decodeURIComponent(path) || null;
  } catch {
    return null;
  }
}

/** Without its query and fragment. */
export async function extensionPageFileExists(folder: string, page: string): Promise<boolean> {
  // The slash in front has the page read as a path even if it contains `://`, so the empty ID
  // plays no part.
  const path = actionIconRelativePath(`/${page}`, '');
  const file = path === null ? null : pathInCopy(folder, path);
  const found = file === null ? undefined : await stat(file).catch(() => undefined);
  return found?.isFile() === true;
}

/**
 * Takes out the permissions whose interfaces the engine is not to answer. Answers their names. An extension without a
 * background keeps them, since nothing of the app takes their place there.
 */
export function stripUnknownPermissions(manifest: UnknownRecord): string[] {
  if (backgroundOf(manifest).serviceWorker === null) return [];
  const removed = new Set<string>();
  for (const key of PERMISSION_KEYS) {
    const names = textsIn(manifest[key]);
    // A name in both sets stays: being implemented outweighs being unknown to the runtime.
    const kept = names.filter(
      (name) => IMPLEMENTED_EXTENSION_PERMISSIONS.has(name) || !RUNTIME_UNKNOWN_EXTENSION_PERMISSIONS.has(name),
    );
    // An unchanged list is not assigned again, so a value that is no list also keeps its form.
    if (kept.length === names.length) continue;
    for (const name of names) if (!kept.includes(name)) removed.add(name);
    manifest[key] = kept;
  }
  return [...removed];
}

export async function stripInstalledManifestPermissions(folder: string): Promise<string[]> {
  const manifest = await readManifestObject(folder);
  const removed = stripUnknownPermissions(manifest);
  // The file is rewritten only if something was removed; otherwise its bytes, and with them the
  // copy's fingerprint, stay the same.
  if (removed.length > 0) await writeManifest(folder, manifest);
  return removed;
}

/**
 * Lets the readers above take fields from a value of any shape: a missing or wrong one reads as an
 * empty object.
 */
const recordOf = (value: unknown): UnknownRecord => (isRecord(value) ? value : {});

const pagePath = (value: unknown): string | null =>
  typeof value === 'string' ? value.replace(/^\/+/, '') || null : null;
