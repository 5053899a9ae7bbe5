/** An address may carry a token in place of its user or password. */
const WITH_SECRET = /^(https?:\/\/)([^/]*@)([^/]*)/;

export const withoutSecret = (url: string): string => url.replace(WITH_SECRET, '$1$3');

/** What somebody has made of an address goes on with the token that they could not see, unless it leads to another host. */
export function withItsSecret(typed: string, before = ''): string {
  const [, scheme = '', secret = '', host] = WITH_SECRET.exec(before) ?? [];
  return secret && `${typed}/`.startsWith(`${scheme}${host}/`) ? scheme + secret + typed.slice(scheme.length) : typed;
}
