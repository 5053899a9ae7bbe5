import { useState } from 'react';
import type { ProductAccountStatus } from '../../lib/types/product-account.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { Setting } from './setting.tsx';

/** The reader's account with the product's own online service. */
export function AccountSetting() {
  const { api, notices } = useWorkspace();
  const [changed, setChanged] = useState<ProductAccountStatus | null>(null);
  const [asks, setAsks] = useState(false);
  const asked = useAnswer('account', () => api.invoke('reroruvAccount:status'));
  const account = changed ?? asked?.value;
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
  const { api, notices } = useWorkspace();
  const [details, setDetails] = useState({
    apiBase: last.apiBase ?? '',
    email: last.email ?? '',
    password: '',
    name: '',
  });
  const fieldOf = (name: keyof typeof details) => ({
    className: 'field',
    spellCheck: false,
    value: details[name],
    onChange: (event: { target: { value: string } }) => setDetails({ ...details, [name]: event.target.value }),
  });
  const submit = async () => {
    const { name, ...others } = details;
    const account = await notices.attempt(() =>
      api.invoke('reroruvAccount:signIn', { ...others, ...(name.trim() && { name }) }),
    );
    if (account) onDone(account);
    return Boolean(account);
  };
  return (
    <FormDialog
      title="Sign in"
      confirm={details.name.trim() ? 'Create the account' : 'Sign in'}
      ready={Boolean(details.apiBase.trim() && details.email.trim() && details.password)}
      onSubmit={submit}
      onClose={onClose}
    >
      <label className="line">
        Service
        <input {...fieldOf('apiBase')} autoFocus={!details.apiBase} placeholder="https://…" />
      </label>
      <label className="line">
        Email
        <input {...fieldOf('email')} type="email" />
      </label>
      <label className="line">
        Password
        <input {...fieldOf('password')} type="password" />
      </label>
      <label className="line">
        Name
        <input {...fieldOf('name')} placeholder="Only for a new account" />
      </label>
    </FormDialog>
  );
}

const hostOf = ({ apiBase = '' }: ProductAccountStatus): string => URL.parse(apiBase)?.host ?? apiBase;
