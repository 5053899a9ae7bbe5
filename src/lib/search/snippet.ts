import { queryWords } from './query-evidence.ts';
import { plainText, splitUnspaced } from './words.ts';

const FTS_QUERY_TOKEN_LIMIT = 16;
const PLAIN_LENGTH = 160;
const SNIPPET_BEFORE = 60;
const SNIPPET_AFTER = 120;
const ROWS_PER_RESULT = 4;
const MAX_MESSAGE_ROWS = 200;

/** A readable piece of the text around the first word of the query it holds. */
export function buildSnippet(rawText: string, rawQuery: string): string {
  const text = rawText.replace(/\s+/g, ' ').trim();
  const plain = plainText(text);
  const hits = queryWords(rawQuery)
    .slice(0, FTS_QUERY_TOKEN_LIMIT)
    .flatMap(splitUnspaced)
    .map((token) => plain.indexOf(plainText(token)))
    .filter((position) => position !== -1);
  if (hits.length === 0) return text.slice(0, PLAIN_LENGTH);
  const hit = Math.min(...hits);
  const start = Math.max(0, hit - SNIPPET_BEFORE);
  const end = Math.min(text.length, hit + SNIPPET_AFTER);
  return `${start > 0 ? '…' : ''}${text.slice(start, end)}${end < text.length ? '…' : ''}`;
}

/** 3 for the very title, 2 for its beginning, 1 for any other match. */
export function titleMatchScore(title: string, raw: string): 1 | 2 | 3 {
  const [name, query] = [plainText(title), plainText(raw)];
  if (name === query) return 3;
  return name.startsWith(query) ? 2 : 1;
}

/** How many message rows a search of so many results reads. */
export function threadSearchMessageLimit(limit: number): number {
  return Math.min(MAX_MESSAGE_ROWS, limit * ROWS_PER_RESULT);
}
