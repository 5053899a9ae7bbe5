export interface Cookie {
  readonly name: string;
  readonly value: string;
  /** Begins with a dot unless the cookie is for this host only. */
  readonly domain: string;
  readonly hostOnly: boolean;
  readonly path: string;
  readonly secure: boolean;
  readonly httpOnly: boolean;
  readonly session: boolean;
  readonly sameSite: 'unspecified' | 'no_restriction' | 'lax' | 'strict';
  /** In seconds since 1970. */
  readonly expirationDate?: number;
}

/** Without a domain it is for the address's host only; without an expiry it is a session cookie. */
export interface NewCookie extends Partial<Omit<Cookie, 'hostOnly' | 'session'>> {
  readonly url: string;
  readonly name: string;
  readonly value: string;
}

/** What sets the same cookie again. */
export function toNewCookie(cookie: Cookie): NewCookie {
  const { name, value, domain, hostOnly, path, secure, httpOnly, sameSite, expirationDate } = cookie;
  return {
    url: `${secure ? 'https' : 'http'}://${domain.replace(/^\./, '')}${path}`,
    name,
    value,
    path,
    secure,
    httpOnly,
    sameSite,
    ...(!hostOnly && { domain }),
    ...(!cookie.session && { expirationDate }),
  };
}
