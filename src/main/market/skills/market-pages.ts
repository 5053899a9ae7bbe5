/*
 * Reads skill listings and details out of the market's HTML by searching its text. The leaderboard
 * is cut out between two fixed marks, unescaped and parsed, and fails loudly if that gives no
 * list. The detail readers are milder: what they can't find comes back as undefined, null or an
 * empty list. All of them depend on the exact wording and escaping of the pages.
 */
import { parseJson } from '../../../lib/formats/parse-json.ts';
import type { SkillAudit, SkillMarketEntry } from '../../../lib/types/tools/skill-market.ts';
import { isRecord } from '../../../lib/validation.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import { listOf, numberOf, recordOf } from '../../../lib/wire-readers.ts';

// The market's pages carry their data as JSON inside a script's string; it is found by its text, never run.

const LIST_START = String.raw`initialSkills\":`;
const LIST_END = String.raw`],\"totalSkills`;
/**
 * Written for a regular expression, where each doubled backslash matches one; the list marks are
 * plain text for indexOf and have single ones.
 */
const CHILD = String.raw`children\\":\\"`;
const FIRST_SEEN = new RegExp(String.raw`${CHILD}First Seen\\"[^]{0,600}?${CHILD}([^"\\]+)\\"`);
const AUDIT_WINDOW = 12_000;
const AUDIT_PATTERNS = [
  /text-foreground truncate">([^<]+)<\/span>[^]{0,600}?>(Pass|Warn|Fail)<\/span>/g,
  // The heading stands in the script's data too, just before the first audit, whose status it would take.
  new RegExp(String.raw`${CHILD}(?!Security Audits)([^"\\]+)\\"[^]{0,500}?${CHILD}(Pass|Warn|Fail)\\"`, 'g'),
];

export function embeddedLeaderboard(html: string): SkillMarketEntry[] {
  const start = html.indexOf(LIST_START);
  const end = start === -1 ? -1 : html.indexOf(LIST_END, start);
  // The end mark begins with the list's closing bracket, so end + 1 keeps that bracket and drops
  // the rest.
  const escaped = end === -1 ? '' : html.slice(start + LIST_START.length, end + 1);
  // Takes off one level of string escaping. A quote inside a name stands as three backslashes and
  // a quote, and is left with the one backslash that JSON needs.
  const list = parseJson(escaped.replaceAll('\\"', '"').replaceAll('\\\\', '\\'));
  if (!Array.isArray(list)) throw new Error('Skills market returned an invalid leaderboard');
  return list.flatMap((raw) => marketEntry(raw) ?? []);
}

/**
 * The four main fields must have the right type, or the entry is dropped; the others may be
 * absent. An empty weeklyInstalls and an isOfficial other than true count as absent.
 */
export function marketEntry(raw: unknown): SkillMarketEntry | undefined {
  if (!isRecord(raw)) return undefined;
  const { source, skillId, name, installs } = raw;
  if (typeof source !== 'string' || typeof skillId !== 'string') return undefined;
  if (typeof name !== 'string' || typeof installs !== 'number') return undefined;
  const weekly = listOf(raw, 'weeklyInstalls')?.filter((count) => typeof count === 'number');
  return withoutAbsent<SkillMarketEntry>({
    id: `${source}/${skillId}`,
    source,
    skillId,
    name,
    installs,
    weeklyInstalls: weekly?.length ? weekly : undefined,
    installsYesterday: numberOf(raw, 'installsYesterday'),
    change: numberOf(raw, 'change'),
    isOfficial: raw['isOfficial'] === true || undefined,
  });
}

export function jsonLdSkill(html: string): { description: string; installs: number } | undefined {
  for (const [, text = ''] of html.matchAll(/<script type="application\/ld\+json">([^<]+)<\/script>/g)) {
    const block = parseJson(text);
    // A page can hold several such blocks; the search goes on until one has both the description
    // and the count.
    if (!isRecord(block) || block['@type'] !== 'SoftwareApplication') continue;
    const { description } = block;
    const installs = numberOf(recordOf(block, 'interactionStatistic') ?? {}, 'userInteractionCount');
    if (typeof description === 'string' && installs !== undefined) return { description, installs };
  }
  return undefined;
}

export function skillDetailMetadata(html: string): { firstSeen: string | null; audits: SkillAudit[] } {
  const heading = html.indexOf('Security Audits');
  // The cut keeps a Pass or Fail further down the page from being taken for an audit.
  const window = heading === -1 ? '' : html.slice(heading, heading + AUDIT_WINDOW);
  const audits = new Map<string, SkillAudit>();
  for (const [, name = '', word] of AUDIT_PATTERNS.flatMap((pattern) => [...window.matchAll(pattern)])) {
    const status = word === 'Pass' ? 'pass' : word === 'Warn' ? 'warn' : 'fail';
    // An audit may stand in the markup and in the script's data. The markup's pattern runs first,
    // so its status is the one kept.
    if (!audits.has(name)) audits.set(name, { name, status });
  }
  return { firstSeen: FIRST_SEEN.exec(html)?.[1] ?? null, audits: [...audits.values()] };
}
