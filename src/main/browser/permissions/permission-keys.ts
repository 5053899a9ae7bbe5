/*
 * Builds the strings under which decisions about sites are kept: origin, permission and, for
 * media, the device kind. Requests and catalog entries both go through permissionKey, so the same
 * wish gives the same key from either side.
 */
import type { BrowserPermissionRequest } from '../../../lib/types/browser/browser.ts';

/** Null for a document without an origin, which gets no permission. */
export function permissionOrigin(address: string): string | null {
  const url = URL.parse(address);
  // The URL standard gives this scheme the origin 'null', so it is put together from scheme and
  // host.
  if (url?.protocol === 'chrome-extension:') return `${url.protocol}//${url.host}`;
  return url && url.origin !== 'null' ? url.origin : null;
}

export function permissionKey(origin: string, permission: string, mediaType?: string): string {
  // Without a media type the empty array vanishes in flat(), leaving two parts and no trailing
  // bar.
  return [origin, permission, mediaType ?? []].flat().join('|');
}

/** Microphone and camera are decided apart. */
export function permissionKeysForRequest({
  origin,
  permission,
  mediaTypes,
}: Pick<BrowserPermissionRequest, 'origin' | 'permission' | 'mediaTypes'>): string[] {
  if (permission !== 'media') return [permissionKey(origin, permission)];
  // Without media types the list is empty, which the permission memory answers with 'ask'.
  return [...new Set(mediaTypes)].map((type) => permissionKey(origin, permission, type));
}

export interface SitePermissionEntry {
  readonly id: string;
  keysFor(origin: string): string[];
}

const entry = (id: string, permission = id, mediaType?: string): SitePermissionEntry => ({
  id,
  keysFor: (origin) => [permissionKey(origin, permission, mediaType)],
});

/** All that a page can ask for. */
export const SITE_PERMISSION_CATALOG: readonly SitePermissionEntry[] = [
  entry('camera', 'media', 'video'),
  entry('microphone', 'media', 'audio'),
  entry('geolocation'),
  entry('notifications'),
  entry('clipboard-read'),
];
