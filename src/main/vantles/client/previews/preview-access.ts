import { randomBytes } from 'node:crypto';
import type { IncomingMessage } from 'node:http';

const COOKIE_PREFIX = 'vantle_preview_';

/** Lets in only who was given a preview's address: other programs and pages can reach its port as well. */
export class PreviewAccess {
  readonly #token = randomBytes(24).toString('hex');
  readonly #cookie = `${COOKIE_PREFIX}${this.#token.slice(0, 12)}=${this.#token}`;
  /** The path of the address that is handed out. */
  readonly entrance = `/${this.#token}/`;
  /** Lets the page that came by the entrance go on from the root. */
  readonly setCookie = `${this.#cookie}; HttpOnly; SameSite=Strict; Path=/`;

  hasCookie(request: IncomingMessage): boolean {
    return cookiesOf(request).some((cookie) => cookie === this.#cookie);
  }
}

/** What a previewed server may see: its own cookies, since all ports of this computer share one jar. */
export function foreignCookies(request: IncomingMessage): string | undefined {
  return (
    cookiesOf(request)
      .filter((cookie) => !cookie.startsWith(COOKIE_PREFIX))
      .join('; ') || undefined
  );
}

function cookiesOf({ headers }: IncomingMessage): string[] {
  return (headers.cookie ?? '')
    .split(';')
    .map((cookie) => cookie.trim())
    .filter(Boolean);
}
