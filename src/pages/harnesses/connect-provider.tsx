/*
 * Lets the person connect a provider by one of three dialogs: a form that takes an API key, the
 * provider's own steps in `SignIn`, or `AddProviderDialog` for one that is given by its address.
 * `ConnectProvider` holds the chosen provider, the key and the route as state, and swaps the
 * dialog once `isSigningIn` or `isByAddress` is true. The routes meet in `connected`, which tells
 * the news, informs the harnesses and lets a waiting thread go on. `SignIn` begins a login over
 * IPC, follows it through events and cancels it in the cleanup of its effect.
 */
import { useEffect, useEffectEvent, useRef, useState, type Ref } from 'react';
import type {
  LoginNotice,
  LoginPrompt,
  OAuthLoginEvent,
  OfferedProvider,
} from '../../lib/types/providers/provider-account.ts';
import { providerOfKeyIn, readApiKey } from '../../lib/providers/api-key.ts';
import { AddProviderDialog } from '../providers/add-provider-dialog.tsx';
import { sentenceOf } from '../state/notices.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { keepPastedLines } from '../ui/keep-pasted-lines.ts';
import { Pick } from '../ui/pick.tsx';
import { FailedAnswer, StateLine, WorkingLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import type { Connection } from './harnesses.ts';

/** Connects one of the providers that an agent knows, by a pasted key or the provider's own sign-in. */
export function ConnectProvider({ harnessId, account: known, providerId: wantedId = '', thread }: Connection) {
  const workspace = useWorkspace();
  const { api, harnesses, notices } = workspace;
  const rows = useStore(harnesses.rows) ?? [];
  const offered = useAnswer(harnessId, () => api.invoke('providerAccounts:listOffered', harnessId));
  // The provider of a known account comes before the wanted one; an empty id means that nothing is
  // chosen yet.
  const [providerId, setProviderId] = useState(known?.providerId ?? wantedId);
  const [key, setKey] = useState('');
  const keyField = useRef<HTMLInputElement>(null);
  const [use, setUse] = useState('');
  const [isSigningIn, setIsSigningIn] = useState(false);
  const [isByAddress, setIsByAddress] = useState(false);
  // Undefined until the offered list has come, and also while the id is not in that list, so the
  // code below must allow for both.
  const provider = offered?.value?.find(({ id }) => id === providerId);
  /** A key may turn out to be for another provider, which is then connected beside it. */
  const account = known?.providerId && known.providerId !== providerId ? undefined : known;
  const close = () => harnesses.connecting.set(null);
  // The thread goes on only after `harnesses.connected` has settled well; if that rejects,
  // `goOnWith` is not reached.
  const connected = async (news: string, id: string) => {
    notices.say(news);
    await harnesses.connected(harnessId);
    if (thread) await notices.attempt(() => workspace.goOnWith(thread, harnessId, id));
  };
  // The early returns stand below all hooks, so the hooks run in the same order whichever dialog
  // is shown. What was typed lives in this component and outlasts the swap.
  if (provider && isSigningIn)
    return (
      <SignIn
        harnessId={harnessId}
        account={account}
        provider={provider}
        onConnected={() =>
          void connected(provider.oauth ? `You are signed in to ${provider.name}.` : untried(provider), provider.id)
        }
        onClose={close}
      />
    );
  if (isByAddress)
    return (
      <AddProviderDialog
        harnesses={rows.filter(({ id }) => id === harnessId)}
        apiKey={key}
        onAdded={({ id, name }) => void connected(`${name} is added.`, id)}
        onClose={close}
      />
    );

  /** The key that a provider has must not go without a word. */
  const isTaken = provider?.authenticated === true && !account;
  // A second account is added only where the provider is taken and the person chose to keep the
  // first. In the other cases the key is set, with the account's id if one is known. A refused key
  // rejects before `connected` is called, so no success is announced. `connected` is not awaited,
  // so the submit ends once the key is stored.
  const saveKey = async () => {
    if (!provider) return;
    const pasted = readApiKey(key, providerId);
    if (isTaken && use === 'second') await api.invoke('providerAccounts:addApiKey', harnessId, providerId, pasted);
    else await api.invoke('providerAccounts:setApiKey', harnessId, providerId, pasted, account?.id);
    void connected(untried(provider), providerId);
  };
  // Only an explicit false hides the key field. With no provider chosen the field is there too, so
  // that a key can be pasted first and its provider be found from it.
  const takesKey = provider?.apiKey !== false;
  return (
    <FormDialog
      title="Connect a provider"
      confirm={takesKey || !provider.oauth ? 'Connect' : 'Sign in'}
      ready={provider !== undefined && (!takesKey || key.trim() !== '') && (!isTaken || use !== '')}
      onSubmit={async () => (takesKey ? saveKey() : (setIsSigningIn(true), false))}
      onClose={close}
    >
      <p className="why">TDL Pi works with your key or subscription, and keeps it in its own folder on this machine.</p>
      {!offered && <WorkingLine>Looking for providers</WorkingLine>}
      {offered?.failure && <FailedAnswer of={offered} />}
      {offered?.value && (
        <div className="line">
          Provider
          <Pick
            label="Provider"
            className="pick boxed"
            autoFocus
            value={providerId}
            onChange={(id) => {
              // The choice between replacing and adding belongs to the provider chosen before, so
              // it is cleared; a taken provider then needs a new choice before the form is ready.
              setProviderId(id);
              setUse('');
              keyField.current?.focus();
            }}
            choices={offered.value
              .toSorted((one, other) => one.name.localeCompare(other.name))
              .map((each) => ({ value: each.id, label: each.name, fact: factOf(each) }))}
          />
        </div>
      )}
      {isTaken && (
        <div className="line">
          {provider.name} is set up already
          <Pick
            label="What becomes of it"
            className="pick boxed"
            value={use}
            onChange={setUse}
            choices={[
              ...(takesKey ? [{ value: 'second', label: 'Keep it, and add a second account' }] : []),
              { value: 'replace', label: 'Replace it' },
            ]}
          />
        </div>
      )}
      {offered?.value && takesKey && (
        <>
          <Field
            ref={keyField}
            label="API key"
            isSecret
            value={key}
            onChange={(text) => {
              // The text is kept as typed and goes through `readApiKey` when it is saved. A
              // provider that is already chosen is not changed by the key, and a key that tells
              // nothing leaves the id as it was.
              setKey(text);
              // Who was given a key may know its model's name, but not who made it.
              if (!provider) setProviderId(providerOfKeyIn(text) ?? providerId);
            }}
          />
          {provider && use !== 'second' && (
            <div className="line">
              Or
              <span className="chosen">
                <button
                  type="button"
                  className="plain"
                  disabled={isTaken && use === ''}
                  onClick={() => setIsSigningIn(true)}
                >
                  {provider.oauth ? 'Sign in with your account' : 'Set it up step by step'}
                </button>
              </span>
            </div>
          )}
        </>
      )}
      {offered?.value && (
        <div className="line">
          Not in the list
          <span className="chosen">
            <button type="button" className="plain" onClick={() => setIsByAddress(true)}>
              Add it by its address
            </button>
          </span>
        </div>
      )}
    </FormDialog>
  );
}

/** No provider is asked about a key before the agent uses it. */
const untried = ({ name }: OfferedProvider): string =>
  `The key for ${name} is saved. Your first message will show whether it works.`;

/**
 * The count matters only for a provider that is not set up: 1 gives "1 model", while 0 gives "0
 * models" and 12 gives "12 models".
 */
function factOf({ authenticated, modelCount }: OfferedProvider): string {
  if (authenticated) return 'set up';
  return modelCount === 1 ? '1 model' : `${modelCount} models`;
}

/** The provider's own steps. Closing the dialog ends them. */
function SignIn({
  harnessId,
  account,
  provider,
  onConnected,
  onClose,
}: Connection & { provider: OfferedProvider; onConnected(): void; onClose(): void }) {
  const { api } = useWorkspace();
  // Its number is not shown. Raising it changes a dependency of the effect below, which cancels
  // the old login and begins another.
  const [attempt, setAttempt] = useState(0);
  const [notices, setNotices] = useState<LoginNotice[]>([]);
  const [asked, setAsked] = useState<{ loginId: string; promptId: string; prompt: LoginPrompt } | null>(null);
  const [answer, setAnswer] = useState('');
  const [failure, setFailure] = useState<string | null>(null);

  // An effect event sees the latest `onConnected` and `onClose` without being a dependency. As
  // dependencies, these callbacks, made anew by the parent on a render, would end and restart the
  // login.
  const hear = useEffectEvent((news: OAuthLoginEvent) => {
    // One notice is kept for each type: a second `auth_url` takes out the first and goes to the
    // end of the list. The type can therefore serve as the key when they are drawn.
    if (news.kind === 'event') setNotices((all) => [...all.filter(({ type }) => type !== news.event.type), news.event]);
    else if (news.kind === 'failed') setFailure(news.error);
    else if (news.kind === 'prompt') {
      setAsked(news);
      // The first option is chosen beforehand, so that going on without touching the list sends a
      // valid id. A prompt without options begins empty, which also clears the answer to the
      // prompt before.
      setAnswer(news.prompt.options?.[0]?.id ?? '');
    } else {
      onConnected();
      onClose();
    }
  });
  useEffect(() => {
    // The login id comes only with the answer to this call, yet events may arrive earlier and the
    // dialog may close earlier. Both therefore wait on the same promise.
    const begun = api.invoke('providerAccounts:beginOAuthLogin', harnessId, provider.id, account?.id);
    // Swallows the failure here because the `catch` below already shows why the login could not
    // begin.
    const withId = (use: (loginId: string) => unknown) => void begun.then(use).catch(() => undefined);
    begun.catch((error: unknown) => setFailure(sentenceOf(error)));
    // Events of other logins come through the same channel and are left out by their id.
    const stop = api.on('providerAccounts:oauthEvent', (news) => withId((id) => id === news.loginId && hear(news)));
    // Stops listening first, so that news of the cancelled login no longer reaches this dialog. If
    // the login is still beginning, the cancel waits for its id.
    return () => {
      stop();
      withId((id) => api.invoke('providerAccounts:cancelOAuthLogin', id));
    };
  }, [api, harnessId, provider.id, account?.id, attempt]);

  // Serves both labels of the button: after a failure it starts afresh, otherwise it sends the
  // answer. Clearing `asked` first shows the waiting line and makes the button not ready until
  // another prompt or a failure comes.
  const goOn = async () => {
    setAsked(null);
    if (failure !== null) {
      setFailure(null);
      setNotices([]);
      setAttempt(attempt + 1);
    } else if (asked) {
      // `asked` is still the value of the render that made this function, so the login id is at
      // hand although the state was just cleared. A refused answer becomes the failure on view.
      await api
        .invoke('providerAccounts:respondOAuthPrompt', asked.loginId, answer.trim())
        .catch((error: unknown) => setFailure(sentenceOf(error)));
    }
    return false;
  };
  return (
    <FormDialog
      title={`Sign in to ${provider.name}`}
      confirm={failure === null ? 'Continue' : 'Try again'}
      ready={failure !== null || asked !== null}
      onSubmit={goOn}
      onClose={onClose}
    >
      {failure !== null ? (
        <StateLine mark="fail">{failure}</StateLine>
      ) : (
        <>
          {notices.map((notice) => (
            <Notice key={notice.type} notice={notice} />
          ))}
          {asked ? (
            <Question key={asked.promptId} prompt={asked.prompt} value={answer} onChange={setAnswer} />
          ) : (
            <WorkingLine>Waiting for {provider.name}</WorkingLine>
          )}
        </>
      )}
    </FormDialog>
  );
}

/**
 * A notice with a message is plain text. The others lead to a page, either directly or with a code
 * that the person enters there.
 */
function Notice({ notice }: { notice: LoginNotice }) {
  if ('message' in notice) return <p className="why">{notice.message}</p>;
  // Only the host is shown, with the whole address as the title; text that does not parse is shown
  // in full. The button works only for http and https, so another scheme is not handed to
  // `window.open`.
  const url = notice.type === 'auth_url' ? notice.url : notice.verificationUri;
  return (
    <>
      <p className="why">
        {notice.type === 'auth_url' ? (
          (notice.instructions ?? 'Sign in on the provider’s page, then come back here.')
        ) : (
          <>
            Enter the code <code>{notice.userCode}</code> on the provider’s page.
          </>
        )}
      </p>
      <div className="line">
        Page
        <span className="chosen">
          <span className="cut" title={url}>
            {URL.parse(url)?.host ?? url}
          </span>
          <button
            type="button"
            className="plain"
            disabled={!/^https?:\/\//i.test(url)}
            onClick={() => void window.open(url, '_blank', 'noreferrer')}
          >
            Open in the browser
          </button>
        </span>
      </div>
    </>
  );
}

/**
 * The pair that `Pick` and `Field` both take, which lets `Question` pass it on to either.
 */
interface Entry {
  value: string;
  onChange: (value: string) => void;
}

/**
 * With options the answer is the id of the chosen one, not its label; without them it is free
 * text, masked when the prompt's type is `secret`.
 */
function Question({ prompt: { type, message, options, placeholder }, ...entry }: Entry & { prompt: LoginPrompt }) {
  return (
    <>
      <p className="why">{message}</p>
      {options ? (
        <div className="line">
          Answer
          <Pick
            label="Answer"
            className="pick boxed"
            choices={options.map(({ id, label }) => ({ value: id, label }))}
            {...entry}
          />
        </div>
      ) : (
        <Field label="Answer" isSecret={type === 'secret'} placeholder={placeholder} {...entry} />
      )}
    </>
  );
}

interface FieldProps extends Entry {
  ref?: Ref<HTMLInputElement>;
  label: string;
  isSecret: boolean;
  placeholder?: string | undefined;
}

function Field(props: FieldProps) {
  return (
    <label className="line">
      {props.label}
      <input
        ref={props.ref}
        className="field"
        type={props.isSecret ? 'password' : 'text'}
        autoFocus
        autoComplete="off"
        spellCheck={false}
        placeholder={props.placeholder}
        value={props.value}
        onChange={(event) => props.onChange(event.target.value)}
        onPaste={keepPastedLines(props.onChange)}
      />
    </label>
  );
}
