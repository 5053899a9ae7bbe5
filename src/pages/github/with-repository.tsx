/*
 * Decides whether a project's repository on GitHub can be asked, and shows either what the caller
 * draws for it or one line on what is missing. `readAccess` looks for the origin first and for a
 * credential second; `useAccess` wraps it in an answer that `WithRepository` turns into children,
 * a wait, a failure or a way out. The two ways out lead to a dialog or to the sign-in, and
 * `useAccess` watches both the dialog and the active account.
 */
import { Fragment, type ReactNode } from 'react';
import { checkoutOf } from '../git/checkout.ts';
import type { FilePlace } from '../state/file-place.ts';
import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace, type Workspace } from '../state/workspace.ts';
import { Frame } from '../ui/patterns/frame.tsx';
import { FailedAnswer, StateLine, WorkingLine } from '../ui/state-line.tsx';
import { type Answer, useAnswer } from '../ui/use-answer.ts';
import { githubAccountOf } from './github-account.ts';
import { findOrigin } from './github-places.ts';
import { type GitHubRepository, repositoryOf } from './github-repository.ts';
import './github.css';

/** `asker` tells one account's view of the repository from another's. */
type Access = { repository: GitHubRepository; asker: string } | 'no origin' | 'signed out';

async function readAccess(workspace: Workspace, projectId: string): Promise<Access> {
  const target = await findOrigin(workspace, projectId);
  // The origin comes first: without one, neither the account nor the credential is looked up,
  // whatever their state.
  if (!target) return 'no origin';
  const { activeAccountId } = await githubAccountOf(workspace).load();
  // An active account is enough, so the credential status is asked for only where there is none. A
  // configured credential then opens the repository without an account.
  if (!activeAccountId && !(await workspace.api.invoke('git:getCredentialStatus', projectId)).configured)
    return 'signed out';
  // Without an account the asker is the fixed word 'token', so going from a stored token to an
  // account changes it.
  return { repository: repositoryOf(workspace, projectId, target), asker: activeAccountId ?? 'token' };
}

/** Whether a project's repository on GitHub can be asked. */
export function useAccess(place: FilePlace): Answer<Access> | null {
  const workspace = useWorkspace();
  const { projectId } = place;
  // The checkout's dialogs change the remotes and the token.
  const dialog = useSelected(checkoutOf(workspace, place).dialog, (open) => open?.kind);
  const accountId = useSelected(githubAccountOf(workspace).status, (status) => status?.activeAccountId);
  // The last argument is text that differs once the account changes or a dialog opens or closes:
  // "undefined undefined" turns into "undefined remotes" while the remotes are edited, and back
  // afterwards.
  return useAnswer(projectId, () => readAccess(workspace, projectId), `${accountId} ${dialog}`);
}

/** A tab of the project page that shows its repository on GitHub, or one line on why it can't. */
export function WithRepository({
  projectId,
  what,
  above,
  children,
}: {
  projectId: string;
  what: string;
  /** Tabs that lead to what needs no GitHub. */
  above?: ReactNode;
  children: (repository: GitHubRepository) => ReactNode;
}) {
  const access = useAccess({ projectId });
  // Both refusals are plain strings, so an object here can only be the granted case. The key
  // mounts the children anew when the asker changes, so nothing they hold in state passes from one
  // account to the next.
  if (typeof access?.value === 'object')
    return <Fragment key={access.value.asker}>{children(access.value.repository)}</Fragment>;
  return (
    <Frame pane={above} paneLabel="Kinds">
      {!access && <WorkingLine>Asking GitHub</WorkingLine>}
      {access?.failure && <FailedAnswer of={access} />}
      {access?.value === 'no origin' && <NoOriginLine projectId={projectId} />}
      {access?.value === 'signed out' && <SignInLine projectId={projectId} what={what} />}
    </Frame>
  );
}

function NoOriginLine({ projectId }: { projectId: string }) {
  const checkout = checkoutOf(useWorkspace(), { projectId });
  return (
    <StateLine
      mark="todo"
      action={
        <button type="button" className="plain" onClick={() => checkout.bringUp({ kind: 'remotes' })}>
          Remotes
        </button>
      }
    >
      This project has no origin on GitHub.
    </StateLine>
  );
}

/** `what` is what there would be to see: "its pull requests". */
export function SignInLine({ projectId, what }: { projectId: string; what: string }) {
  const workspace = useWorkspace();
  const account = githubAccountOf(workspace);
  // While the status is still null this is undefined, and the line offers to store a token instead
  // of signing in.
  const canSignIn = useStore(account.status)?.configured;
  const storeToken = () => checkoutOf(workspace, { projectId }).bringUp({ kind: 'credentials' });
  return (
    <StateLine
      mark="todo"
      action={
        <button type="button" className="plain" onClick={canSignIn ? () => account.dialog.set('sign-in') : storeToken}>
          {canSignIn ? 'Sign in' : 'Credentials'}
        </button>
      }
    >
      {canSignIn ? 'Sign in to GitHub' : 'Store a GitHub token for this project'} to see {what}.
    </StateLine>
  );
}
