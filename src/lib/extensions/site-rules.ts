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

interface SiteRules {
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
