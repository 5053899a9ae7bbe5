/** Whether a pattern of an extension's manifest reaches a host. One of an unknown form reaches none. */
export function matchPatternCoversHost(pattern: string, host: string): boolean {
  const name = host.trim().toLowerCase();
  // Comes before `<all_urls>`, so even that pattern reaches no empty host.
  if (name === '') return false;
  if (pattern === '<all_urls>') return true;
  const wanted = /:\/\/([^/]*)/.exec(pattern)?.[1]?.toLowerCase();
  if (!wanted) return false;
  if (wanted === '*') return true;
  const parent = wanted.startsWith('*.') ? wanted.slice(2) : undefined;
  // `*.two.example` covers `two.example` and `a.two.example`. The dot put before the parent keeps
  // out `atwo.example`.
  return name === (parent ?? wanted) || (parent !== undefined && name.endsWith(`.${parent}`));
}

/** The same for a whole address. */
export function matchPatternCoversUrl(pattern: string, address: string): boolean {
  const url = URL.parse(address);
  if (!url) return false;
  if (pattern === '<all_urls>') return true;
  // A pattern of another form leaves the scheme empty, and no address has a bare `:` as its
  // protocol, so it fits none.
  const [, scheme = '', path = ''] = /^([a-z*-]+):\/\/[^/]*(\/.*)$/i.exec(pattern) ?? [];
  const isOfScheme = scheme === '*' ? /^https?:$/.test(url.protocol) : url.protocol === `${scheme}:`;
  // `host` carries a port and `hostname` does not: a pattern without a port fits every port, one
  // with a port only its own.
  const isOfHost = url.host === '' || [url.hostname, url.host].some((host) => matchPatternCoversHost(pattern, host));
  const paths = new RegExp(`^${path.split('*').map(RegExp.escape).join('.*')}$`, 's');
  return isOfScheme && isOfHost && paths.test(url.pathname + url.search);
}
