import { cutText } from '../text-bounds.ts';

export const MAX_BROWSER_URL_LENGTH = 8_192;
const MAX_STORED_URL_LENGTH = 2_048;
const MAX_FILE_NAME_LENGTH = 240;
export const URL_LENGTH_REFUSAL = `Browser URL must be a string of at most ${MAX_BROWSER_URL_LENGTH} characters`;
export const URL_SCHEME_REFUSAL = 'Browser URL must use http or https';

const isWeb = ({ protocol }: URL): boolean => protocol === 'http:' || protocol === 'https:';

export const isBoundedUrlText = (value: unknown): value is string =>
  typeof value === 'string' && value !== '' && value.length <= MAX_BROWSER_URL_LENGTH;

/** The one rule for an address that the browser may go to. */
export function validateBrowserUrl(value: unknown): string {
  if (!isBoundedUrlText(value)) throw new TypeError(URL_LENGTH_REFUSAL);
  const url = URL.parse(value);
  if (!url) throw new TypeError('Browser URL is malformed');
  if (!isWeb(url)) throw new TypeError(URL_SCHEME_REFUSAL);
  if (url.username || url.password) throw new TypeError('Browser URL must not contain credentials');
  return url.href;
}

/** Null for whatever the rule refuses. */
export function validateOptionalBrowserUrl(value: unknown): string | null {
  try {
    return validateBrowserUrl(value);
  } catch {
    return null;
  }
}

/** The same rule with the shorter bound of what is stored. */
export function normalizeBrowserLibraryUrl(value: unknown): string | null {
  const url = validateOptionalBrowserUrl(value);
  return url !== null && url.length <= MAX_STORED_URL_LENGTH ? url : null;
}

/** The address that shows the source of a page, or of the page whose source is shown. Null when that is no site. */
export function viewSourceUrl(address: string): string | null {
  const url = validateOptionalBrowserUrl(address.replace(/^view-source:/, ''));
  return url && `view-source:${url}`;
}

export const isAllowedPopupWindowUrl = (url: string): boolean =>
  url === 'about:blank' || validateOptionalBrowserUrl(url) !== null;

/** Null for a page that is no site. */
export function webOrigin(address: string): string | null {
  const url = URL.parse(address);
  return url && isWeb(url) ? url.origin : null;
}

/** Something that a page of the same site has made, such as the preview of a document. */
export const isBlobOf = (pageUrl: string, url: string): boolean =>
  url.startsWith('blob:') && URL.parse(url)?.origin === webOrigin(pageUrl);

/** A fragment or a last slash does not make another page; a query does. */
export function samePageUrl(one: string, other: string): boolean {
  return one !== '' && other !== '' && pageOf(one) === pageOf(other);
}

function pageOf(address: string): string {
  const url = URL.parse(address);
  return url ? url.origin + (url.pathname.replace(/\/+$/, '') || '/') + url.search : address.trim();
}

/** For a file name that a server or a page suggests. One that is cut keeps its ending. */
export function safeBasename(name: string): string {
  const plain = name
    .replaceAll(/[/\\:*?"<>|]|(?=\p{ASCII})\p{Cc}/gu, '_')
    .replaceAll(/\s+/g, ' ')
    .trim()
    .replace(/^\.+/, '');
  const ending = /\.\w{1,16}$/.exec(plain)?.[0] ?? '';
  const stem = plain.slice(0, plain.length - ending.length);
  return cutText(stem, MAX_FILE_NAME_LENGTH - ending.length) + ending || 'download';
}
