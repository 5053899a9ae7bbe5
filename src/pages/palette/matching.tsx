import { Fragment, type ReactNode } from 'react';
import { queryWords, spacedWords } from '../../lib/search/query-evidence.ts';
import { HAS_UNSPACED, plainText, spacedText, splitUnspaced } from '../../lib/search/words.ts';
import type { Command } from '../feature.ts';
import { versionOf } from '../state/unsaved.ts';

/** How well a title answers a query: 0 for not at all; every word of the query must begin a word of the title. */
export function rankOf(title: string, query: string): number {
  if (!query) return 1;
  const words = spacedWords(title);
  const places = queryWords(query).map((word) => words.indexOf(spacedWords(word)));
  if (!places.length || places.includes(-1)) return 0;
  return plainText(title).startsWith(plainText(query)) ? 4 : places[0] === 0 ? 3 : 2;
}

/** What a command is about comes after these. */
const LEAD = /^(?:(?:show|open) (?:the )?|this thread: )/i;

/** The commands that answer a query, the likeliest first: those last used, then what can be done, then settings. */
export function findCommands(commands: readonly Command[], query: string, used: readonly string[]): Command[] {
  return commands
    .map((command) => {
      const { title, also = '', isSetting } = command;
      const named = Math.max(rankOf(title, query), rankOf(title.replace(LEAD, ''), query));
      const rank = named || rankOf(`${title} ${also}`, query) / 4;
      const use = used.indexOf(versionOf(title));
      return { command, rank, order: [use === -1 ? used.length : use, named ? 0 : 1, isSetting ? 1 : 0, -rank] };
    })
    .filter(({ rank }) => rank > 0)
    .sort((a, b) => a.order.map((each, at) => each - (b.order[at] ?? 0)).find((by) => by !== 0) ?? 0)
    .map(({ command }) => command);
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
