import type { ReactNode } from 'react';

/** How well a title answers a query: 0 for not at all; every word of the query must begin a word of the title. */
export function rankOf(title: string, query: string): number {
  if (!query) return 1;
  const words = wordsOf(title);
  const wanted = wordsOf(query);
  const places = wanted.map((want) => words.findIndex((word) => word.startsWith(want)));
  if (!wanted.length || places.includes(-1)) return 0;
  return title.toLowerCase().startsWith(query.toLowerCase()) ? 4 : places[0] === 0 ? 3 : 2;
}

/** Marks the words that were found. */
export function highlight(title: string, query: string): ReactNode {
  const wanted = wordsOf(query);
  if (!wanted.length) return title;
  return title.split(/([\p{L}\p{N}]+)/u).map((piece, index) => {
    const hit = wanted.find((want) => piece.toLowerCase().startsWith(want));
    return hit ? <b key={index}>{piece}</b> : piece;
  });
}

function wordsOf(text: string): string[] {
  return text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
}
