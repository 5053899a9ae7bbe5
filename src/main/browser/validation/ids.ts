/*
 * Checks the identifiers, labels, origins and site data scopes that arrive as unknown values, and
 * hands them back typed. A malformed ID, origin or scope throws a TypeError, while a label is
 * tidied and shortened instead. validatePageOwner puts the single ID checks together into one
 * owner, and the first bad field decides the error.
 */
import { isBrowserTabId } from '../../../lib/browser/tab-id.ts';
import { webOrigin } from '../../../lib/browser/addresses.ts';
import { BOX_ID_PATTERN } from '../../../lib/browser/partitions.ts';
import { cutText } from '../../../lib/text-bounds.ts';
import type { BrowserPageOwner, SiteDataScope } from '../../../lib/types/browser/browser.ts';
import { validateEntityId } from '../../../lib/validation.ts';

const MAX_LABEL_LENGTH = 512;
const MAX_ORIGIN_LENGTH = 1_024;
const SITE_DATA_SCOPES: readonly SiteDataScope[] = ['cookies', 'site-data', 'cache', 'permissions'];

export function validateTabId(value: unknown): string {
  if (!isBrowserTabId(value)) throw new TypeError('Browser tab ID is invalid');
  return value;
}

export function validatePopupWindowId(value: unknown): string {
  // The 36 characters after the prefix are the length of a UUID with its dashes; capital hex
  // digits are refused.
  if (typeof value !== 'string' || !/^popup:[0-9a-f-]{36}$/.test(value))
    throw new TypeError('Browser popup window ID is invalid');
  return value;
}

export const validateProjectId = (value: unknown): string => validateEntityId(value, 'Project ID');
export const validateThreadId = (value: unknown): string => validateEntityId(value, 'Thread ID');

export const isBoxId = (value: unknown): value is string => typeof value === 'string' && BOX_ID_PATTERN.test(value);

export function validateBoxId(value: unknown): string {
  if (!isBoxId(value)) throw new TypeError('Browser box ID is invalid');
  return value;
}

/** Null stands for the jar of the page's own context. */
export function validateOptionalBoxId(value: unknown): string | null {
  // Only these three count as no box; 0 or false still goes on to validateBoxId and throws.
  return value === undefined || value === null || value === '' ? null : validateBoxId(value);
}

export function validatePageOwner(
  tabId: unknown,
  projectId: unknown,
  threadId: unknown,
  boxId: unknown,
): BrowserPageOwner {
  return {
    tabId: validateTabId(tabId),
    projectId: validateProjectId(projectId),
    threadId: validateThreadId(threadId),
    boxId: validateOptionalBoxId(boxId),
  };
}

/** One line; empty when the value holds none. */
export function boundedBoxLabel(value: unknown): string {
  // A run of control characters becomes one space before the trim, so a line break followed by a
  // tab leaves a single space. The cut comes last.
  return typeof value === 'string' ? cutText(value.replaceAll(/\p{Cc}+/gu, ' ').trim(), MAX_LABEL_LENGTH) : '';
}

/** Null for a page that is no site. */
export function validateSiteMenuOrigin(value: unknown): string | null {
  if (typeof value !== 'string' || value.length > MAX_ORIGIN_LENGTH || value.includes('\0'))
    throw new TypeError('Browser site menu origin is invalid');
  return webOrigin(value);
}

export function validateSiteDataScopes(value: unknown): SiteDataScope[] {
  // The length is taken before duplicates go, so 'cache' five times is refused although it names
  // one scope.
  if (!Array.isArray(value) || value.length === 0 || value.length > SITE_DATA_SCOPES.length)
    throw new TypeError('Browser site data scopes must be a non-empty array');
  return [...new Set<unknown>(value)].map((entry) => {
    // Returns the listed constant itself, which gives the type without a cast.
    const scope = SITE_DATA_SCOPES.find((each) => each === entry);
    if (!scope) throw new TypeError(`Browser site data scope is invalid: ${String(entry)}`);
    return scope;
  });
}
