import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { whenMissing } from '../../../lib/error-code.ts';
import { SITE_RULES_KEY } from '../../../lib/extensions/compatibility.ts';
import { sitesUnderRules, type SiteRules } from '../../../lib/extensions/site-rules.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { textsIn } from '../../../lib/wire-readers.ts';
import { atomicWrite } from '../../base/stored-files.ts';
import { MANIFEST_FILE, stripUnknownPermissions } from './manifest.ts';

/** The manifest as it was before the first rule. No package may bring one: it would take the place of what was checked. */
export const ORIGINAL_MANIFEST_FILE = 'tdl-original-manifest.json';

/**
 * Keeps an extension's scripts off the sites where the user does not want it. Its manifest says so to the engine, which
 * reads that when it loads the copy. Without rules, the manifest is what it was.
 */
export async function applySiteRulesToManifest(folder: string, rules: SiteRules): Promise<void> {
  const path = join(folder, MANIFEST_FILE);
  const keptPath = join(folder, ORIGINAL_MANIFEST_FILE);
  const current = await readFile(path, 'utf8');
  const kept = await readFile(keptPath, 'utf8').catch(whenMissing(undefined));
  const hasRules = rules.blockedHosts.length + rules.allowedHosts.length > 0;
  if (kept === undefined && !hasRules) return;
  const original = kept ?? current;
  if (kept === undefined) await atomicWrite(keptPath, original);
  const manifest: unknown = JSON.parse(original);
  const { blockedHosts, allowedHosts } = rules;
  const filtered = hasRules &&
    isRecord(manifest) && {
      ...loadable(filterManifestForSiteRules(manifest, rules) ?? manifest),
      // For the scripts that the extension adds while it runs.
      [SITE_RULES_KEY]: { blockedHosts, allowedHosts },
    };
  const wanted = filtered || manifest;
  // Another box may be loading the copy just now, and must not find more permissions than it is to have.
  const isTrimmed = isRecord(wanted) && stripUnknownPermissions(wanted).length > 0;
  const next = filtered || isTrimmed ? `${JSON.stringify(wanted, null, 2)}\n` : original;
  if (next !== current) await atomicWrite(path, next);
}

/** Null when the rules change nothing in it. */
export function filterManifestForSiteRules(manifest: UnknownRecord, rules: SiteRules): UnknownRecord | null {
  const scripts = manifest['content_scripts'];
  if (!Array.isArray(scripts)) return null;
  const filtered = scripts.map((script: unknown) => {
    if (!isRecord(script)) return script;
    const sites = { matches: textsIn(script['matches']), excluded: textsIn(script['exclude_matches']) };
    const next = sitesUnderRules(sites, rules);
    const isSame = sameTexts(sites.matches, next.matches) && sameTexts(sites.excluded, next.excluded);
    return isSame ? script : { ...script, matches: next.matches, exclude_matches: next.excluded };
  });
  return filtered.every((script, index) => script === scripts[index])
    ? null
    : { ...manifest, content_scripts: filtered };
}

/** The engine refuses an extension for one script that runs nowhere. */
function loadable(manifest: UnknownRecord): UnknownRecord {
  const scripts = manifest['content_scripts'];
  if (!Array.isArray(scripts)) return manifest;
  return {
    ...manifest,
    content_scripts: scripts.filter((script: unknown) => !isRecord(script) || textsIn(script['matches']).length > 0),
  };
}

const sameTexts = (one: readonly string[], other: readonly string[]): boolean =>
  one.length === other.length && one.every((text, index) => text === other[index]);
