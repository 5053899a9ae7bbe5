import { Check } from 'lucide-react';
import { useId, useState } from 'react';
import type { GitCommit } from '../../lib/types/source-control/git.ts';
import { folderKeyOf } from '../../lib/vantles/remote-scope-key.ts';
import { UnseenText } from '../files/unseen-text.tsx';
import { showKeys } from '../state/shortcuts.ts';
import { count } from '../ui/count.ts';
import { useStore } from '../state/store.ts';
import { unsavedWorkOf } from '../state/unsaved.ts';
import { useUnsaved } from '../ui/use-unsaved.ts';
import {
  commitStaged,
  committingMarkers,
  groupOf,
  hasMessage,
  isLastPushed,
  isLeftOut,
  stageForCommit,
} from './change-actions.ts';
import type { GitProps } from './checkout.ts';

const wholeMessage = ({ message, body }: GitCommit): string => `${message}\n\n${body}`.trim();

/** The message stays until its commit is made. */
export function CommitForm({ checkout, snapshot }: GitProps) {
  const { status, recent } = snapshot;
  const [last] = recent;
  const usualId = `commit message ${checkout.projectId} ${folderKeyOf(checkout.place.scopeBucketId ?? '')}`;
  // Words for another commit don't take the place of a merge's own message.
  const id = usualId + (status.mergeMessage ?? '');
  const unsaved = useUnsaved(
    id,
    // Git finishes a commit also when the app has ended meanwhile.
    last && wholeMessage(last),
  );
  const typed = unsaved.content;
  const unseen = useId();
  const [isCommitting, setIsCommitting] = useState(false);
  /** The commit that stood there when the reader chose to amend it; another may have followed since. */
  const [chosen, setChosen] = useState<GitCommit>();
  const isMerge = status.conflictState === 'merge';
  // In the middle of a rebase the last commit may be somebody else's.
  const canAmend = last !== undefined && status.conflictState === 'none' && status.conflicted.length === 0;
  const amended = canAmend ? chosen : undefined;
  const amends = amended !== undefined;
  // What is typed while a hook runs is for the next commit, and doesn't go on behind the message of this one.
  const isSent = useStore(checkout.isMessageSent);
  const message = isSent ? '' : (typed ?? (amended ? wholeMessage(amended) : (status.mergeMessage ?? '')));
  const hasOwnContent = amends || isMerge || status.stagedChanges > 0;
  // With nothing staged, a commit takes it all. In the middle of a rebase that may be meant for a later one.
  const all =
    hasOwnContent || status.conflictState !== 'none'
      ? []
      : status.changes.filter((change) => groupOf(change) === 'working' && !isLeftOut(change));
  const hasContent = hasOwnContent || all.length > 0;
  const isReady = status.conflicted.length === 0 && hasContent && message.trim() !== '' && !isCommitting;

  const commit = async () => {
    const { api, projectId, scope } = checkout;
    const askedAt = Date.now();
    setIsCommitting(true);
    checkout.isMessageSent.set(true);
    const isMade = await checkout.act(
      'Committing',
      async () => {
        await stageForCommit(checkout, all, askedAt);
        await (amended
          ? api.invoke('git:amend', projectId, message, amended.hash, scope)
          : commitStaged(checkout, message));
        checkout.workspace.notices.say('Committed.');
      },
      ({ recent: [now] }) => now !== undefined && now.hash !== last?.hash && hasMessage(now, message),
    );
    setIsCommitting(false);
    if (isMade || checkout.snapshot?.recent[0]?.hash !== amended?.hash) setChosen(undefined);
    const work = unsavedWorkOf(checkout.workspace);
    const since = (work.all.get().get(id)?.content ?? null) as string | null;
    if (isMade && typed !== null) unsaved.settle(typed);
    // Also when that was taken back, and the message with it.
    else if (!isMade && since !== typed) unsaved.change([message, since].filter(Boolean).join('\n\n'));
    const left = work.all.get().get(id);
    if (isMade && left && id !== usualId) {
      const content = [work.all.get().get(usualId)?.content, left.content].filter(Boolean).join('\n\n');
      work.put(usualId, content ? { ...left, content } : null);
      work.put(id, null);
    }
    checkout.isMessageSent.set(false);
  };
  const submit = () => {
    if (!isReady) return;
    if (amends && isLastPushed(snapshot)) {
      checkout.askThen(
        'Amend a commit that is pushed?',
        'The remote keeps the old commit. Replacing it there takes a force push, which this app never makes.',
        'Amend',
        commit,
      );
    } else committingMarkers(checkout, commit);
  };
  const name = () => {
    if (amends) return 'Amend';
    if (isMerge) return status.conflicted.length > 0 ? 'Commit' : 'Commit the merge';
    if (all.length > 0) return all.length === 1 ? 'Commit 1 file' : `Commit all ${count(all.length, 'file')}`;
    return status.stagedChanges > 0 ? `Commit ${count(status.stagedChanges, 'file')}` : 'Commit';
  };
  return (
    <form
      className="commit"
      onSubmit={(event) => {
        event.preventDefault();
        submit();
      }}
    >
      <UnseenText id={unseen} files={checkout.workspace.folders.at(checkout.place).files} reader="The commit" />
      <textarea
        className="field"
        rows={3}
        aria-label="Commit message"
        aria-describedby={unseen}
        placeholder={isSent ? 'What the next commit does' : 'What this commit does'}
        value={message}
        onChange={(event) => {
          checkout.isMessageSent.set(false);
          unsaved.change(event.target.value || (amends || status.mergeMessage ? '' : null));
        }}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return;
          event.preventDefault();
          submit();
        }}
      />
      <div className="answers">
        <button
          type="submit"
          className={isReady ? 'primary' : 'plain'}
          disabled={!isReady}
          // Once all is committed it stays disabled. Whoever pressed it by a key goes on with the message.
          onClick={({ detail }) => detail === 0 && checkout.writeMessage()}
        >
          {name()}
          {isReady && <kbd>{showKeys('Mod Enter', checkout.api.windowInfo.platform)}</kbd>}
        </button>
        {status.conflicted.length > 0 ? (
          <span className="fact">when no conflict is left</span>
        ) : (
          !hasContent &&
          message.trim() !== '' && (
            <span className="fact">{status.clean ? 'when something has changed' : 'when something is staged'}</span>
          )
        )}
        {canAmend && (
          <button
            type="button"
            role="checkbox"
            className="option tick inline"
            aria-label="Amend the last commit"
            aria-checked={amends}
            onClick={() => setChosen(amends ? undefined : last)}
          >
            <kbd>{amends && <Check />}</kbd>
            <span>
              Amend<span className="which"> the last commit</span>
            </span>
          </button>
        )}
      </div>
    </form>
  );
}
