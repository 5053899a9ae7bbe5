/*
 * Turns the results of a web search or fetch into JSON text of bounded length, and reads the list
 * of sources back out of such text. The bound is met by shortening the text of each source, so
 * that the result still parses and `webSourceIndex` can find every address in it.
 */
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { cutText } from '../../../lib/text-bounds.ts';
import { isRecord } from '../../../lib/validation.ts';
import { listOf, textOf } from '../../../lib/wire-readers.ts';

/**
 * Counted in characters of the finished JSON, with its indentation and escapes.
 */
export const WEB_MAX_RESULT_TEXT = 100_000;
/** Ends a text that goes on at its source. */
export const CUT_MARK = ' [cut short]';

export interface WebSearchResult {
  title: string;
  url: string;
  description: string;
  publishedDate?: string;
  content?: string;
}

export interface WebPage {
  url: string;
  title?: string;
  content: string;
  statusCode?: number;
}

/**
 * `pages` tells the two forms apart. An absent note leaves no trace, since `JSON.stringify` omits
 * undefined fields.
 */
export type WebOutput =
  | { query: string; note?: string; results: WebSearchResult[] }
  | { note?: string; pages: WebPage[] };

/** Every source is cut to one common length, so that the text stays JSON and no source is lost. */
export function serializeBoundedWebOutput(output: WebOutput): string {
  const whole = JSON.stringify(output, null, 2);
  if (whole.length <= WEB_MAX_RESULT_TEXT) return whole;
  // The limit 0 is the fallback if no larger one fits.
  let fitting = serializeWebOutputWithPerSourceLimit(output, 0);
  // Searches by halves for the largest limit that fits. It has to try real texts, because escapes
  // make the length hard to foretell: a quotation mark takes two characters in JSON. If the first
  // try, 50,000, is too long, the next range ends at 49,999.
  for (let low = 0, high = WEB_MAX_RESULT_TEXT; low <= high;) {
    const limit = Math.floor((low + high) / 2);
    const text = serializeWebOutputWithPerSourceLimit(output, limit);
    if (text.length > WEB_MAX_RESULT_TEXT) high = limit - 1;
    else [fitting, low] = [text, limit + 1];
  }
  return fitting;
}

export function serializeWebOutputWithPerSourceLimit(output: WebOutput, limit: number): string {
  if ('pages' in output) {
    const pages = output.pages.map((page) => ({ ...page, content: cutText(page.content, limit, CUT_MARK) }));
    return JSON.stringify({ ...output, pages }, null, 2);
  }
  const results = output.results.map((result) => {
    const description = cutText(result.description, limit);
    // Description and content share one limit, and the description is served first: with a limit
    // of 300 and a description of 120, the content gets 180.
    const content = result.content && cutText(result.content, limit - description.length, CUT_MARK);
    return { ...result, description, content };
  });
  return JSON.stringify({ ...output, results }, null, 2);
}

/** The numbered sources of a result; empty when it names none. */
export function webSourceIndex(text: string): string {
  const output = parseJson(text);
  if (!isRecord(output)) return '';
  const results = listOf(output, 'results');
  // An empty `results` falls back to `pages`. The number is the entry's place in the list, so if
  // the second of three has no address, the lines are numbered 1 and 3.
  const lines = ((results?.length ? results : listOf(output, 'pages')) ?? []).flatMap((entry, index) => {
    if (!isRecord(entry) || !textOf(entry, 'url')) return [];
    return `${index + 1}. ${[textOf(entry, 'title'), textOf(entry, 'url')].filter(Boolean).join('   ')}`;
  });
  return lines.length === 0 ? '' : ['Sources:', ...lines].join('\n');
}
