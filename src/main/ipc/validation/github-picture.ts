import { isLocalDevelopmentUrl } from '../../../lib/local-development-url.ts';
import { isRecord } from '../../../lib/validation.ts';
import { Logger } from '../../base/logger.ts';

const MAX_AVATAR_LOGINS = 100;
const MAX_LOGIN_LENGTH = 64;
const LOGIN = /^[A-Za-z0-9][A-Za-z0-9-]*(\[bot\])?$/;
const MAX_REMOTE_IMAGE_URLS = 100;
const MAX_IMAGE_URL_LENGTH = 4_096;
const MAX_FAVICON_HOSTNAME_LENGTH = 260;
const HOST_NAME = /^[A-Za-z0-9]([A-Za-z0-9._-]*[A-Za-z0-9])?\.?(:\d+)?$/;
const IPV6_HOST = /^\[[0-9A-Fa-f:.]+\](:\d+)?$/;

interface GitHubAvatarRequest {
  login: string;
  /** The address the provider declared; null to look it up by login. */
  avatarUrl: string | null;
}

/** One unusable entry must not blank the other pictures of a view, so it is skipped. */
export function validateGitHubAvatarRequests(value: unknown): GitHubAvatarRequest[] {
  return batch(value, 'Avatar accounts', MAX_AVATAR_LOGINS).flatMap((entry, index) => {
    if (!isRecord(entry)) return skip(`Skipping non-object avatar entry at index ${index}`);
    const login = typeof entry['login'] === 'string' ? entry['login'].trim() : '';
    if (login === '' || login.length > MAX_LOGIN_LENGTH) return skip(`Skipping invalid avatar login at index ${index}`);
    if (!LOGIN.test(login)) return skip(`Skipping non-login avatar entry at index ${index}`);
    return [{ login, avatarUrl: validateDeclaredAvatarUrl(entry['avatarUrl'], index) }];
  });
}

/** A self-hosted provider may serve pictures from a local address without encryption. */
function validateDeclaredAvatarUrl(value: unknown, index: number): string | null {
  if (typeof value !== 'string' || value.trim() === '') return null;
  const url = URL.parse(value.trim());
  if (url === null) Logger.dev(`Skipping malformed avatar URL at index ${index}`);
  else if (url.protocol === 'https:' || isLocalDevelopmentUrl(url.href)) return url.href;
  else Logger.dev(`Skipping non-HTTPS avatar URL at index ${index}`);
  return null;
}

/** Addresses from Markdown that others wrote. Whoever fetches them also refuses private hosts. */
export function validateRemoteImageUrls(value: unknown): string[] {
  const urls = batch(value, 'Image URLs', MAX_REMOTE_IMAGE_URLS).flatMap((entry, index) => {
    if (typeof entry !== 'string' || entry === '' || entry.length > MAX_IMAGE_URL_LENGTH) {
      return skip(`Skipping invalid image URL at index ${index}`);
    }
    return entry.startsWith('https://') ? [entry] : skip(`Skipping non-HTTPS image URL at index ${index}`);
  });
  return [...new Set(urls)];
}

/** Whether a host, with or without a port, is safe to stand in the origin of a request. */
export function isFaviconHostname(entry: unknown): entry is string {
  return (
    typeof entry === 'string' &&
    entry.length <= MAX_FAVICON_HOSTNAME_LENGTH &&
    !/[\0\r\n]/.test(entry) &&
    (HOST_NAME.test(entry) || IPV6_HOST.test(entry)) &&
    isValidPortSuffix(entry)
  );
}

function isValidPortSuffix(value: string): boolean {
  const colon = value.lastIndexOf(':');
  if (colon <= value.lastIndexOf(']')) return true;
  const port = value.slice(colon + 1);
  return /^\d{1,5}$/.test(port) && Number(port) >= 1 && Number(port) <= 65_535;
}

function batch(value: unknown, label: string, maximum: number): unknown[] {
  if (!Array.isArray(value)) throw new TypeError(`${label} must be an array`);
  if (value.length < 1 || value.length > maximum)
    throw new TypeError(`${label} must contain between 1 and ${maximum} entries`);
  return value;
}

function skip(message: string): [] {
  Logger.dev(message);
  return [];
}
