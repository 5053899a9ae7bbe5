import { readdir, readFile, stat, writeFile } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { DECLARED_PERMISSIONS_KEY } from '../../../lib/extensions/compatibility.ts';
import type { ExtensionInjection } from '../../../lib/types/extension.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { atomicWrite } from '../../base/stored-files.ts';
import { backgroundOf, declaredPermissionsOf, pathInCopy } from './manifest.ts';

/** Holds the code that runs before the extension's own. */
export const COMPAT_PREAMBLE_FILE_NAME = 'tdl-compat-preamble.js';
const COMPAT_BOOTSTRAP_FILE_NAME = 'tdl-compat-bootstrap.js';
/** A page without a window, through which the app reaches the extension. */
export const COMPAT_BRIDGE_PAGE_FILE_NAME = 'tdl-compat-bridge.html';
const COMPAT_BRIDGE_SCRIPT_FILE_NAME = 'tdl-compat-bridge.js';
const GENERATED_FILE_BANNER = '// Written by Reroruv when this extension was installed.';
const PREAMBLE_START_MARKER = '/* reroruv compatibility: start */';
const PREAMBLE_END_MARKER = '/* reroruv compatibility: end */';
const PAGE_SCRIPT = `<script src="/${COMPAT_PREAMBLE_FILE_NAME}"></script>`;
const BRIDGE_PAGE = `<!doctype html>\n<meta charset="utf-8">\n<script src="${COMPAT_BRIDGE_SCRIPT_FILE_NAME}"></script>\n`;

/** What the app adds to every extension. */
export interface CompatibilityCode {
  readonly preamble: string;
  readonly bridge: string;
}

export type InjectionRefresh = 'none' | 'current' | 'rewritten' | 'unknown';

/** Has the compatibility code run before the extension's own, in its background and in its pages. The caller writes the manifest. */
export async function injectCompatibilityPreamble(
  folder: string,
  manifest: UnknownRecord,
  code: CompatibilityCode,
): Promise<{ injection: ExtensionInjection; entry: string | null }> {
  const { serviceWorker, isModule } = backgroundOf(manifest);
  if (serviceWorker === null) return { injection: 'none', entry: null };
  const entry = await entryInCopy(folder, serviceWorker);
  if (entry === null)
    throw new Error(`The extension declares a background worker that is not in the package (${serviceWorker})`);
  manifest[DECLARED_PERMISSIONS_KEY] = declaredPermissionsOf(manifest);
  await addToPages(folder, manifest);
  await writeBridgeFiles(folder, code);
  const preamble = prependedPreamble(code);
  if (isModule) {
    await atomicWrite(join(folder, COMPAT_PREAMBLE_FILE_NAME), preamble);
    const imports = [COMPAT_PREAMBLE_FILE_NAME, entry].map((file) => `import ${JSON.stringify(`./${file}`)}\n`);
    await atomicWrite(join(folder, COMPAT_BOOTSTRAP_FILE_NAME), `${GENERATED_FILE_BANNER}\n${imports.join('')}`);
    if (isRecord(manifest['background'])) manifest['background']['service_worker'] = COMPAT_BOOTSTRAP_FILE_NAME;
    return { injection: 'module-bootstrap', entry };
  }
  const own = await readFile(join(folder, entry), 'utf8');
  if (!own.startsWith(PREAMBLE_START_MARKER)) await writePrepended(folder, entry, preamble, own);
  return { injection: 'prepend-classic', entry };
}

/** Brings a copy that an older version of the app made up to date. Only for one that runs nowhere. */
export async function ensureInjectionCurrent(
  folder: string,
  manifest: UnknownRecord,
  code: CompatibilityCode,
): Promise<InjectionRefresh> {
  const { serviceWorker } = backgroundOf(manifest);
  if (serviceWorker === null) return 'none';
  await writeBridgeFiles(folder, code);
  const preamble = prependedPreamble(code);
  const sidecar = await readFile(join(folder, COMPAT_PREAMBLE_FILE_NAME), 'utf8').catch(() => undefined);
  if (sidecar === preamble) return 'current';
  if (serviceWorker === COMPAT_BOOTSTRAP_FILE_NAME) {
    if (sidecar === undefined) return 'unknown';
    await atomicWrite(join(folder, COMPAT_PREAMBLE_FILE_NAME), preamble);
    return 'rewritten';
  }
  const entry = await entryInCopy(folder, serviceWorker);
  const text = entry === null ? '' : await readFile(join(folder, entry), 'utf8');
  if (entry === null || !text.startsWith(PREAMBLE_START_MARKER)) return 'none';
  const end = sidecar !== undefined && text.startsWith(sidecar) ? sidecar.length : preambleBlockEnd(text);
  const own = end === null ? '' : text.slice(end);
  if (own === '') return 'unknown';
  await writePrepended(folder, entry, preamble, own);
  return 'rewritten';
}

/** Where the extension's own code begins, in a file that begins with the app's. */
export function preambleBlockEnd(text: string): number | null {
  const marker = text.indexOf(PREAMBLE_END_MARKER);
  if (marker < 0) return null;
  const end = text.indexOf('\n', marker);
  return end < 0 ? text.length : end + 1;
}

async function writeBridgeFiles(folder: string, { bridge }: CompatibilityCode): Promise<void> {
  await atomicWrite(join(folder, COMPAT_BRIDGE_PAGE_FILE_NAME), BRIDGE_PAGE);
  await atomicWrite(join(folder, COMPAT_BRIDGE_SCRIPT_FILE_NAME), `${GENERATED_FILE_BANNER}\n${bridge}\n`);
}

/**
 * Before any script that a page names itself. Its other bytes stay as they are, whatever they stand for, and so do pieces of
 * markup that the extension puts into pages.
 */
async function addToPages(folder: string, manifest: UnknownRecord): Promise<void> {
  const named = JSON.stringify({ ...manifest, web_accessible_resources: [] });
  const files = await readdir(folder, { recursive: true, withFileTypes: true });
  for (const { name, parentPath } of files.filter((file) => file.isFile() && /\.html?$/i.test(file.name))) {
    const path = join(parentPath, name);
    const text = await readFile(path, 'latin1');
    const isPage = /<(!doctype|html|head|body)\b/i.test(text) || named.includes(name);
    if (!isPage || text.includes(PAGE_SCRIPT)) continue;
    const start = /<head(?:\s[^>]*)?>/i.exec(text) ?? /<!doctype[^>]*>/i.exec(text);
    const place = start ? start.index + start[0].length : 0;
    await writeFile(path, text.slice(0, place) + PAGE_SCRIPT + text.slice(place), 'latin1');
  }
}

async function writePrepended(folder: string, entry: string, preamble: string, own: string): Promise<void> {
  await atomicWrite(join(folder, entry), preamble + own);
  await atomicWrite(join(folder, COMPAT_PREAMBLE_FILE_NAME), preamble);
}

const prependedPreamble = ({ preamble }: CompatibilityCode): string =>
  `${PREAMBLE_START_MARKER}\n${preamble}\n;${PREAMBLE_END_MARKER}\n`;

/** A background file's path below the copy, with slashes; null when there is no such file. */
async function entryInCopy(folder: string, declared: string): Promise<string | null> {
  const path = pathInCopy(folder, declared);
  const found = path === null ? undefined : await stat(path).catch(() => undefined);
  return path !== null && found?.isFile() ? relative(folder, path).replaceAll(sep, '/') : null;
}
