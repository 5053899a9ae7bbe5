/*
 * Lists the search engines, finds one by id, builds the address of a search and filters stored
 * custom engines. Custom engines are not held here: callers pass them in, and they are listed
 * after the built-in ones. A template is accepted only if a trial search with it builds an
 * address, so storing and searching go by the same rule.
 */
import type { BrowserSearchEngine } from '../types/app-config.ts';
import { isRecord } from '../validation.ts';

export const DEFAULT_BROWSER_SEARCH_ENGINE_ID = 'duckduckgo';
const MAX_BROWSER_SEARCH_URL_TEMPLATE_LENGTH = 2_048;
const MAX_CUSTOM_ENGINES = 20;
const MAX_NAME_LENGTH = 48;

/**
 * It has a name of its own because findBrowserSearchEngine returns it when no id matches.
 */
const DUCKDUCKGO: BrowserSearchEngine = {
  id: DEFAULT_BROWSER_SEARCH_ENGINE_ID,
  name: 'DuckDuckGo',
  searchUrlTemplate: 'https://duckduckgo.com/?q=%s',
};

const BUILT_IN_BROWSER_SEARCH_ENGINES: readonly BrowserSearchEngine[] = [
  DUCKDUCKGO,
  { id: 'google', name: 'Google', searchUrlTemplate: 'https://www.google.com/search?q=%s' },
];

/**
 * Custom engines may not take these ids: the built-in ones are searched first, so such an engine
 * could never be found.
 */
export function isBuiltInBrowserSearchEngineId(id: string): boolean {
  return BUILT_IN_BROWSER_SEARCH_ENGINES.some((engine) => engine.id === id);
}

export function browserSearchEngines(custom: readonly BrowserSearchEngine[] = []): BrowserSearchEngine[] {
  return [...BUILT_IN_BROWSER_SEARCH_ENGINES, ...custom];
}

/** The engine with the id, or the first built-in when it is gone. */
export function findBrowserSearchEngine(id: string, custom: readonly BrowserSearchEngine[] = []): BrowserSearchEngine {
  return browserSearchEngines(custom).find((engine) => engine.id === id) ?? DUCKDUCKGO;
}

/** Null when the template gives no address the browser may load. */
export function buildBrowserSearchUrl(
  engine: Pick<BrowserSearchEngine, 'searchUrlTemplate'>,
  query: string,
): string | null {
  const template = engine.searchUrlTemplate.trim();
  // A lone surrogate would make encodeURIComponent throw; toWellFormed turns it into U+FFFD first.
  const encoded = encodeURIComponent(query.toWellFormed());
  // Every %s is filled in; a template without one gets the query as its q parameter.
  const address = URL.parse(
    template.includes('%s') ? template.replaceAll('%s', () => encoded) : appendQueryParameter(template, 'q', encoded),
  );
  if (address === null || !['http:', 'https:'].includes(address.protocol)) return null;
  return address.username === '' && address.password === '' ? address.href : null;
}

/** The value is appended as it is. */
function appendQueryParameter(address: string, key: string, value: string): string {
  // "find?" needs nothing more, "find?lang=en" takes an ampersand and "find" a question mark.
  const separator = /[?&]$/.test(address) ? '' : address.includes('?') ? '&' : '?';
  return `${address}${separator}${key}=${value}`;
}

export function normalizeBrowserSearchUrlTemplate(template: string): string | null {
  const trimmed = template.trim();
  if (trimmed === '' || trimmed.length > MAX_BROWSER_SEARCH_URL_TEMPLATE_LENGTH) return null;
  // The word is only a trial. What is returned is the trimmed template, with its %s still in
  // place.
  return buildBrowserSearchUrl({ searchUrlTemplate: trimmed }, 'query') === null ? null : trimmed;
}

/** The usable engines of a stored list. */
export function sanitizeCustomSearchEngines(value: unknown): BrowserSearchEngine[] {
  const kept = new Map<string, BrowserSearchEngine>();
  for (const entry of Array.isArray(value) ? value : []) {
    // The limit counts the engines kept, so entries that were skipped use up no place.
    if (kept.size === MAX_CUSTOM_ENGINES) break;
    if (!isRecord(entry) || typeof entry['searchUrlTemplate'] !== 'string') continue;
    // Anything but a string becomes empty here and is skipped below.
    const id = trimmedText(entry['id']);
    const name = trimmedText(entry['name']).slice(0, MAX_NAME_LENGTH);
    const searchUrlTemplate = normalizeBrowserSearchUrlTemplate(entry['searchUrlTemplate']);
    // The first entry with an id wins; a later one does not replace it.
    if (id === '' || name === '' || searchUrlTemplate === null || isBuiltInBrowserSearchEngineId(id) || kept.has(id))
      continue;
    kept.set(id, { id, name, searchUrlTemplate });
  }
  // A Map keeps the order of insertion, so the engines stay in their stored order.
  return [...kept.values()];
}

function trimmedText(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}
