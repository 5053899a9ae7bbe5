import { GITHUB_WEB_URL } from '../../lib/github/github-remote.ts';
import { originOf } from '../../lib/local-development-url.ts';
import { Logger } from '../base/logger.ts';
import { PictureCache } from '../base/picture-cache.ts';
import { isPublicHttpsUrl } from '../base/public-address.ts';
import { fetchImageAsDataUrl } from '../base/remote-image.ts';

const MAX_URLS_PER_CALL = 20;
const MAX_IMAGE_BYTES = 5 * 1024 * 1024;
/** The largest that GitHub lets an account upload; a declared address serves it in full size. */
const MAX_AVATAR_BYTES = 1024 * 1024;
const IMAGE_TIMEOUT_MS = 15_000;

interface AvatarRequest {
  login: string;
  avatarUrl: string | null;
}

type Pictures = Record<string, string | null>;

/** The pages load nothing from the web, so avatars and the pictures in comments reach them inlined, or as null. */
export class ImageInlining {
  readonly #providerOrigin: string | undefined;
  readonly #avatars = new PictureCache();
  readonly #images = new PictureCache();

  constructor(providerBaseUrl: string) {
    this.#providerOrigin = originOf(providerBaseUrl);
  }

  /** By login. */
  async resolveAvatars(accounts: readonly AvatarRequest[]): Promise<Pictures> {
    // Only a declared address is right for an app's account.
    const declared = new Map<string, string | null>();
    for (const { login, avatarUrl } of accounts) declared.set(login, declared.get(login) ?? avatarUrl);
    const avatars = [...declared].map(async ([login, url]) => {
      const address = url ?? `${GITHUB_WEB_URL}/${encodeURIComponent(login)}.png?size=64`;
      return [login, await this.#avatars.get(login, () => this.inlineAvatar(address))] as const;
    });
    return Object.fromEntries(await Promise.all(avatars));
  }

  /** The provider itself may serve its avatars from a local address. */
  inlineAvatar(url: string): Promise<string | null> {
    return fetchImageAsDataUrl(url, {
      maxBytes: MAX_AVATAR_BYTES,
      admit: (hop) => originOf(hop) === this.#providerOrigin || isPublicHttpsUrl(hop),
    });
  }

  /** By address. */
  async resolveImages(urls: readonly string[]): Promise<Pictures> {
    const distinct = [...new Set(urls)];
    const skipped = distinct.length - MAX_URLS_PER_CALL;
    if (skipped > 0) Logger.dev(`Image inlining capped at ${MAX_URLS_PER_CALL} URLs per call; ${skipped} skipped.`);
    const images = distinct.map(
      async (url, index) => [url, index < MAX_URLS_PER_CALL ? await this.#imageFor(url) : null] as const,
    );
    return Object.fromEntries(await Promise.all(images));
  }

  #imageFor(url: string): Promise<string | null> {
    const limits = { admit: isPublicHttpsUrl, maxBytes: MAX_IMAGE_BYTES, timeoutMs: IMAGE_TIMEOUT_MS };
    return this.#images.get(url, () => fetchImageAsDataUrl(url, limits));
  }
}
