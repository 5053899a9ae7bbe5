import { Fragment, type ReactNode } from 'react';
import { queryWords, spacedWords } from '../../lib/search/query-evidence.ts';
import { HAS_UNSPACED, plainText, spacedText, splitUnspaced } from '../../lib/search/words.ts';

/** How well a title answers a query: 0 for not at all; every word of the query must begin a word of the title. */
export function rankOf(title: string, query: string): number {
  if (!query) return 1;
  const words = spacedWords(title);
  const places = queryWords(query).map((word) => words.indexOf(spacedWords(word)));
  if (!places.length || places.includes(-1)) return 0;
  return plainText(title).startsWith(plainText(query)) ? 4 : places[0] === 0 ? 3 : 2;
}

/** Marks the words that were found. */
export function highlight(title: string, query: string): ReactNode {
  const words = queryWords(query);
  if (!words.length) return title;
  const wanted = [...words, ...words.flatMap(splitUnspaced)].map(plainText);
  return title.split(/([\p{L}\p{N}\p{M}]+)/u).map((piece, index) => {
    const plain = plainText(piece);
    const hit = wanted.find((want) => spacedText(plain).includes(spacedText(want)));
    if (hit === undefined) return piece;
    if (!HAS_UNSPACED.test(piece)) return <b key={index}>{piece}</b>;
    const at = plain.indexOf(hit);
    return (
      <Fragment key={index}>
        {piece.slice(0, at)}
        <b>{piece.slice(at, at + hit.length)}</b>
        {piece.slice(at + hit.length)}
      </Fragment>
    );
  });
}
