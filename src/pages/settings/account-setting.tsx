/*
 * Shows whether the reader is signed in to an online service, and lets them sign in, create an
 * account or sign out. The status comes from a first question and, after that, from what signing
 * in or out returns. `SignIn` hands its result up through `onDone`, so both ways end in the same
 * state.
 */
import { useState } from 'react';
import type { ProductAccountStatus } from '../../lib/types/product-account.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { TextLine } from '../ui/text-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { useFields } from '../ui/use-fields.ts';
import { Setting } from './setting.tsx';

/** The reader's account with the product's own online service. */
export function AccountSetting() {
  const { api, notices } = useWorkspace();
  // The status that the last sign-in or sign-out returned. It goes before `asked`, whose answer
  // dates from when the page opened.
  const [changed, setChanged] = useState<ProductAccountStatus | null>(null);
  const [asks, setAsks] = useState(false);
  const asked = useAnswer('account', () => api.invoke('reroruvAccount:status'));
  const account = changed ?? asked?.value;
  // Nothing is drawn until a status is known, and a failed question leaves the setting out as
  // well.
  if (!account) return null;
  const signOut = () => void notices.attempt(async () => setChanged(await api.invoke('reroruvAccount:signOut')));
  return (
    <Setting
      name="Online account"
      note={
        account.signedIn
          ? `${account.email ?? ''} at ${hostOf(account)}`
          : 'With a service whose address you know. The app works without one.'
      }
    >
      {account.signedIn ? (
        <button type="button" className="plain" onClick={signOut}>
          Sign out
        </button>
      ) : (
        <button type="button" className="plain" onClick={() => setAsks(true)}>
          Sign in
        </button>
      )}
      {asks && <SignIn last={account} onDone={setChanged} onClose={() => setAsks(false)} />}
    </Setting>
  );
}

function SignIn({
  last,
  onDone,
  onClose,
}: {
  last: ProductAccountStatus;
  onDone: (account: ProductAccountStatus) => void;
  onClose: () => void;
}) {
  const { api } = useWorkspace();
  // Filled once from the last known status when the dialog mounts, so a returning reader has only
  // the password to type. The password itself starts empty.
  const [details, field] = useFields({
    apiBase: last.apiBase ?? '',
    email: last.email ?? '',
    password: '',
    name: '',
  });
  const submit = async () => {
    // The name decides between signing in and creating an account. If it is blank the field is
    // left out of the request altogether, not sent as an empty text.
    const { name, ...others } = details;
    onDone(await api.invoke('reroruvAccount:signIn', { ...others, ...(name.trim() && { name }) }));
  };
  return (
    <FormDialog
      title="Sign in"
      confirm={details.name.trim() ? 'Create the account' : 'Sign in'}
      ready={Boolean(details.apiBase.trim() && details.email.trim() && details.password)}
      onSubmit={submit}
      onClose={onClose}
    >
      <TextLine label="Service" {...field('apiBase')} autoFocus={!details.apiBase} placeholder="https://…" />
      <TextLine label="Email" {...field('email')} type="email" />
      <TextLine label="Password" {...field('password')} type="password" />
      <TextLine label="Name" {...field('name')} placeholder="Only for a new account" />
    </FormDialog>
  );
}

/**
 * Shortens the base address to its host, with the port if it has one, and drops scheme and path.
 * `URL.parse` gives null for text that is no address, and then the text is shown as it is.
 */
const hostOf = ({ apiBase = '' }: ProductAccountStatus): string => URL.parse(apiBase)?.host ?? apiBase;
