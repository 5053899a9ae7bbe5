/*
 * Checks untyped values about extensions and rebuilds them as typed inputs. Each validator copies
 * only the fields it knows, so extra keys are dropped. Install and update inputs are strict and
 * throw a TypeError on a bad field, while the menu inputs throw only where the menu could not be
 * built and otherwise fall back to defaults. The list parsers and small text helpers at the end
 * are shared between them.
 */
import { BOX_ID_PATTERN } from '../../../lib/browser/partitions.ts';
import { MAX_SITE_HOST_LENGTH } from '../../../lib/extensions/site-rules.ts';
import {
  type BrowserExtensionBarMenuInput,
  type BrowserExtensionMenuInput,
  EXTENSION_SOURCES,
  type ExtensionInstallInput,
  type ExtensionUpdatePatch,
} from '../../../lib/types/extension.ts';
import { isRecord, validateEntityId } from '../../../lib/validation.ts';

const MAX_INSTALL_VALUE_LENGTH = 4_096;
const MAX_JARS = 200;
const MAX_SITES = 200;
const MAX_ID_LENGTH = 64;
const MAX_NAME_LENGTH = 200;
const MAX_MENU_HOST_LENGTH = 260;
const MAX_VERB_LENGTH = 40;
const MAX_MENU_EXTENSIONS = 60;

export function validateExtensionInstallInput(value: unknown): ExtensionInstallInput {
  if (!isRecord(value)) throw new TypeError('Browser extension install input is invalid');
  const source = EXTENSION_SOURCES.find((each) => each === value['source']);
  if (!source) throw new TypeError('Browser extension install source must be webstore or folder');
  // A value that is not text becomes the empty one, so both are refused by the same check. The
  // length is measured after trimming.
  const text = typeof value['value'] === 'string' ? value['value'].trim() : '';
  if (text === '' || text.length > MAX_INSTALL_VALUE_LENGTH)
    throw new TypeError('Browser extension install value is invalid');
  return {
    installId: validateEntityId(value['installId'], 'Browser extension install ID'),
    source,
    value: text,
    boxes: value['boxes'] === undefined ? [] : parseJarList(value['boxes']),
  };
}

export function validateExtensionUpdatePatch(value: unknown): ExtensionUpdatePatch {
  if (!isRecord(value)) throw new TypeError('Browser extension update is invalid');
  const { enabled, boxes, pinned, blockedHosts, allowedHosts } = value;
  // Spreading false adds nothing, so a field that was not sent leaves no key behind. Null does
  // count as sent and is refused by the parsers.
  const patch: ExtensionUpdatePatch = {
    ...(enabled !== undefined && { enabled: flagOf(enabled, 'enabled') }),
    ...(boxes !== undefined && { boxes: parseJarList(boxes) }),
    ...(pinned !== undefined && { pinned: flagOf(pinned, 'pinned') }),
    ...(blockedHosts !== undefined && { blockedHosts: parseSiteHostList(blockedHosts) }),
    ...(allowedHosts !== undefined && { allowedHosts: parseSiteHostList(allowedHosts) }),
  };
  // Unknown fields never reach the patch, so an input with nothing but those ends here. An empty
  // list is a change: { boxes: [] } has one key and passes.
  if (Object.keys(patch).length === 0) throw new TypeError('Browser extension update changed nothing');
  return patch;
}

/** Boxes; the empty text is the own browser of the project that the page shows. */
export function parseJarList(value: unknown): string[] {
  if (!Array.isArray(value)) throw new TypeError('Browser extension jar list is invalid');
  // The set drops duplicates and keeps the order of first appearance.
  const jars = new Set<string>();
  for (const jar of value) {
    if (typeof jar !== 'string') throw new TypeError('Browser extension jar list is invalid');
    if (jar !== '' && !BOX_ID_PATTERN.test(jar)) throw new TypeError('Browser extension jar list names an invalid box');
    jars.add(jar);
    if (jar !== '' && jars.size > MAX_JARS) break;
  }
  return [...jars];
}

export function parseSiteHostList(value: unknown): string[] {
  if (!Array.isArray(value)) throw new TypeError('Browser extension site list is invalid');
  const hosts = new Set<string>();
  for (const entry of value) {
    if (typeof entry !== 'string') throw new TypeError('Browser extension site list is invalid');
    const host = entry.trim().toLowerCase();
    // A rule is a bare host: the slash and colon refuse schemes, paths and ports, so
    // "shop.example:80" throws. The length still includes a leading "*.".
    if (host === '' || host.length > MAX_SITE_HOST_LENGTH || /[\0/: ]/.test(host))
      throw new TypeError('Browser extension site is invalid');
    // "*.Shop.example " has become "*.shop.example" by now and is stored as "shop.example", the
    // same rule as the plain host. A lone "*" keeps its star and is refused below.
    const rule = host.replace(/^\*\./, '');
    // With such a pattern in its manifest, the engine would refuse the whole extension.
    if (rule.includes('*')) throw new TypeError('Browser extension site is invalid');
    // What is left of "*." is empty; it is passed over without an error.
    if (rule !== '') hosts.add(rule);
    if (hosts.size > MAX_SITES) break;
  }
  return [...hosts];
}

export function validateBrowserExtensionMenuInput(value: unknown): BrowserExtensionMenuInput {
  if (!isRecord(value)) throw new TypeError('Browser extension menu input is invalid');
  const { extensionId, extensionName, host } = value;
  if (!isText(extensionId, MAX_ID_LENGTH)) throw new TypeError('Browser extension menu extension ID is invalid');
  if (!isText(extensionName, MAX_NAME_LENGTH)) throw new TypeError('Browser extension menu extension name is invalid');
  // A flag tested with "=== true" is off when it is absent, one tested with "!== false" is on. So
  // a page that says nothing of sites, boxes or tabs gets a menu in which the extension runs. A
  // host that is empty or too long counts as no host and does not throw.
  return {
    extensionId,
    extensionName: nameOf(extensionName) ?? 'extension',
    enabled: value['enabled'] === true,
    pinned: value['pinned'] === true,
    pinCapReached: value['pinCapReached'] === true,
    hasPopup: value['hasPopup'] === true,
    hasOptions: value['hasOptions'] === true,
    host: isText(host, MAX_MENU_HOST_LENGTH) ? host : undefined,
    runsOnHost: value['runsOnHost'] !== false,
    runsInJar: value['runsInJar'] !== false,
    tabControl: value['tabControl'] === true,
    enabledInTab: value['enabledInTab'] !== false,
    tabScoped: value['tabScoped'] === true,
  };
}

export function validateBrowserExtensionBarMenuInput(value: unknown): BrowserExtensionBarMenuInput {
  if (!isRecord(value)) throw new TypeError('Browser extension bar menu input is invalid');
  const { extensions, offer, installDoors } = value;
  if (!Array.isArray(extensions)) throw new TypeError('Browser extension bar menu entries are invalid');
  return {
    extensions: extensions.slice(0, MAX_MENU_EXTENSIONS).flatMap((entry) => {
      // An entry without a usable id is left out, and the rest of the menu stays. The cut to 60
      // comes before this, so dropped entries are not made up for by later ones.
      if (!isRecord(entry) || !isText(entry['id'], MAX_ID_LENGTH)) return [];
      const { id, name, hasPopup, hasOptions } = entry;
      return [{ id, name: nameOf(name) ?? 'extension', hasPopup: hasPopup === true, hasOptions: hasOptions === true }];
    }),
    offer: isRecord(offer)
      ? { name: nameOf(offer['name']), installVerb: nameOf(offer['installVerb'], MAX_VERB_LENGTH) }
      : undefined,
    installDoors: installDoors === true,
  };
}

const isText = (value: unknown, maximum: number): value is string =>
  typeof value === 'string' && value !== '' && value.length <= maximum;

/**
 * Trims first and cuts then. Text of nothing but spaces becomes undefined, which lets callers put
 * their own word with "??".
 */
const nameOf = (value: unknown, maximum = MAX_NAME_LENGTH): string | undefined =>
  typeof value === 'string' ? value.trim().slice(0, maximum) || undefined : undefined;

/**
 * Takes only real booleans: 1 or "true" would throw, where the menu flags just count them as not
 * set.
 */
function flagOf(value: unknown, name: string): boolean {
  if (typeof value !== 'boolean') throw new TypeError(`Browser extension ${name} flag is invalid`);
  return value;
}
