/*
 * Replaces the commands, events and search of chrome.downloads with calls over the line, if the
 * namespace exists. Queries are filtered and sorted here, on the list that the line returns, and
 * erasing builds on that search. A new download still starts through the engine's own method. The
 * returned handler raises the same event objects that the extension listens to.
 */
import { downloadFits } from '../../../../lib/extensions/download-filters.ts';
import { asynchronous, type Callable, type Namespace, SuppliedEvent, supply } from './interfaces.ts';
import type { Line } from './line.ts';
import type { Handlers } from './preamble.ts';

type Item = Record<string, unknown>;
const COMMANDS = ['cancel', 'pause', 'resume'] as const;
const EVENTS = ['onCreated', 'onChanged', 'onErased', 'onDeterminingFilename'] as const;

/** The app's own list, in place of the engine's. */
export function supplyDownloads(line: Line): Handlers | void {
  const downloads = chrome['downloads'] as Namespace | undefined;
  if (!downloads) return undefined;
  const events = new Map<string, SuppliedEvent>(EVENTS.map((name) => [name, new SuppliedEvent()]));
  for (const [name, event] of events) supply(downloads, name, event);
  for (const name of COMMANDS)
    supply(
      downloads,
      name,
      asynchronous((id: number) => line.call('downloads.command', name, id)),
    );

  const search = async (query: Item): Promise<Item[]> => {
    const { limit, orderBy, query: words, ...fields } = query;
    const texts = (words as string[] | undefined) ?? [];
    const found = (await line.call('downloads.items')).filter(
      (item) =>
        Object.entries(fields).every(([key, value]) => downloadFits(item, key, value)) &&
        texts.every((text) => [item['url'], item['filename']].some((value) => String(value).includes(text))),
    );
    // Only the first key of orderBy counts. '-startTime' sorts by startTime and then reverses, so
    // the latest comes first.
    const [order = '-startTime'] = (orderBy as string[] | undefined) ?? [];
    const key = order.replace(/^-/, '');
    // Numeric collation puts 9 before 10, which a plain comparison of strings would not.
    found.sort((one, other) => String(one[key]).localeCompare(String(other[key]), undefined, { numeric: true }));
    if (order.startsWith('-')) found.reverse();
    // A limit of 0 returns everything found, as does none.
    return typeof limit === 'number' && limit > 0 ? found.slice(0, limit) : found;
  };
  supply(downloads, 'search', asynchronous(search));
  supply(
    downloads,
    'erase',
    asynchronous(async (query: Item) => {
      const ids = (await search(query)).map(({ id }) => id as number);
      await Promise.all(ids.map((id) => line.call('downloads.command', 'erase', id)));
      return ids;
    }),
  );
  const start = (downloads['download'] as Callable).bind(downloads);
  supply(
    downloads,
    'download',
    asynchronous(async (options: Item) => {
      // If the engine rejects the download, nothing is claimed. The caller gets the number from
      // the claim, not the engine's result.
      await start(options);
      return line.call('downloads.claim', new URL(String(options['url']), location.href).href);
    }),
  );
  return {
    // Listeners of onDeterminingFilename expect a suggest callback as their last argument; this
    // one does nothing.
    downloads: ({ name, args }) =>
      events.get(name)?.raise(...args, ...(name === 'onDeterminingFilename' ? [() => void 0] : [])),
  };
}
