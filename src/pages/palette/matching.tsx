import type { ReactNode } from 'react';
import { foundPlaces } from '../../lib/search/found-places.ts';
import { queryWords, spacedWords } from '../../lib/search/query-evidence.ts';
import { plainText } from '../../lib/search/words.ts';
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
  const places = foundPlaces(title, query);
  return [
    ...places.flatMap(({ from, to }, index) => [
      title.slice(places[index - 1]?.to ?? 0, from),
      <b key={from}>{title.slice(from, to)}</b>,
    ]),
    title.slice(places.at(-1)?.to ?? 0),
  ];
}
