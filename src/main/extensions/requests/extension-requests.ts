import { errorText } from '../../../lib/error-text.ts';
import { matchPatternCoversHost } from '../../../lib/extensions/match-patterns.ts';
import { siteRuleCoversHost } from '../../../lib/extensions/site-rules.ts';
import type {
  BridgeCommand,
  BridgeNews,
  ExtensionCookie,
  ExtensionCookieFilter,
  ExtensionFrameInfo,
} from '../../../lib/extensions/wire.ts';
import { textsIn } from '../../../lib/wire-readers.ts';
import { Logger } from '../../base/logger.ts';
import { readManifestObject } from '../copy/manifest.ts';
import { extensionSourceDirectory } from '../copy/store-layout.ts';
import type { BrowserExtensionService, LoadedExtensionJar } from '../extension-service.ts';
import type { BrowserExtensionNativeMessaging } from '../native-messaging/native-messaging.ts';
import {
  readRequests,
  toCookieRequest,
  toDownloadCommand,
  toFrameRequest,
  toNativeRequest,
  toPageRequest,
} from '../wire/requests.ts';

/** Patterns that reach a site at all, and those that reach what it sends over secure lines only. */
const WEB_PATTERN = /^(?:<all_urls>$|(?:\*|https?):)/;
const SECURE_PATTERN = /^(?:<all_urls>$|(?:\*|https):)/;

export interface ExtensionRequestServices {
  readonly native: BrowserExtensionNativeMessaging;
  /** Null for a tab that is not of the jar. */
  framesOf(tabId: number): Promise<ExtensionFrameInfo[] | null>;
  /** Opens one of the extension's own pages, or fails with a sentence. */
  openPage(page: string): Promise<void>;
  push(command: BridgeCommand): Promise<void>;
}

/** Answers what an extension asks of the app from one jar, as far as its manifest entitles it to. */
export class ExtensionRequests {
  readonly #extensions: BrowserExtensionService;
  readonly #jar: LoadedExtensionJar;
  readonly #extensionId: string;
  readonly #services: ExtensionRequestServices;

  constructor(
    extensions: BrowserExtensionService,
    jar: LoadedExtensionJar,
    extensionId: string,
    services: ExtensionRequestServices,
  ) {
    this.#extensions = extensions;
    this.#jar = jar;
    this.#extensionId = extensionId;
    this.#services = services;
  }

  /** Never fails: the extension learns of a failure. */
  async answer({ frames, native, downloads, cookies, pages }: BridgeNews): Promise<void> {
    const { push, framesOf, openPage, native: messaging } = this.#services;
    // In order: a message must not overtake the one before it.
    for (const request of readRequests(native, toNativeRequest))
      if (this.#mayUse('nativeMessaging')) messaging.handle(request);
    for (const command of readRequests(downloads, toDownloadCommand))
      if (this.#mayUse('downloads'))
        await this.#extensions.environment.browser.downloads
          .applyExtensionCommand(command, this.#jar)
          .catch((error: unknown) => Logger.dev('Extension download requests could not be handled:', error));
    await Promise.all([
      ...readRequests(frames, toFrameRequest).map(async ({ id, tabId }) =>
        push({ kind: 'frames-result', id, frames: tabId === null ? null : await framesOf(tabId).catch(() => null) }),
      ),
      ...readRequests(cookies, toCookieRequest).map(async ({ requestId, filter }) =>
        push({
          kind: 'cookies-result',
          requestId,
          ...(await this.#cookies(filter).then(
            (found) => ({ cookies: found }),
            (error: unknown) => ({ error: errorText(error) }),
          )),
        }),
      ),
      ...readRequests(pages, toPageRequest).map(async ({ requestId, page }) =>
        push({
          kind: 'extension-page-result',
          requestId,
          ...(await openPage(page).then(
            () => ({}),
            (error: unknown) => ({ error: errorText(error) }),
          )),
        }),
      ),
    ]);
  }

  /** Of this jar, and of the sites that the extension may reach and the user lets it work on. */
  async #cookies(filter: ExtensionCookieFilter): Promise<ExtensionCookie[]> {
    if (!this.#mayUse('cookies')) throw new Error('The extension has not declared that it reads cookies');
    if (!this.#jar.ids.has(this.#extensionId)) return [];
    const { configRoot } = this.#extensions.environment;
    const { host_permissions: hosts } = await readManifestObject(
      extensionSourceDirectory(configRoot, this.#extensionId),
    );
    const patterns = textsIn(hosts);
    const { blockedHosts, allowedHosts } = this.#extensions.installed(this.#extensionId);
    const isWanted = (host: string): boolean =>
      !blockedHosts.some((rule) => siteRuleCoversHost(rule, host)) &&
      (allowedHosts.length === 0 ||
        allowedHosts.some((rule) => siteRuleCoversHost(rule, host) || siteRuleCoversHost(host, rule)));
    const found = await this.#jar.session.cookies.get(filter);
    return found
      .map((cookie) => ({ cookie, host: cookie.domain.replace(/^\./, '') }))
      .filter(
        ({ cookie, host }) =>
          isWanted(host) &&
          patterns.some(
            (pattern) =>
              (cookie.secure ? SECURE_PATTERN : WEB_PATTERN).test(pattern) && matchPatternCoversHost(pattern, host),
          ),
      )
      .map(({ cookie }) => ({ ...cookie, storeId: '0' }));
  }

  #mayUse(permission: string): boolean {
    return this.#extensions.registry.get(this.#extensionId)?.declaredPermissions.includes(permission) === true;
  }
}
