/*
 * Draws the dialog that is set in the checkout's dialog store, or nothing while that is null.
 * Whoever sets the store opens a dialog; its kind picks the component, and what else it holds,
 * such as a branch or a commit, is handed on as props.
 */
import { useStore } from '../state/store.ts';
import { DeleteBranchDialog, DivergedDialog, NewBranchDialog, SyncDialog } from './branch-dialogs.tsx';
import type { GitProps } from './checkout.ts';
import { ResetDialog, StashDialog, TakeOutDialog } from './history-dialogs.tsx';
import { CredentialsDialog, IdentityDialog, RemotesDialog } from './repository-dialogs.tsx';

export interface DialogProps extends GitProps {
  onClose: () => void;
}

export function GitDialogs({ checkout, snapshot }: GitProps) {
  const dialog = useStore(checkout.dialog);
  const props = {
    checkout,
    snapshot,
    // Closes only the dialog that this render drew. If it has already put another one into the
    // store, its own close comes too late to take that away.
    onClose: () => checkout.dialog.update((open) => (open === dialog ? null : open)),
  };
  switch (dialog?.kind) {
    // Null has no kind and ends up here.
    case undefined:
      return null;
    case 'branch':
      return <NewBranchDialog {...props} />;
    case 'delete-branch':
      return <DeleteBranchDialog {...props} branch={dialog.branch} />;
    case 'diverged':
      return <DivergedDialog {...props} thenPush={dialog.thenPush} />;
    case 'sync':
      return <SyncDialog {...props} />;
    case 'stash':
      return <StashDialog {...props} paths={dialog.paths} />;
    case 'reset':
      return <ResetDialog {...props} commit={dialog.commit} />;
    case 'take-out':
      return <TakeOutDialog {...props} commit={dialog.commit} files={dialog.files} />;
    case 'remotes':
      return <RemotesDialog {...props} thenPush={dialog.thenPush} />;
    case 'identity':
      return <IdentityDialog {...props} />;
    case 'credentials':
      return <CredentialsDialog {...props} />;
  }
}
