/*
 * Rebuilds extension records from values of unknown shape, and derives from a record the view that
 * a page gets. Each field goes through a small reader that answers a usable value or lets a
 * default stand, so a bad field costs that field and not the record. The readers keep no state and
 * also work on single fields, so a changed list of hosts or jars can be held to the same limits as
 * a stored one.
 */
import { isExtensionId } from '../../../lib/browser/browser-webstore.ts';
import { normalizedSiteHost } from '../../../lib/extensions/site-rules.ts';
import {
  type BrowserExtensionRecord,
  type BrowserExtensionView,
  EXTENSION_INJECTIONS,
  EXTENSION_SOURCES,
  type ExtensionRuleResource,
} from '../../../lib/types/extension.ts';
import { isRecord } from '../../../lib/validation.ts';

/**
 * Text over its limit is dropped whole, never cut, while a list over its limit keeps its first
 * entries. Lengths count UTF-16 units.
 */
const MAX_NAME_LENGTH = 500;
const MAX_VERSION_LENGTH = 100;
const MAX_DESCRIPTION_LENGTH = 4_000;
const MAX_PAGE_PATH_LENGTH = 2_048;
const MAX_ICON_DATA_URL_LENGTH = 1_500_000;
const MAX_PERMISSIONS = 1_000;
const MAX_PERMISSION_LENGTH = 1_024;
export const MAX_WARNINGS = 20;
const MAX_WARNING_LENGTH = 2_000;
const MAX_RULE_RESOURCES = 200;
const MAX_RULESET_ID_LENGTH = 200;
const MAX_JARS_PER_EXTENSION = 500;
const MAX_JAR_ID_LENGTH = 300;
const MAX_SITE_HOSTS = 500;
const MAX_HASH_LENGTH = 128;

/** Undefined for what names no extension. Anything else that is wrong falls back to its default. */
export function readExtensionRecord(value: unknown, now: number): BrowserExtensionRecord | undefined {
  if (!isRecord(value) || !isExtensionId(value['id'])) return undefined;
  const { id, webstoreId, iconDataUrl, installedAt } = value;
  // The id and the source are the two fields without a default: a source that is not listed ends
  // the reading here.
  const source = EXTENSION_SOURCES.find((each) => each === value['source']);
  if (!source) return undefined;
  const icon = plainText(iconDataUrl, MAX_ICON_DATA_URL_LENGTH);
  // Absent flags differ: hasButton and enabled are on unless stored as false, pinned is off unless
  // stored as true. An installedAt of -5 becomes 0 and 12.9 becomes 12, while NaN or text becomes
  // now.
  return {
    id,
    name: plainText(value['name'], MAX_NAME_LENGTH) ?? id,
    version: plainText(value['version'], MAX_VERSION_LENGTH) ?? '0',
    description: plainText(value['description'], MAX_DESCRIPTION_LENGTH) ?? '',
    source,
    webstoreId: isExtensionId(webstoreId) ? webstoreId : null,
    popupPath: readPagePath(value['popupPath']),
    optionsPath: readPagePath(value['optionsPath']),
    hasButton: value['hasButton'] !== false,
    blockedHosts: readSiteHosts(value['blockedHosts']),
    allowedHosts: readSiteHosts(value['allowedHosts']),
    pinned: value['pinned'] === true,
    iconDataUrl: icon?.startsWith('data:image/') ? icon : null,
    declaredPermissions: readTexts(value['declaredPermissions'], MAX_PERMISSIONS, MAX_PERMISSION_LENGTH),
    ruleResources: readRuleResources(value['ruleResources']),
    manifestVersion: value['manifestVersion'] === 2 ? 2 : 3,
    missingCapabilities: readTexts(value['missingCapabilities'], MAX_PERMISSIONS, MAX_PERMISSION_LENGTH),
    warnings: readTexts(value['warnings'], MAX_WARNINGS, MAX_WARNING_LENGTH),
    injected: EXTENSION_INJECTIONS.find((each) => each === value['injected']) ?? 'none',
    sourceHash: plainText(value['sourceHash'], MAX_HASH_LENGTH) ?? '',
    enabled: value['enabled'] !== false,
    boxes: readJars(value['boxes']),
    installedAt:
      typeof installedAt === 'number' && Number.isFinite(installedAt) ? Math.max(0, Math.trunc(installedAt)) : now,
  };
}

export const readPagePath = (value: unknown): string | null => plainText(value, MAX_PAGE_PATH_LENGTH) ?? null;

/** By shape alone: a box can go while its extensions stay. */
export function readJars(value: unknown): string[] {
  if (!Array.isArray(value)) return [];
  // The empty string is a valid jar id and stays, so ['', '', 'box:a', 3] gives ['', 'box:a'].
  const jars = value.filter(
    (jar): jar is string => typeof jar === 'string' && jar.length <= MAX_JAR_ID_LENGTH && !jar.includes('\0'),
  );
  return [...new Set(jars)].slice(0, MAX_JARS_PER_EXTENSION);
}

export function readSiteHosts(value: unknown): string[] {
  const hosts = Array.isArray(value) ? value.map(normalizedSiteHost).filter((host) => host !== null) : [];
  // Duplicates go after normalizing, so '*.Shop.Example ' and 'shop.example' take one place of the
  // limit.
  return [...new Set(hosts)].slice(0, MAX_SITE_HOSTS);
}

/** What a page may know of it. The runtime's warnings follow the stored ones. */
export function toExtensionView(
  record: BrowserExtensionRecord,
  runtimeWarnings: readonly string[],
  updateAvailableVersion: string | null = null,
  updateAsks: readonly string[] = [],
): BrowserExtensionView {
  // Three fields stay behind; the rest is cloned, so changing a view cannot change the arrays of
  // the record.
  const { ruleResources: _rules, manifestVersion: _version, sourceHash: _hash, ...shown } = record;
  return {
    ...structuredClone(shown),
    warnings: [...new Set([...record.warnings, ...runtimeWarnings])],
    updateAvailableVersion,
    updateAsks: [...updateAsks],
  };
}

/**
 * Empty text counts as absent, which lets the callers pick a default with ??.
 */
function plainText(value: unknown, maximum: number): string | undefined {
  return typeof value === 'string' && value !== '' && value.length <= maximum && !value.includes('\0')
    ? value
    : undefined;
}

function readTexts(value: unknown, maxEntries: number, maxLength: number): string[] {
  if (!Array.isArray(value)) return [];
  // Unlike plainText, this repairs an entry before judging it: ' one\0 ' becomes 'one', and the
  // length is measured on what is left.
  const texts = value
    .filter((entry) => typeof entry === 'string')
    .map((entry) => entry.replaceAll('\0', '').trim())
    .filter((entry) => entry !== '' && entry.length <= maxLength);
  return [...new Set(texts)].slice(0, maxEntries);
}

function readRuleResources(value: unknown): ExtensionRuleResource[] {
  if (!Array.isArray(value)) return [];
  // Entries without a usable id vanish before the cut, so they use up no places. Repeated ids are
  // kept.
  return value
    .flatMap((entry) => {
      const id = isRecord(entry) ? plainText(entry['id'], MAX_RULESET_ID_LENGTH) : undefined;
      return id === undefined ? [] : [{ id, enabled: entry.enabled === true }];
    })
    .slice(0, MAX_RULE_RESOURCES);
}
