/*
 * Gathers commands, threads and the hits of features into one list under one search field.
 * Commands and thread titles are matched while rendering, conversation texts are searched after a
 * short pause, and features answer in their own time. Palette holds the query and gives its
 * trimmed form to the hooks, and useHits merges and orders what they return. Both asynchronous
 * hooks store a result together with the query it answers and hand it out only while that query is
 * current, so old results do not stand under new words.
 */
import { useEffect, useMemo, useState } from 'react';
import { INBOX_PROJECT_ID, type Thread } from '../../lib/types/thread.ts';
import type { Command } from '../feature.ts';
import { hasThread } from '../state/conditions.ts';
import { sentenceOf } from '../state/notices.ts';
import { prepareSearch, searchThreads, type ThreadHit } from '../state/thread-search.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace, type Workspace } from '../state/workspace.ts';
import { faceOf } from '../threads/thread-face.ts';
import { useKeys } from '../ui/use-keys.ts';
import { Chooser, type Hit } from './chooser.tsx';
import { firstOf } from './first-of.ts';
import { findCommands, rankOf } from './matching.tsx';
import { noteUse, usedLast } from './used-commands.ts';

const MOST_COMMANDS = 8;
const MOST_THREADS = 8;
/**
 * One shared empty list keeps its identity between renders. A fresh one each time would make the
 * memo in useHits run again, since it depends on the hits.
 */
const NOTHING: readonly Hit[] = [];
const NO_FAILURES: readonly string[] = [];

/** One field that reaches every command, every thread and every file. */
export function Palette() {
  const workspace = useWorkspace();
  const { navigation, threads } = workspace;
  const keys = useKeys();
  const inTexts = hasThread(workspace) && keys('ide-search');
  const [query, setQuery] = useState('');
  const others = useHitsOfFeatures(query.trim());
  // Whole means that the thread list is no longer partial, which null stands for here, and that
  // the features have all answered. Until then the empty message says "so far".
  const isWhole = useStore(threads.listed) === null && others.isWhole;
  useEffect(() => void threads.whole(), [threads]);
  const found = useFoundThreads(query.trim());
  const hits = useHits(query.trim(), found.hits, others.hits);
  // A set, so that the same sentence from both sources is told once.
  const failures = new Set([...found.failures, ...others.failures]);
  return (
    <Chooser
      label="Search and commands"
      placeholder="Find a command, a thread or a file"
      // A model that is still being loaded may find something yet.
      nothing={`Nothing is called that${isWhole ? '' : ' so far'}.${inTexts ? ` ${inTexts} searches the text of the project.` : ''}`}
      failure={[...failures].join(' ')}
      query={query}
      onQuery={setQuery}
      hits={hits}
      onClose={() => navigation.togglePalette(false)}
    />
  );
}

function useHits(query: string, found: readonly ThreadHit[], others: readonly Hit[]): Hit[] {
  const workspace = useWorkspace();
  const keys = useKeys();
  const all = useStore(workspace.threads.all);
  const projects = useStore(workspace.projects.list);
  const cards = useStore(workspace.waiting.cards);
  // It stands open for moments, in which its lines keep still.
  const [now] = useState(Date.now);

  return useMemo(() => {
    // With no query the limit is Infinity, so all commands are listed and the group keeps its
    // plain name. With a query and 11 matches, 8 are shown under "Commands, the first 8".
    const { shown: possible, group } = firstOf(
      findCommands(commandsFor(workspace), query, usedLast()),
      query ? MOST_COMMANDS : Infinity,
      'Commands',
    );
    const commands = possible.map((command, index): Hit => {
      // Not by its place in the list, where another may come to stand while somebody reaches for Enter.
      const namesakes = possible.slice(0, index).filter(({ title }) => title === command.title).length;
      // Two commands titled "Stop" become command-Stop-0 and command-Stop-1, which keeps the ids
      // distinct.
      return {
        id: `command-${encodeURIComponent(command.title)}-${namesakes}`,
        group,
        title: command.title,
        // The use is noted first, so a command that throws still counts as used.
        run: () => {
          noteUse(command.title);
          command.run(workspace);
        },
        ...(command.where && { where: command.where }),
        ...(command.byHand && { byHand: true }),
        ...(command.id && { keys: keys(command.id) }),
      };
    });
    const { navigation } = workspace;
    const openId = navigation.place.get().threadId;
    // A thread with no recorded time of leaving counts as 0. Such threads come after those that
    // were left, ordered by their last activity.
    const leftAt = ({ id }: Thread): number => (id === openId ? 0 : (navigation.leftAt(id) ?? 0));
    // For an empty query rankOf gives 1, so all threads but the open one pass.
    const titled = [...all.values()]
      .filter((thread) => rankOf(thread.title, query) > 0 && (query || thread.id !== openId))
      // With nothing typed, Enter goes back to the thread before this one.
      .sort((a, b) => (query ? 0 : leftAt(b) - leftAt(a)) || b.lastActivity - a.lastActivity);
    // A Map keeps the place of the first entry but the value of the last. Titles A and B with text
    // hits B and C give A, B, C, where B carries the snippet of its text hit.
    const hits = [
      ...new Map(
        [...titled.map((thread): ThreadHit => ({ thread })), ...found].map((hit) => [hit.thread.id, hit]),
      ).values(),
    ];
    const listed = firstOf(hits, MOST_THREADS, 'Threads');
    const threads = listed.shown.map((hit): Hit => {
      const { thread, snippet } = hit;
      const face = faceOf(workspace.threads.shown(thread), cards.get(thread.id) ?? [], now);
      const project =
        thread.projectId === INBOX_PROJECT_ID ? 'Chats' : projects?.find((each) => each.id === thread.projectId)?.name;
      return {
        id: `thread-${thread.id}`,
        group: query ? listed.group : 'Threads',
        title: thread.title,
        mark: face.mark,
        where: (
          <>
            <bdi>{project}</bdi>
            {project && face.fact && ', '}
            {face.fact}
          </>
        ),
        ...(snippet && { excerpt: snippet }),
        run: () => void workspace.openFound(hit),
      };
    });
    if (!query) return [...threads, ...commands];
    const threadIds = new Set(threads.map(({ id }) => id));
    // A feature may return a thread under the same id as one listed above. It is dropped here, as
    // ids have to be unique in the list.
    return [...commands, ...threads, ...others.filter(({ id }) => !threadIds.has(id))];
  }, [workspace, keys, all, projects, cards, found, others, now, query]);
}

/** Everything that can be done now, but for opening the palette. */
function commandsFor(workspace: Workspace): Command[] {
  // A command without an id cannot be one of the palette's own and stays. One without a condition
  // counts as possible.
  const { all, commands } = workspace.features;
  return [...commands, ...all.flatMap(({ commandsNow }) => commandsNow?.(workspace) ?? [])].filter(
    ({ id, when }) => !id?.startsWith('palette') && (when?.(workspace) ?? true),
  );
}

/** Each feature's hits join as they come. */
function useHitsOfFeatures(query: string): { hits: readonly Hit[]; failures: readonly string[]; isWhole: boolean } {
  const workspace = useWorkspace();
  const [found, setFound] = useState({ query: '', hits: NOTHING, failures: NO_FAILURES, isWhole: true });
  useEffect(() => {
    if (query.length < 2) return;
    let current = true;
    // Filled by the feature's index, so hits keep the order of the features whichever answers
    // first. Places still empty are skipped by flat().
    const byFeature: Hit[][] = [];
    const failures: string[] = [];
    const answers = workspace.features.all.map(async ({ paletteHits }, index) => {
      // A rejected answer turns into a sentence and an empty list, so one failing feature does not
      // hold back the hits of the others.
      const hits = await paletteHits?.(workspace, query).catch((error: unknown) => {
        failures.push(sentenceOf(error));
      });
      byFeature[index] = hits ?? [];
      // Early updates happen only for answers with hits. The update after all answers is the one
      // that sets isWhole.
      if (current && hits?.length) setFound({ query, hits: byFeature.flat(), failures, isWhole: false });
    });
    void Promise.all(answers).then(() => {
      if (current) setFound({ query, hits: byFeature.flat(), failures, isWhole: true });
    });
    return () => {
      current = false;
    };
  }, [workspace, query]);
  // Right after "lo" becomes "log" the state still belongs to "lo", so nothing is handed out and
  // isWhole is false. Queries under two characters are never sent and count as whole.
  return found.query === query ? found : { hits: NOTHING, failures: NO_FAILURES, isWhole: query.length < 2 };
}

const NOBODY: readonly ThreadHit[] = [];
const NOBODY_FOUND = { hits: NOBODY, failures: NO_FAILURES };

/** Threads whose conversation has the words. */
function useFoundThreads(query: string): { hits: readonly ThreadHit[]; failures: readonly string[] } {
  const { api } = useWorkspace();
  const [found, setFound] = useState({ query: '', hits: NOBODY, failures: NO_FAILURES });
  useEffect(() => prepareSearch(api), [api]);
  useEffect(() => {
    if (query.length < 2) return;
    let current = true;
    // Each change of the query clears the timer, so letters typed less than 120 ms apart lead to
    // one search.
    const timer = setTimeout(() => {
      // Asks for 9, one more than is shown, so that firstOf can tell that there are more than 8.
      searchThreads(api, query, { limit: MOST_THREADS + 1 }).then(
        (hits) => {
          if (current) setFound({ query, hits, failures: NO_FAILURES });
        },
        (error: unknown) => {
          if (current) setFound({ query, hits: NOBODY, failures: [sentenceOf(error)] });
        },
      );
    }, 120);
    return () => {
      current = false;
      clearTimeout(timer);
    };
  }, [api, query]);
  return found.query === query ? found : NOBODY_FOUND;
}
