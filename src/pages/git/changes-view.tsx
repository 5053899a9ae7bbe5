/*
 * Draws a checkout's changes: the list and the commit form in the pane, a bar for integration, and
 * one file in the main area. The choice arrives as an id, and shownChange turns it into an entry
 * of the present snapshot, so that it survives a file being staged or gone. That entry decides the
 * rest: a conflicted one gets the conflict editor and a button in the bar, any other its diff with
 * actions that go through the shared checkout.
 */
import { Ellipsis } from 'lucide-react';
import type { GitFileChange } from '../../lib/types/source-control/git.ts';
import { useSelected, useStore } from '../state/store.ts';
import { Frame } from '../ui/patterns/frame.tsx';
import { IconButton } from '../ui/icon-button.tsx';
import { Menu } from '../ui/menu.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { changeEntries, discard, groupOf, idOf, stage, unstage } from './change-actions.ts';
import { ChangeList } from './change-list.tsx';
import type { Checkout } from './checkout.ts';
import { CommitForm } from './commit-form.tsx';
import { openConflicts } from './conflict-document.ts';
import { ConflictEditor } from './conflict-editor.tsx';
import { FileDiff } from './file-diff.tsx';
import type { ViewProps } from './git-page.tsx';
import { IntegrationBar } from './integration-bar.tsx';

export function ChangesView({ checkout, snapshot, chosen, onChoose, above }: ViewProps) {
  const props = { checkout, snapshot };
  const change = shownChange(snapshot.status.changes, chosen);
  const isConflict = change?.status === 'conflicted';
  return (
    <Frame
      paneLabel="Changes"
      pane={
        <>
          {above}
          <ChangeList {...props} chosen={change} onChoose={onChoose} />
          <CommitForm {...props} />
        </>
      }
      bar={
        <IntegrationBar {...props}>
          {isConflict && <MarkResolved checkout={checkout} path={change.path} />}
        </IntegrationBar>
      }
    >
      {change &&
        (isConflict ? (
          <ConflictEditor key={change.path} {...props} path={change.path} />
        ) : (
          <ChangeDiff checkout={checkout} change={change} />
        ))}
    </Frame>
  );
}

/** A file that was staged stays on the screen; after a resolved conflict comes the next. */
function shownChange(changes: readonly GitFileChange[], chosen = ''): GitFileChange | undefined {
  // Object.groupBy leaves out a group without files, hence the empty defaults.
  const { conflicts = [], staged = [], working = [] } = Object.groupBy(changes, groupOf);
  // Cuts after the first colon, so a path with colons of its own stays whole. Without a choice
  // indexOf gives -1, and the path is the empty text.
  const path = chosen.slice(chosen.indexOf(':') + 1);
  const moved = changes.find((change) => change.path === path);
  // The exact id wins. A conflict comes before the same path under another id, or a file that was
  // just resolved and staged would hold the screen while other conflicts wait.
  return changes.find((change) => idOf(change) === chosen) ?? conflicts[0] ?? moved ?? staged[0] ?? working[0];
}

function ChangeDiff({ checkout, change }: { checkout: Checkout; change: GitFileChange }) {
  const { api, projectId, scope } = checkout;
  const { path, oldPath, staged } = change;
  // The looks counter goes in beside the id because a file can be edited again while its entry in
  // the status stays the same.
  const answer = useAnswer(
    idOf(change),
    () => api.invoke('git:diff', projectId, path, staged, scope),
    useStore(checkout.looks),
  );
  return (
    <FileDiff path={path} note={oldPath && `was ${oldPath}`} answer={answer}>
      {!staged && (
        <button type="button" className="quiet" onClick={() => discard(checkout, [change])}>
          Discard…
        </button>
      )}
      <button type="button" className="plain" onClick={() => (staged ? unstage : stage)(checkout, [change])}>
        {staged ? 'Unstage' : 'Stage'}
      </button>
      <Menu
        entries={() => changeEntries(checkout, change)}
        trigger={<IconButton label="More of this file" icon={Ellipsis} title="More" />}
      />
    </FileDiff>
  );
}

function MarkResolved({ checkout, path }: { checkout: Checkout; path: string }) {
  const document = useSelected(checkout.conflicts.documents, (all) => all.get(path));
  const busy = useStore(checkout.busy);
  // Without a document there is nothing to hand to markResolved, and while other work runs the
  // button stays off too.
  const isReady = document !== undefined && openConflicts(document) === 0 && !busy;
  return (
    <button
      type="button"
      className={isReady ? 'primary' : 'plain'}
      disabled={!isReady}
      onClick={() => void (document && checkout.conflicts.markResolved(path, document))}
    >
      Mark as resolved
    </button>
  );
}
