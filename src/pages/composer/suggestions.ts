/*
 * Finds the word before the cursor that calls for suggestions, and gathers what it may stand for.
 * calledWord reads sign, position and letters from the text; useSuggestions waits until the
 * letters rest and then asks for commands after a slash, or for files, conversations and mentions
 * of features after an at sign. Answers are tied to the place of the word, so one word's letters
 * are not looked up for another. What is there already is reordered by the newest letters while
 * the next answer is pending.
 */
import { useEffect, useState } from 'react';
import { plainText } from '../../lib/search/words.ts';
import type { Thread } from '../../lib/types/thread.ts';
import type { DraftReference } from '../state/drafts.ts';
import { placeOfThread, reach } from '../state/file-place.ts';
import { wordOfTitle } from '../state/prompt-references.ts';
import { useWorkspace } from '../state/workspace.ts';
import { useAnswer } from '../ui/use-answer.ts';

/** What a word that is being typed may stand for. */
export interface Suggestion {
  id: string;
  /** Takes the place of the word, without its sign. */
  word: string;
  title: string;
  where: string;
  reference?: DraftReference;
}

/** The word before the cursor, when it begins with a sign that calls for suggestions. */
export interface CalledWord {
  sign: '/' | '@';
  /**
   * Index of the sign itself, so the range from here to the cursor covers sign and query.
   */
  from: number;
  query: string;
}

const MOST = 8;

/** A reference stands behind a space, an opening bracket or quotation mark, or a character of a script that writes no spaces. */
const REFERENCE = /(?:^|[\s\p{Ps}\p{Pi}،؛\p{scx=Han}\p{scx=Hiragana}\p{scx=Katakana}\p{scx=Thai}])[@＠](\S*)$/u;

/** A command stands at the beginning. */
export function calledWord(text: string, cursor: number): CalledWord | null {
  // Only what stands before the cursor counts, so a cursor in the middle of a word gives a shorter
  // query.
  const before = text.slice(0, cursor);
  const command = /^[/／](\S*)$/.exec(before);
  if (command) return { sign: '/', from: 0, query: command[1] ?? '' };
  const reference = REFERENCE.exec(before);
  return reference ? { sign: '@', from: cursor - (reference[1]?.length ?? 0) - 1, query: reference[1] ?? '' } : null;
}

export function useSuggestions(thread: Thread, called: CalledWord | null): Suggestion[] {
  const workspace = useWorkspace();
  const { api, features, threads } = workspace;
  // Stays the same while letters are added to one word, and changes with the thread, the sign or
  // the position.
  const place = called ? `${thread.id} ${called.sign}${called.from}` : '';
  const letters = called?.query ?? '';
  const [settled, setSettled] = useState({ place, letters });
  useEffect(() => {
    // Each new letter clears the timer of the one before, so a search starts only after 60 ms
    // without a change.
    const timer = setTimeout(() => setSettled({ place, letters }), 60);
    return () => clearTimeout(timer);
  }, [place, letters]);

  const ask = async (): Promise<Suggestion[]> => {
    // At a new place the settled letters still belong to the word before, so nothing is asked
    // until they catch up.
    if (!called || settled.place !== place) return [];
    const query = settled.letters.toLowerCase();
    if (called.sign === '/') {
      const commands = await api.invoke('agent:listCommands', thread.projectId, thread.id);
      // A command matches from the start of any of its parts: "git-review" is tried as
      // "git-review" and as "review", so "rev" finds it. Separators are made alike on both sides,
      // so "git:rev" finds it too. Names that begin with the query as typed come first, the others
      // follow by name.
      return commands
        .filter(({ name }) =>
          name
            .toLowerCase()
            .split(/[-_:.]/)
            .some((_, index, parts) => parts.slice(index).join('-').startsWith(query.replaceAll(/[_:.]/g, '-'))),
        )
        .sort(
          (a, b) =>
            Number(b.name.toLowerCase().startsWith(query)) - Number(a.name.toLowerCase().startsWith(query)) ||
            a.name.localeCompare(b.name),
        )
        .slice(0, MOST)
        .map(({ id, name, description = '' }) => ({ id, word: name, title: `/${name}`, where: description }));
    }
    const there = reach(api, placeOfThread(thread));
    // Without letters the top folder is listed. A failed search counts as no files, so that
    // conversations and mentions still appear.
    const entries = query
      ? await there.api.invoke('projectFiles:search', there.projectId, query, 'all', ...there.rest).catch(() => [])
      : await there.api.invoke('projectFiles:list', there.projectId, '', ...there.rest);
    const paths = entries.map(({ kind, name, path }): Suggestion => ({
      id: path,
      word: path,
      title: name,
      where: path === name ? '' : path,
      reference: { kind, word: path, path },
    }));
    // The titles are filtered from the store, so the whole list of threads has to be there first.
    if (query) await threads.whole();
    const named = query
      ? [...threads.all.get().values()].filter(
          (each) => each.id !== thread.id && plainText(each.title).includes(plainText(query)),
        )
      : [];
    const conversations = named.slice(0, 3).map(({ id, projectId, title }): Suggestion => {
      const word = wordOfTitle(title);
      return {
        id,
        word,
        title,
        where: 'Conversation',
        reference: { kind: 'thread', word, threadId: id, projectId, title },
      };
    });
    // The features are asked at the same time, and one that fails or has no mentions adds nothing.
    const added = await Promise.all(
      features.all.map(async ({ mentions }) => (await mentions?.(workspace, thread, query).catch(() => [])) ?? []),
    );
    const others = [...added.flat().slice(0, 4), ...conversations];
    // The others are 4 mentions and 3 conversations at most, so of the 8 places at least one is
    // left for a file; with no others, files may take all 8.
    return [...paths.slice(0, MOST - others.length), ...others];
  };
  const answer = useAnswer(place, ask, settled);
  if (!called) return [];
  // Until the newest letters are looked for there is what fewer of them found, and Enter takes the first.
  const query = plainText(called.query);
  const fits = ({ word, title }: Suggestion) => Number(plainText(`${word} ${title}`).includes(query));
  // The sort is stable: suggestions that fit the newest letters move to the front, and within both
  // groups the order of the answer remains.
  return (answer?.value ?? []).toSorted((a, b) => fits(b) - fits(a));
}
