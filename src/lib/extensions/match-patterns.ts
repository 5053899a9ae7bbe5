/** Whether a pattern of an extension's manifest reaches a host. One of an unknown form reaches none. */
export function matchPatternCoversHost(pattern: string, host: string): boolean {
  const name = host.trim().toLowerCase();
  if (name === '') return false;
  if (pattern === '<all_urls>') return true;
  const wanted = /:\/\/([^/]*)/.exec(pattern)?.[1]?.toLowerCase();
  if (!wanted) return false;
  if (wanted === '*') return true;
  const parent = wanted.startsWith('*.') ? wanted.slice(2) : undefined;
  return name === (parent ?? wanted) || (parent !== undefined && name.endsWith(`.${parent}`));
}
