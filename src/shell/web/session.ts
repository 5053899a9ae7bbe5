import type { Cookie, NewCookie } from '../../lib/browser/cookies.ts';
import type { Unsubscribe } from '../event.ts';
import type { Download, UnfinishedDownload } from './download.ts';
import type { SessionExtensions } from './extensions.ts';
import type { View, ViewFrame } from './view.ts';

export type { Cookie, NewCookie };

export interface CookieFilter {
  readonly url?: string;
  readonly name?: string;
  readonly domain?: string;
  readonly path?: string;
  readonly secure?: boolean;
  readonly session?: boolean;
}

export interface Cookies {
  get(filter?: CookieFilter): Promise<Cookie[]>;
  set(cookie: NewCookie): Promise<void>;
  onChanged(listener: () => void): Unsubscribe;
}

export type StorageKind = 'cookies' | 'site-data' | 'cache';

export type SitePermission = 'media' | 'geolocation' | 'notifications' | 'clipboard-read';
export type MediaType = 'audio' | 'video';

export interface PermissionRequest {
  readonly view: View;
  readonly frame: ViewFrame;
  /** Of the document that asks, as the engine knows it. */
  readonly origin: string;
  readonly permission: SitePermission;
  /** Empty except for `media`. */
  readonly mediaTypes: readonly MediaType[];
}

export interface PermissionPolicy {
  /** What a page learns without asking. */
  check(origin: string, permission: SitePermission, mediaType?: MediaType): boolean;
  request(request: PermissionRequest): Promise<boolean>;
}

export interface Brand {
  readonly brand: string;
  readonly version: string;
}

/** What sites are told about the browser, in headers and in scripts alike. */
export interface BrowserIdentity {
  readonly brands: readonly Brand[];
  readonly fullVersionList: readonly Brand[];
  readonly platform: string;
}

/** Cookies, storage and cache that some views share. Its process runs only while something needs it. */
export interface WebSession {
  readonly partition: string;
  /** Undefined for a temporary session. */
  readonly storagePath: string | undefined;
  readonly cookies: Cookies;
  readonly extensions: SessionExtensions;
  /** Blank and placed nowhere. It can be used at once: what it is told waits for its page. */
  createView(): View;
  /** Everything when no kinds are named. */
  clear(kinds?: readonly StorageKind[]): Promise<void>;
  /** Ends its process at once if nothing needs it, which otherwise takes a while. */
  rest(): Promise<void>;
  /** Without a policy every permission is refused. */
  setPermissionPolicy(policy: PermissionPolicy | undefined): void;
  /** The policy's `check` now answers differently. */
  refreshPermissions(): Promise<void>;
  /** For the views that are created afterwards. */
  setIdentity(identity: BrowserIdentity): void;
  /** Raises `onDownload` with this view once the server has answered. Only for addresses of the web. */
  download(url: string, view?: View): void;
  /** Fetches the rest with the session's cookies. The answer is paused, and raises no `onDownload`. */
  continueDownload(unfinished: UnfinishedDownload): Download;
  /** A download for which no listener names a place before it returns is cancelled. */
  onDownload(listener: (download: Download, view: View | undefined) => void): Unsubscribe;
  /** Gets the pages that no view opened: an extension did. Answers whether it keeps one. */
  setStrayViewHandler(handler: ((view: View, url: string) => boolean) | undefined): void;
}
