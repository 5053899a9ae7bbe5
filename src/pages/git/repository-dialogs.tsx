import { useState } from 'react';
import { useStore } from '../state/store.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { FailedAnswer, StateLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import type { DialogProps } from './git-dialogs.tsx';
import { TextLine } from '../ui/text-line.tsx';
import { withItsSecret, withoutSecret } from './remote-address.ts';

/** Whoever wanted to push, and had nowhere to, has it pushed there. */
export function RemotesDialog({
  checkout,
  thenPush = false,
  onClose,
}: DialogProps & { thenPush?: boolean | undefined }) {
  const { api, projectId, scope } = checkout;
  const remotes = useAnswer('', () => api.invoke('git:remotes', projectId, scope), useStore(checkout.looks))?.value;
  const [typedName, setName] = useState<string>();
  const [url, setUrl] = useState('');
  const name = typedName ?? (remotes?.length === 0 ? 'origin' : '');
  const existing = remotes?.find((remote) => remote.name === name.trim());
  const submit = async () => {
    const isSaved = await checkout.act('Saving the remote', () =>
      existing
        ? api.invoke('git:setRemoteUrl', projectId, name, withItsSecret(url, existing.url), scope)
        : api.invoke('git:addRemote', projectId, name, url, scope),
    );
    if (isSaved && thenPush) void checkout.remote.push();
    return isSaved;
  };
  const remove = (remote: string) =>
    checkout.askThen(
      `Remove the remote ${remote}?`,
      'Local branches stop tracking it. Nothing changes on the remote itself.',
      'Remove',
      () => checkout.act('Removing the remote', () => api.invoke('git:removeRemote', projectId, remote, scope)),
    );
  return (
    <FormDialog
      title="Remotes"
      confirm={existing ? 'Change the address' : thenPush ? 'Add it, then push' : 'Add the remote'}
      ready={name.trim() !== '' && url.trim() !== ''}
      onSubmit={submit}
      onClose={onClose}
    >
      {remotes?.length === 0 && <p className="why">This repository has no remote yet. Add one to push and pull.</p>}
      {remotes?.map((remote) => (
        <div key={remote.name} className="record">
          <code>{remote.name}</code>
          <span className="cut" title={withoutSecret(remote.url)}>
            {withoutSecret(remote.url)}
          </span>
          <button
            type="button"
            className="quiet"
            aria-label={`Change ${remote.name}`}
            onClick={() => {
              setName(remote.name);
              setUrl(withoutSecret(remote.url));
            }}
          >
            Change
          </button>
          <button
            type="button"
            className="quiet"
            aria-label={`Remove ${remote.name}`}
            onClick={() => remove(remote.name)}
          >
            Remove
          </button>
        </div>
      ))}
      <TextLine label="Name" value={name} onChange={setName} />
      <TextLine label="Address" autoFocus placeholder="https://… or git@…" value={url} onChange={setUrl} />
    </FormDialog>
  );
}

export function IdentityDialog({ checkout, onClose }: DialogProps) {
  const { api, projectId, scope } = checkout;
  const known = useAnswer('', () => api.invoke('git:getIdentity', projectId, scope))?.value;
  const [typed, setTyped] = useState<{ name?: string; email?: string }>({});
  const identity = { name: known?.name ?? '', email: known?.email ?? '', ...typed };
  const submit = () =>
    checkout.act('Saving the identity', () => api.invoke('git:setIdentity', projectId, identity, scope));
  return (
    <FormDialog
      title="Identity"
      confirm="Save"
      ready={identity.name.trim() !== '' && identity.email.trim() !== ''}
      onSubmit={submit}
      onClose={onClose}
    >
      <p className="why">Commits in this repository carry this name and address.</p>
      <TextLine label="Name" autoFocus value={identity.name} onChange={(name) => setTyped({ ...typed, name })} />
      <TextLine label="Email" value={identity.email} onChange={(email) => setTyped({ ...typed, email })} />
    </FormDialog>
  );
}

export function CredentialsDialog({ checkout, onClose }: DialogProps) {
  const { projectId, workspace } = checkout;
  const { api } = workspace;
  const answer = useAnswer('', () => api.invoke('git:getCredentialStatus', projectId), useStore(checkout.looks));
  const { configured = false, secureStorageAvailable = true } = answer?.value ?? {};
  const [token, setToken] = useState('');
  const submit = () => checkout.act('Saving the token', () => api.invoke('git:setCredential', projectId, token.trim()));
  const remove = () => checkout.act('Removing the token', () => api.invoke('git:removeCredential', projectId));
  return (
    <FormDialog
      title="Credentials"
      confirm={configured ? 'Replace the token' : 'Save the token'}
      ready={secureStorageAvailable && token.trim() !== ''}
      onSubmit={submit}
      onClose={onClose}
    >
      <p className="why">
        A personal access token for this project. Pull, push and sync send it to origin’s host over HTTPS, and it serves
        for GitHub while no account is signed in. Without one, git uses its own credentials.
      </p>
      {answer?.failure && <FailedAnswer of={answer} />}
      {configured && (
        <StateLine
          mark="done"
          action={
            <button type="button" className="quiet" onClick={() => void remove()}>
              Remove it
            </button>
          }
        >
          A token is stored.
        </StateLine>
      )}
      {!secureStorageAvailable && (
        <StateLine mark="fail">No token can be stored while this desktop has no unlocked keyring.</StateLine>
      )}
      <TextLine
        label="Token"
        type="password"
        autoComplete="off"
        autoFocus
        disabled={!secureStorageAvailable}
        value={token}
        onChange={setToken}
      />
    </FormDialog>
  );
}
