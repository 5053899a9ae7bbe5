const BODY_SCAN_LIMIT = 20_000;
const MIN_KEYWORD_LENGTH = 4;
const MAX_KEYWORDS = 24;

/** Parts of addresses and variable names that say nothing of whose service a skill uses. */
const GENERIC_KEYWORDS = new Set(
  `access account api app auth base client com config default dev docs endpoint env example file github
   githubusercontent home host http https key local localhost name net org password path port private project public
   secret server test token url user username value version www your`.split(/\s+/),
);

/** The vendors and providers that a skill's text names in addresses and variables, for a search to match. */
export function skillSearchKeywords(markdown: string): string {
  const text = markdown.slice(0, BODY_SCAN_LIMIT);
  const hosts = [...text.matchAll(/https?:\/\/([^\s"'`)\]}>/?#]*)/g)].map(([, host = '']) => host);
  const variables = text.match(/\b[A-Z][A-Z0-9]*(?:_[A-Z0-9]+)+\b/g) ?? [];
  const words = [...hosts, ...variables]
    .flatMap((name) => name.toLowerCase().split(/[^a-z0-9]+/))
    .filter((word) => word.length >= MIN_KEYWORD_LENGTH && !/^\d+$/.test(word) && !GENERIC_KEYWORDS.has(word));
  return [...new Set(words)].slice(0, MAX_KEYWORDS).join(' ');
}
