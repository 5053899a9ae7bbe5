/*
 * Lists the stashes of a checkout, shows the chosen one in a revision sheet and offers to make,
 * bring back or drop one. A stash is identified by its commit hash throughout, in the choice as in
 * the calls to git; its id is only displayed. Popping and dropping share one path through the
 * checkout's act, which also turns a conflict into a message instead of a failure.
 */
import type { GitStash } from '../../lib/types/source-control/git.ts';
import { sentenceOf } from '../state/notices.ts';
import { useStore } from '../state/store.ts';
import { List } from '../ui/patterns/list.tsx';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';
import { moment } from '../ui/times.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { useNow } from '../ui/use-now.ts';
import type { Checkout } from './checkout.ts';
import type { ViewProps } from './git-page.tsx';
import { openGit } from './git-subject.ts';
import { RevisionSheet } from './revision-sheet.tsx';

/**
 * Takes off the prefix that git puts before a stash's own message: "On main: try colours" becomes
 * "try colours". Only the part up to the first colon goes, and a message such as "WIP on main: …"
 * stays whole.
 */
const titleOf = ({ message }: GitStash): string => message.replace(/^On [^:]+: /, '');

export function StashesView({ checkout, snapshot: { status }, chosen, onChoose, above, bar }: ViewProps) {
  const { api, projectId, scope } = checkout;
  const now = useNow(60_000);
  const answer = useAnswer('', () => api.invoke('git:listStashes', projectId, scope), useStore(checkout.looks));
  const stashes = answer?.value ?? [];
  // The chosen stash can be gone after a pop or drop; the first one is shown then, and no sheet at
  // all when the list is empty.
  const stash = stashes.find(({ commit }) => commit === chosen) ?? stashes[0];
  const items = stashes.map((each) => ({
    id: each.commit,
    name: titleOf(each),
    fact: moment(each.date, now),
    under: each.branch ?? 'No branch',
  }));
  // A failed read leaves the list empty too, so the mark and the words tell it from having no
  // stash. The button needs at least one staged or unstaged change.
  const end = answer ? (
    <>
      {stashes.length === 0 && (
        <StateLine mark={answer.value ? 'todo' : 'fail'}>{answer.failure ?? 'Nothing is stashed.'}</StateLine>
      )}
      <button
        type="button"
        className="quiet"
        disabled={status.stagedChanges + status.unstagedChanges === 0}
        onClick={() => checkout.dialog.set({ kind: 'stash' })}
      >
        Stash the changes…
      </button>
    </>
  ) : (
    <WorkingLine>Reading the stashes</WorkingLine>
  );
  return (
    <List
      label="Stashes"
      above={above}
      bar={bar}
      groups={[{ items }]}
      chosen={stash?.commit}
      onChoose={onChoose}
      end={end}
    >
      {stash && <StashSheet key={JSON.stringify(stash)} checkout={checkout} stash={stash} />}
    </List>
  );
}

/**
 * Its key is the whole stash as JSON, so a change in any field mounts a new sheet and the file
 * picked before is forgotten.
 */
function StashSheet({ checkout, stash }: { checkout: Checkout; stash: GitStash }) {
  const { api, projectId, scope } = checkout;
  const { id, commit, branch } = stash;
  const use = (what: string, channel: 'git:popStash' | 'git:dropStash') => {
    // The watch begins before git is called, so that navigation during the call counts. After a
    // conflict the git page opens only if hasGoneOn() is false.
    const hasGoneOn = checkout.workspace.navigation.watch();
    return checkout.act(what, async () => {
      await api.invoke(channel, projectId, commit, scope).catch((error: unknown) => {
        // With the m flag, any line of the error that begins with "CONFLICT " counts. Such an
        // error is swallowed, so act sees the work as done; every other one is thrown on.
        if (!/^CONFLICT /m.test(sentenceOf(error))) throw error;
        if (!hasGoneOn()) openGit(checkout.workspace, checkout.place);
        checkout.tell('The stash came back with conflicts. It is kept until you drop it.');
      });
    });
  };
  const drop = () =>
    checkout.askThen(`Drop “${titleOf(stash)}”?`, 'The changes that it holds are lost.', 'Drop', () =>
      use('Dropping the stash', 'git:dropStash'),
    );
  return (
    <RevisionSheet
      checkout={checkout}
      revision={commit}
      title={titleOf(stash)}
      lead={
        <>
          <code>{id}</code>
          {branch && ` from ${branch}`}
        </>
      }
      files={useAnswer(commit, () => api.invoke('git:stashDiff', projectId, commit, scope))}
      diffOf={(path) => api.invoke('git:stashFileDiff', projectId, commit, path, scope)}
      actions={
        <>
          <button type="button" className="plain" onClick={() => void use('Bringing the stash back', 'git:popStash')}>
            Bring it back
          </button>
          <button type="button" className="quiet" onClick={drop}>
            Drop…
          </button>
        </>
      }
    />
  );
}
