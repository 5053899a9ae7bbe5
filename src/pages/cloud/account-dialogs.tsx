/*
 * Adds a cloud account, reconnects one, and tries a connection before or after it is saved. Both
 * dialogs only supply a title, a condition and a way to save to ConnectionDialog, which holds the
 * typed address and token and passes them back. Once saving has worked it refreshes the cloud
 * state, so that open pages read again. The test also stands inside that form, where it is given
 * the values that are not saved yet.
 */
import { type ReactNode, useState } from 'react';
import type { CloudDeploymentAccount } from '../../lib/types/source-control/cloud-deployment.ts';
import { sentenceOf } from '../state/notices.ts';
import { count } from '../ui/count.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { TextLine } from '../ui/text-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { KIND, useCloud } from './cloud-state.ts';

interface Connection {
  baseUrl: string;
  token: string;
}

type Outcome = { mark: 'run' | 'done' | 'fail'; sentence: string };

/** Tries an account, with whatever a form would change of it. */
export function ConnectionTest({ accountId, ...connection }: Partial<Connection> & { accountId?: string | undefined }) {
  const { api } = useCloud();
  const [outcome, setOutcome] = useState<Outcome>({ mark: 'run', sentence: '' });
  const test = async () => {
    setOutcome({ mark: 'run', sentence: 'Asking the platform' });
    try {
      // The account's id is left out when there is none, as for an account still to be added.
      // Address and token go along as far as the caller gave them; with an id alone, neither is
      // sent.
      const input = { providerKind: KIND, ...connection, ...(accountId && { accountId }) } as const;
      const { containerCount } = await api.invoke('cloudDeploy:testAccount', input);
      setOutcome({ mark: 'done', sentence: `It works, and sees ${count(containerCount, 'container')}.` });
    } catch (error) {
      // Each failure of the call ends here as a sentence, which is why the button may drop the
      // promise.
      setOutcome({ mark: 'fail', sentence: sentenceOf(error) });
    }
  };
  return (
    <StateLine
      mark={outcome.sentence ? outcome.mark : 'todo'}
      action={
        <button type="button" className="plain" onClick={() => void test()}>
          Test the connection
        </button>
      }
    >
      {outcome.sentence || 'Not tested yet.'}
    </StateLine>
  );
}

export function AddAccountDialog({
  onAdded,
  onClose,
}: {
  /**
   * Called with the new id only after the account was created, and before the refresh. The list
   * may therefore not contain that id yet.
   */
  onAdded: (accountId: string) => unknown;
  onClose: () => void;
}) {
  const { api } = useCloud();
  const [label, setLabel] = useState('');
  // Undefined until the providers are known. The title says 'cloud' for that time, and the address
  // fills in later unless the reader has typed one.
  const provider = useAnswer('', () => api.invoke('cloudDeploy:listProviders'))?.value?.find(
    ({ kind }) => kind === KIND,
  );
  return (
    <ConnectionDialog
      title={`Add a ${provider?.name ?? 'cloud'} account`}
      confirm="Add"
      baseUrl={provider?.baseUrl}
      isReady={({ baseUrl, token }) => [label, baseUrl, token].every((text) => text.trim() !== '')}
      save={async ({ baseUrl, token }) =>
        onAdded((await api.invoke('cloudDeploy:createAccount', KIND, label, token, baseUrl)).id)
      }
      onClose={onClose}
    >
      <TextLine label="Name" autoFocus value={label} onChange={setLabel} />
    </ConnectionDialog>
  );
}

interface ReconnectProps {
  projectId: string;
  account: CloudDeploymentAccount;
  onClose: () => void;
}

/**
 * Can be submitted without a token, unlike the dialog for adding: the placeholder tells the reader
 * that the present one stays.
 */
export function ReconnectDialog({ projectId, account, onClose }: ReconnectProps) {
  const { api } = useCloud();
  return (
    <ConnectionDialog
      title={`Reconnect ${account.label}`}
      confirm="Reconnect"
      accountId={account.id}
      baseUrl={account.baseUrl}
      isReady={() => true}
      save={(connection) =>
        api.invoke('cloudDeploy:reconnectAccount', {
          projectId,
          providerKind: KIND,
          accountId: account.id,
          ...connection,
        })
      }
      onClose={onClose}
    />
  );
}

interface ConnectionProps {
  title: string;
  confirm: string;
  /**
   * Given for an existing account only; it sets the placeholder of the token and goes along with
   * the test.
   */
  accountId?: string;
  baseUrl: string | undefined;
  isReady: (connection: Connection) => boolean;
  save: (connection: Connection) => Promise<unknown>;
  onClose: () => void;
  children?: ReactNode;
}

function ConnectionDialog({ accountId, baseUrl: known = '', isReady, save, children, ...dialog }: ConnectionProps) {
  const { refresh } = useCloud();
  // The state stays undefined until somebody types, so an address that becomes known late still
  // shows up in the field. A field that was emptied holds '' and not undefined, and so does not
  // jump back to the known address.
  const [baseUrl = known, setBaseUrl] = useState<string>();
  const [token, setToken] = useState('');
  const submit = async () => {
    // A rejection leaves through here to the form, and the refresh is skipped.
    await save({ baseUrl, token });
    refresh();
  };
  // The test is keyed by address and token, so an edit of either mounts a new one and the earlier
  // result disappears with the values it was about.
  return (
    <FormDialog {...dialog} ready={isReady({ baseUrl, token })} onSubmit={submit}>
      {children}
      <TextLine label="Base URL" placeholder="https://" value={baseUrl} onChange={setBaseUrl} />
      <TextLine
        label="API token"
        type="password"
        autoComplete="off"
        placeholder={accountId && 'Stays as it is'}
        value={token}
        onChange={setToken}
      />
      <p className="fact">Build logs need an administrator’s token with the right read:sensitive.</p>
      <ConnectionTest key={`${baseUrl} ${token}`} accountId={accountId} baseUrl={baseUrl} token={token} />
    </FormDialog>
  );
}
