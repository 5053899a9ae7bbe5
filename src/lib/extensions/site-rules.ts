import { matchPatternCoversHost } from './match-patterns.ts';

export const MAX_SITE_HOST_LENGTH = 253;
const HOST = /^[a-z0-9.-]+$/;

/** A rule for a host also covers its subdomains, so a leading `*.` says nothing. Null for anything but a plain host. */
export function normalizedSiteHost(value: unknown): string | null {
  if (typeof value !== 'string' || value.length > MAX_SITE_HOST_LENGTH + 2) return null;
  const host = value.trim().toLowerCase().replace(/^\*\./, '');
  return HOST.test(host) ? host : null;
}

export function siteRuleCoversHost(rule: string, host: string): boolean {
  return host === rule || host.endsWith(`.${rule}`);
}

export interface SiteRules {
  readonly blockedHosts: readonly string[];
  readonly allowedHosts: readonly string[];
}

/** A block goes before a permit. Documents without a host, such as an extension's own pages, are never locked out. */
export function extensionRunsOnHost({ blockedHosts, allowedHosts }: SiteRules, host: string | null): boolean {
  const name = host?.trim().toLowerCase();
  if (!name) return true;
  const covers = (rule: string) => siteRuleCoversHost(rule, name);
  return !blockedHosts.some(covers) && (allowedHosts.length === 0 || allowedHosts.some(covers));
}

/** Where a script runs, as patterns. */
interface ScriptSites {
  readonly matches: readonly string[];
  readonly excluded: readonly string[];
}

/** The patterns that keep a script to the sites where the user wants its extension. Without any `matches` left, it runs nowhere. */
export function sitesUnderRules(
  { matches, excluded }: ScriptSites,
  { blockedHosts, allowedHosts }: SiteRules,
): ScriptSites {
  const allowed = allowedHosts.filter((host) => matches.some((pattern) => matchPatternCoversHost(pattern, host)));
  return {
    matches: allowedHosts.length === 0 ? matches : [...new Set(allowed.flatMap(patternsOf))],
    excluded: [...new Set([...excluded, ...blockedHosts.flatMap(patternsOf)])],
  };
}

const patternsOf = (host: string): string[] => [`*://${host}/*`, `*://*.${host}/*`];
