import { assertRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';

export const WEB_MAX_URLS = 5;
export const WEB_FORMATS = ['markdown', 'text', 'html'] as const;

export type WebKind = 'web_search' | 'web_fetch';

export interface WebSearchInput {
  query: string;
  count: number;
  country?: string;
  language?: string;
  startDate?: string;
  endDate?: string;
}

export interface WebFetchInput {
  urls: string[];
  format: (typeof WEB_FORMATS)[number];
}

const FIELDS = {
  web_search: ['query', 'count', 'country', 'language', 'startDate', 'endDate'],
  web_fetch: ['urls', 'format'],
};

export function parseWebToolInput(kind: WebKind, value: unknown): WebSearchInput | WebFetchInput {
  const input = assertRecord(value, 'Web tool input');
  const unknown = Object.keys(input).find((field) => !FIELDS[kind].includes(field));
  if (unknown !== undefined) throw refusal(unknown, `is not supported; use ${FIELDS[kind].join(', ')}`);
  return kind === 'web_search' ? searchInput(input) : fetchInput(input);
}

function searchInput(input: UnknownRecord): WebSearchInput {
  const { count = 5 } = input;
  const query = textWithin(input.query, 1, 500);
  if (query === undefined) throw refusal('query', 'must be a text of 1 to 500 characters');
  if (typeof count !== 'number' || !Number.isInteger(count) || count < 1 || count > 20)
    throw refusal('count', 'must be a whole number from 1 to 20');
  const optional = (field: string, minimum: number, maximum: number, rule: string): string | undefined => {
    const text = textWithin(input[field], minimum, maximum);
    if (text === undefined && input[field] !== undefined) throw refusal(field, rule);
    return text;
  };
  return withoutAbsent({
    query,
    count,
    country: optional('country', 2, 2, 'must be a 2-character code'),
    language: optional('language', 2, 2, 'must be a 2-character code'),
    startDate: optional('startDate', 1, 64, 'must be an ISO 8601 date string'),
    endDate: optional('endDate', 1, 64, 'must be an ISO 8601 date string'),
  });
}

function fetchInput({ urls, format: asked = 'markdown' }: UnknownRecord): WebFetchInput {
  if (!Array.isArray(urls) || urls.length < 1 || urls.length > WEB_MAX_URLS)
    throw refusal('urls', `must contain between 1 and ${WEB_MAX_URLS} URLs`);
  const checked = urls.map((value: unknown, index) => {
    const field = `urls[${index}]`;
    if (typeof value !== 'string') throw refusal(field, 'must be a URL string');
    const url = textWithin(value, 1, 2_000);
    if (url === undefined) throw refusal(field, 'is invalid');
    if (!/^https?:$/.test(URL.parse(url)?.protocol ?? '')) throw refusal(field, 'must be an absolute http(s) URL');
    return url;
  });
  const format = WEB_FORMATS.find((known) => known === asked);
  if (!format) throw refusal('format', `must be one of ${WEB_FORMATS.join(', ')}`);
  return { urls: checked, format };
}

function textWithin(value: unknown, minimum: number, maximum: number): string | undefined {
  if (typeof value !== 'string' || value.includes('\0')) return undefined;
  const text = value.trim();
  return text.length >= minimum && text.length <= maximum ? text : undefined;
}

function refusal(field: string, rule: string): TypeError {
  return new TypeError(`Web tool input "${field}" ${rule}`);
}
