import { errorText } from '../../../lib/error-text.ts';
import { fetchBounded } from '../../base/fetch-bounded.ts';
import { Logger } from '../../base/logger.ts';
import { PictureCache } from '../../base/picture-cache.ts';
import { BROWSER_UA, FAVICON_TIMEOUT_MS, fetchImageAsDataUrl } from '../../base/remote-image.ts';

const MAX_PAGE_BYTES = 128 * 1024;

/** The icons of sites that have no page open. */
export class Favicons {
  readonly #cache = new PictureCache();

  /** One host after the other: a long list must not flood the network. */
  async resolveFavicons(hosts: readonly string[]): Promise<Record<string, string | null>> {
    const icons = new Map<string, string | null>();
    for (const host of hosts) icons.set(host, await this.#cache.get(host, () => resolveFavicon(host)));
    return Object.fromEntries(icons);
  }
}

async function resolveFavicon(host: string): Promise<string | null> {
  const origins = [`https://${host}`, `http://${host}`];
  for (const origin of origins) {
    const icon = await fetchImageAsDataUrl(`${origin}/favicon.ico`);
    if (icon) return icon;
  }
  for (const origin of origins) {
    const href = await declaredIconHref(origin);
    const icon = href && (await fetchImageAsDataUrl(href));
    if (icon) return icon;
  }
  return null;
}

async function declaredIconHref(origin: string): Promise<string | null> {
  try {
    const { status, body, url } = await fetchBounded(`${origin}/`, {
      maxBytes: MAX_PAGE_BYTES,
      timeoutMs: FAVICON_TIMEOUT_MS,
      headers: { 'user-agent': BROWSER_UA, accept: 'text/html' },
    });
    const href = status < 300 ? extractIconHref(body.toString()) : null;
    return href && (URL.parse(href, url)?.href ?? null);
  } catch (error) {
    Logger.dev(`Favicon page fetch failed for ${origin}:`, errorText(error));
    return null;
  }
}

export function extractIconHref(markup: string): string | null {
  let fallback: string | null = null;
  for (const [tag] of markup.matchAll(/<link\b[^<>]*>/gi)) {
    const rel = /\srel\s*=\s*(["'])(.*?)\1/is.exec(tag)?.[2]?.toLowerCase() ?? '';
    const href = /\shref\s*=\s*(["'])(.*?)\1/is.exec(tag)?.[2];
    if (!href) continue;
    if (rel.includes('apple-touch')) fallback ??= href;
    else if (rel.includes('icon') && !/preload|manifest/.test(rel)) return href;
  }
  return fallback;
}
