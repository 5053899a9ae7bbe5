import { Ellipsis } from 'lucide-react';
import { useDeferredValue, useState } from 'react';
import type { GitCommit, GitRemoteUpdate, GitStatus } from '../../lib/types/source-control/git.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { List, type ListGroup } from '../ui/patterns/list.tsx';
import { Menu, type MenuEntry } from '../ui/menu.tsx';
import { FailedAnswer, StateLine, WorkingLine } from '../ui/state-line.tsx';
import { dayAndTime, moment } from '../ui/times.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { useNow } from '../ui/use-now.ts';
import type { Checkout } from './checkout.ts';
import { valueOf } from './git-failures.ts';
import type { ViewProps } from './git-page.tsx';
import { RevisionSheet } from './revision-sheet.tsx';

const PAGE = 50;
const LARGEST_PAGE = 200;
const MOST_SEARCHED = 256;

export function HistoryView({ checkout, snapshot, chosen, onChoose, above, bar }: ViewProps) {
  const { api, projectId, scope } = checkout;
  const now = useNow(60_000);
  const [query, setQuery] = useState('');
  const [wanted, setWanted] = useState(PAGE);
  const words = useDeferredValue(query.trim().slice(0, MOST_SEARCHED));
  const version = JSON.stringify([snapshot.recent, snapshot.branches, wanted]);
  const answer = useAnswer(words, () => readHistory(checkout, wanted, words), version);
  const updates = useAnswer('', () => api.invoke('git:remoteUpdates', projectId, scope), version)?.value ?? [];
  const commits = answer?.value?.commits ?? [];
  const commit = commits.find(({ hash }) => hash === chosen) ?? commits[0];
  const sections = words ? new Map([['', commits]]) : byPush(commits, snapshot.status, updates, now);
  const groups = [...sections].map(([name, members]): ListGroup => ({
    name,
    items: members.map((each) => ({
      id: each.hash,
      name: each.message || each.shortHash,
      fact: moment(each.date, now),
      under: [each.author, ...each.refs.map((ref) => ref.name)].join(', '),
      menu: () => commitEntries(checkout, each),
    })),
  }));
  const end = () => {
    if (!answer) return <WorkingLine>Reading the history</WorkingLine>;
    if (!answer.value) return <FailedAnswer of={answer} />;
    if (commits.length === 0)
      return <StateLine mark="todo">{words ? 'No commit says that.' : 'No commit yet.'}</StateLine>;
    return (
      answer.value.hasMore && (
        <button type="button" className="quiet" onClick={() => setWanted(wanted + LARGEST_PAGE)}>
          Show older commits
        </button>
      )
    );
  };
  return (
    <List
      label="Commits"
      above={above}
      bar={bar}
      search={{ query, onQuery: setQuery }}
      groups={groups}
      chosen={commit?.hash}
      onChoose={onChoose}
      end={end()}
    >
      {commit && <CommitSheet key={commit.hash} checkout={checkout} commit={commit} now={now} />}
    </List>
  );
}

/** From the newest on, since a new or rewritten commit moves every page. */
async function readHistory({ api, projectId, scope }: Checkout, wanted: number, words: string) {
  const commits = new Map<string, GitCommit>();
  for (let offset = 0; offset < wanted; offset += LARGEST_PAGE) {
    const limit = Math.min(LARGEST_PAGE, wanted - offset);
    const page = await api.invoke('git:log', projectId, limit, offset, words || undefined, scope);
    for (const commit of page) commits.set(commit.hash, commit);
    if (page.length < limit) return { commits: [...commits.values()], hasMore: false };
  }
  return { commits: [...commits.values()], hasMore: true };
}

/** Under the moment at which they, or a commit on top of them, first reached the upstream, as far as this clone knows. */
export function byPush(
  commits: readonly GitCommit[],
  { upstream }: Pick<GitStatus, 'upstream'>,
  updates: readonly GitRemoteUpdate[],
  now: number,
) {
  const isPartlyPushed = commits.some(({ unpushed }) => unpushed);
  const earlier = upstream ? `On ${upstream}` : isPartlyPushed ? 'On a remote' : '';
  const reached = new Map<string, GitRemoteUpdate>();
  return Map.groupBy(commits, ({ hash, parents, unpushed }) => {
    if (unpushed) return 'Not pushed';
    const update = updates.findLast(({ sha }) => sha === hash) ?? reached.get(hash);
    if (!update) return earlier;
    for (const parent of parents) if (update.at < (reached.get(parent)?.at ?? Infinity)) reached.set(parent, update);
    return `${update.kind === 'push' ? 'Pushed' : 'Fetched'} ${dayAndTime(update.at, now)}`;
  });
}

function commitEntries(checkout: Checkout, commit: GitCommit): MenuEntry[] {
  const { api, projectId, scope, dialog, workspace } = checkout;
  const takeOut = async () =>
    dialog.set({ kind: 'take-out', commit, files: await api.invoke('git:commitDiff', projectId, commit.hash, scope) });
  const remove = () =>
    checkout.askThen(
      `Delete the commit ${commit.shortHash}?`,
      `The changes of “${commit.message}” leave this branch, and the commits after it are made anew, without the merge commits among them and what those alone changed. If it was pushed, the remote keeps it: this app never force-pushes.`,
      'Delete',
      () =>
        checkout.act('Deleting the commit', async () =>
          valueOf(await api.invoke('git:deleteCommit', projectId, commit.hash, scope)),
        ),
    );
  const isPlain = commit.parents.length < 2;
  return [
    { label: 'Copy the hash', run: () => void navigator.clipboard.writeText(commit.hash) },
    { label: 'Reset the branch to here…', apart: true, run: () => dialog.set({ kind: 'reset', commit }) },
    { label: 'Take files out of it…', disabled: !isPlain, run: () => void workspace.notices.attempt(takeOut) },
    { label: 'Delete this commit…', disabled: commit.parents.length === 0, run: remove },
  ];
}

function CommitSheet({ checkout, commit, now }: { checkout: Checkout; commit: GitCommit; now: number }) {
  const { api, projectId, scope } = checkout;
  const { hash, shortHash, author, date, message, body } = commit;
  return (
    <RevisionSheet
      checkout={checkout}
      revision={hash}
      title={message || shortHash}
      lead={
        <>
          <code>{shortHash}</code> by <bdi>{author}</bdi>, {dayAndTime(date, now)}
        </>
      }
      body={body}
      files={useAnswer(hash, () => api.invoke('git:commitDiff', projectId, hash, scope))}
      diffOf={(path) => api.invoke('git:commitFileDiff', projectId, hash, path, scope)}
      actions={
        <Menu
          entries={() => commitEntries(checkout, commit)}
          trigger={<IconButton label="More of this commit" icon={Ellipsis} title="More" />}
        />
      }
    />
  );
}
