/*
 * Shows the GitHub accounts and runs the sign-in by device code. The account's `dialog` store
 * decides which of the two is seen, and null closes the dialog; the list is drawn from its
 * `status` store, which switching and signing out replace with the reply. A sign-in asks for a
 * code, shows it and polls until GitHub decides or the time is up. On success the accounts are
 * loaded again and the list returns, while leaving the sign-in aborts the polling.
 */
import { Dialog } from '@base-ui/react/dialog';
import { useEffect, useEffectEvent, useState } from 'react';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { GitHubAuthStatus, GitHubDeviceCode } from '../../lib/types/source-control/github.ts';
import { sentenceOf } from '../state/notices.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FailedAnswer, StateLine, WorkingLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { GITHUB_NOTICE, githubAccountOf } from './github-account.ts';
import { isWebAddress } from './reading-lines.tsx';
import './github.css';

const EXPIRED = 'The code has expired, or the sign-in was declined.';

/** The accounts that are signed in, and the way to one more. */
export function AccountDialog() {
  const workspace = useWorkspace();
  const account = githubAccountOf(workspace);
  const status = useStore(account.status);
  const isSigningIn = useStore(account.dialog) === 'sign-in';
  const answer = useAnswer('', () => account.load());
  // The dialog turns back to the list only after the accounts have been loaded, so DeviceFlow
  // stays in view until then.
  const signedIn = async () => {
    await account.load();
    workspace.notices.dismiss(GITHUB_NOTICE);
    account.dialog.set('accounts');
  };
  return (
    <Dialog.Root
      open
      onOpenChange={(open) => open || account.dialog.set(null)}
      // Whoever comes back from GitHub clicks anywhere in the window, and the approval would find nobody.
      disablePointerDismissal={isSigningIn}
    >
      <Dialog.Portal>
        <Dialog.Backdrop className="backdrop" />
        <Dialog.Popup className="dialog form-dialog">
          <Dialog.Title>GitHub account</Dialog.Title>
          {answer?.failure !== undefined ? (
            <FailedAnswer of={answer} />
          ) : (
            !status && <WorkingLine>Reading the accounts</WorkingLine>
          )}
          {status && (isSigningIn ? <DeviceFlow onSignedIn={() => void signedIn()} /> : <Accounts status={status} />)}
          <div className="answers">
            {status?.configured && !isSigningIn && (
              <button
                type="button"
                className={status.connected ? 'plain' : 'primary'}
                onClick={() => account.dialog.set('sign-in')}
              >
                {status.connected ? 'Sign in again or as another' : 'Sign in'}
              </button>
            )}
            <Dialog.Close className="quiet">{isSigningIn ? 'Cancel' : 'Close'}</Dialog.Close>
          </div>
        </Dialog.Popup>
      </Dialog.Portal>
    </Dialog.Root>
  );
}

/**
 * Without a client id there is only an explanation. Otherwise the active account can be signed out
 * and the others switched to. The picture comes from `user`, so just the active account can have
 * one, and only as a data: address; the rest get an empty avatar.
 */
function Accounts({ status: { configured, accounts, user } }: { status: GitHubAuthStatus }) {
  const workspace = useWorkspace();
  const { api, notices } = workspace;
  // Both calls answer with the new status, which goes straight into the store without another
  // read. If the call rejects, the store is not set and the list stays as it was.
  const change = (work: () => Promise<GitHubAuthStatus>) =>
    void notices.attempt(async () => githubAccountOf(workspace).status.set(await work()));
  if (!configured) {
    return (
      <p className="why">
        This build has no client id to sign in with. Store a token for the project under Git, Credentials: all but the
        Inbox works with it.
      </p>
    );
  }
  return (
    <>
      <p className="why">
        {accounts.length > 0
          ? 'All projects speak to GitHub as the active account.'
          : 'Nobody is signed in. A project with a token of its own uses that.'}
      </p>
      {accounts.map(({ id, login, name, active }) => (
        <div key={id} className="record">
          {active && user?.avatarUrl?.startsWith('data:') ? (
            <img className="avatar" src={user.avatarUrl} alt="" />
          ) : (
            <i className="avatar" />
          )}
          <span className="cut">
            <b>{login || 'An account without a name yet'}</b> {name}
          </span>
          {active && <span className="fact">active</span>}
          <button
            type="button"
            className="quiet"
            onClick={() =>
              change(() => (active ? api.invoke('github:logout') : api.invoke('github:switchAccount', id)))
            }
          >
            {active ? 'Sign out' : 'Switch to it'}
          </button>
        </div>
      ))}
    </>
  );
}

/**
 * An empty flow means that the code is still awaited, one with a code that the user has to
 * approve, one with a failure that the attempt is over. Each update replaces the whole object, so
 * whatever should stay has to be passed again.
 */
interface Flow {
  code?: GitHubDeviceCode;
  /** Why GitHub didn't answer the last time. */
  waiting?: string;
  failure?: string;
}

function DeviceFlow({ onSignedIn }: { onSignedIn: () => void }) {
  const { api } = useWorkspace();
  // Serves only as a dependency of the effect: raising it ends the former attempt and starts one
  // with a new code.
  const [attempt, setAttempt] = useState(0);
  const [{ code, waiting, failure }, setFlow] = useState<Flow>({});
  // The parent passes a new function on each render. As a dependency of the effect it would
  // restart the sign-in and ask for another code; as an effect event it is left out and the latest
  // one is still called.
  const finish = useEffectEvent(onSignedIn);
  useEffect(() => {
    const stop = new AbortController();
    // signIn resolves after an abort just as after a success, so the signal has to be checked
    // before finishing. A late error of an aborted attempt must not show in the one that follows
    // it.
    signIn(api, stop.signal, setFlow).then(
      () => stop.signal.aborted || finish(),
      (error: unknown) => stop.signal.aborted || setFlow({ failure: sentenceOf(error) }),
    );
    // Runs when the dialog or the sign-in is left and before another attempt starts.
    return () => stop.abort();
  }, [api, attempt]);
  if (failure) {
    const again = (
      <button
        type="button"
        className="plain"
        onClick={() => {
          // Takes the failure away, so that the line about asking for a code shows until the new
          // one is there.
          setFlow({});
          setAttempt(attempt + 1);
        }}
      >
        Try again
      </button>
    );
    return (
      <StateLine mark="fail" action={again}>
        {failure}
      </StateLine>
    );
  }
  if (!code) return <WorkingLine>Asking GitHub for a code</WorkingLine>;
  return (
    <>
      <p className="why">Enter this code on GitHub.</p>
      <div className="line">
        <code className="device-code">{code.userCode}</code>
        {isWebAddress(code.verificationUri) && (
          <a
            className="primary"
            href={code.verificationUri}
            target="_blank"
            rel="noreferrer"
            title={code.verificationUri}
            onClick={() => void navigator.clipboard.writeText(code.userCode)}
          >
            Copy it and open GitHub
          </a>
        )}
      </div>
      <StateLine mark="run">{waiting ?? 'Waiting for your approval there'}</StateLine>
    </>
  );
}

/** Ends when the account is signed in or the signal is given. */
async function signIn(api: PageApi, signal: AbortSignal, show: (flow: Flow) => void): Promise<void> {
  const code = await api.invoke('github:startDeviceFlow');
  // The lifetime is in seconds and the clock in milliseconds: 900 gives an end 900,000 ms from
  // now. The loop checks it before each wait, so the last poll can come slightly after it.
  const end = Date.now() + code.expiresIn * 1_000;
  if (!signal.aborted) show({ code });
  while (Date.now() < end) {
    // GitHub lengthens the interval for good when one poll comes too early.
    await new Promise((resolve) => setTimeout(resolve, code.interval * 1_000 + 500));
    // The abort does not cut the wait short; with an interval of 5 the loop wakes after 5,500 ms
    // at the latest, sees the signal here and sends no further poll.
    if (signal.aborted) return;
    const result = await api.invoke('github:poll', code.deviceCode);
    if (result.status === 'authorized') return;
    // Leaves the loop for the same error that running out of time ends in.
    if (result.status === 'expired') break;
    if (result.status === 'error') throw new Error(`The sign-in failed: ${result.message}`);
    // The code is passed again because the flow is replaced whole. Without a `waiting` message the
    // one from an earlier retry disappears and the usual line returns.
    show({ code, ...(result.status === 'retrying' && { waiting: result.message }) });
  }
  throw new Error(EXPIRED);
}
