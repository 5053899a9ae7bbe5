/*
 * Shows how the sign-in of a remote MCP server stands and offers the steps that fit: authorize,
 * cancel, disconnect, or authorize with a client of one's own. The grant comes from a shared store
 * that is filled on mounting, and `wordsFor` turns it into a mark, a title and a note. Actions go
 * to the utilities object and their effect is seen when the grant in the store changes. Only a
 * refused authorization is kept here, as local state.
 */
import { useEffect, useState } from 'react';
import { CALLBACK_PORTS, redirectUrlFor } from '../../lib/mcp-oauth-redirect.ts';
import { keychainHelp } from '../../lib/secrets/keychain-help.ts';
import type { McpOAuthAuthorizeRequest, McpOAuthStatus, McpUtility } from '../../lib/types/utility.ts';
import { sentenceOf } from '../state/notices.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { Mark, type MarkName } from '../ui/mark.tsx';
import { TextLine } from '../ui/text-line.tsx';
import { useFields } from '../ui/use-fields.ts';
import { utilitiesOf } from './utilities.ts';

/** The sign-in of a remote server. */
export function Authorization({ utility: { id, name } }: { utility: McpUtility }) {
  const workspace = useWorkspace();
  const utilities = utilitiesOf(workspace);
  const grant = useStore(utilities.grants).get(id);
  const [refusal, setRefusal] = useState<string>();
  const [ownClient, setOwnClient] = useState(false);
  // Only the server's own page tells whether it takes them.
  const [client, field] = useFields({ clientId: '', clientSecret: '', scope: '' });
  // `void` keeps the effect from returning the promise, which React would take for a cleanup.
  // Until the grant is there, nothing is drawn; that early return has to stay below the hooks,
  // whose order must not change between renders.
  useEffect(() => void utilities.loadGrant(id), [utilities, id]);
  if (!grant) return null;

  // Called without a request by the plain button, and with one by the dialog. The old refusal is
  // cleared first, so that it does not stand beside a new attempt.
  const authorize = (request?: McpOAuthAuthorizeRequest) => {
    setRefusal(undefined);
    utilities.authorize(id, request).catch((error: unknown) => setRefusal(sentenceOf(error)));
  };
  // Serves both cancelling and disconnecting. Their failures go to the notices, since the text
  // here speaks of the authorization.
  const end = (how: Parameters<typeof utilities.endGrant>[1]) => {
    setRefusal(undefined);
    void workspace.notices.attempt(() => utilities.endGrant(id, how));
  };
  // A refusal from the latest attempt goes before the error that the grant itself carries.
  const { mark, title, note } = wordsFor(grant, refusal ?? grant.error, workspace.api.windowInfo.platform);
  // Without secure storage a sign-in could not be kept, so neither way to authorize is offered.
  // Disconnecting does not depend on it.
  const mayAuthorize = grant.state !== 'authorizing' && grant.secureStorageAvailable;
  return (
    <div className="setting">
      <Mark name={mark} label={title} />
      <div>
        <b>{title}</b>
        <p className="fact" role={mark === 'fail' ? 'alert' : 'status'}>
          {note}
        </p>
      </div>
      {grant.state === 'authorizing' && (
        <button type="button" className="quiet" onClick={() => end('utilities:oauthCancel')}>
          Cancel
        </button>
      )}
      {mayAuthorize && grant.state !== 'connected' && (
        <button type="button" className="quiet" onClick={() => setOwnClient(true)}>
          With my own client…
        </button>
      )}
      {mayAuthorize && (
        <button
          type="button"
          className={grant.required && mark !== 'done' ? 'plain' : 'quiet'}
          onClick={() => authorize()}
        >
          {grant.authorizedAt ? 'Authorize again' : 'Authorize'}
        </button>
      )}
      {grant.enabled && grant.state !== 'authorizing' && (
        <button type="button" className="quiet" onClick={() => end('utilities:oauthDisconnect')}>
          Disconnect
        </button>
      )}
      {ownClient && (
        <OwnClientDialog
          name={name}
          client={client}
          field={field}
          onAuthorize={authorize}
          onClose={() => setOwnClient(false)}
        />
      )}
    </div>
  );
}

/**
 * The order of the checks decides what is told. A sign-in under way hides an earlier error, and an
 * error outranks a connected state, so a connected grant with an error reads as failed. An expired
 * sign-in is named before missing storage. What is left was never finished: it fails if the server
 * requires a sign-in, and is otherwise merely open.
 */
function wordsFor(
  grant: McpOAuthStatus,
  error: string | undefined,
  platform: string,
): { mark: MarkName; title: string; note: string } {
  if (grant.state === 'authorizing')
    return { mark: 'run', title: 'Authorizing', note: 'Finish signing in in your browser.' };
  if (error) return { mark: 'fail', title: 'The authorization failed', note: error };
  if (grant.state === 'connected') {
    const note = grant.accountLabel ? `You signed in as ${grant.accountLabel}.` : 'You signed in through your browser.';
    return { mark: 'done', title: 'Authorized', note };
  }
  if (grant.state === 'expired') return { mark: 'fail', title: 'Not authorized', note: 'Your sign-in has run out.' };
  const title = 'Not authorized';
  if (!grant.secureStorageAvailable)
    return {
      mark: 'stop',
      title,
      note: `A sign-in cannot be kept: this device’s keychain is missing or locked. ${keychainHelp(platform)}`,
    };
  return grant.required
    ? { mark: 'fail', title, note: 'The server wants you to sign in.' }
    : { mark: 'todo', title, note: 'Only needed where the server wants a sign-in.' };
}

/**
 * The same three names as the fields that `Authorization` holds. They live there and not in the
 * dialog, so what was typed is still there when the dialog is opened again.
 */
type Client = Record<'clientId' | 'clientSecret' | 'scope', string>;

function OwnClientDialog({
  name,
  client,
  field,
  onAuthorize,
  onClose,
}: {
  name: string;
  client: Client;
  field: (name: keyof Client) => { value: string; onChange: (value: string) => void };
  onAuthorize: (request: McpOAuthAuthorizeRequest) => void;
  onClose: () => void;
}) {
  // Leaves out blank fields, so the request names only what was filled in: a client ID of "abc"
  // with an empty secret and a scope of spaces gives just the client ID. The trimming is for the
  // check alone, and a filled value goes out as typed.
  const filled = Object.fromEntries(Object.entries(client).filter(([, text]) => text.trim() !== ''));
  // Submitting does not wait for the sign-in, as `onAuthorize` returns nothing. Progress and
  // refusal are shown by the component behind the dialog.
  return (
    <FormDialog
      title={`Authorize ${name}`}
      confirm="Authorize"
      onSubmit={async () => onAuthorize(filled)}
      onClose={onClose}
    >
      <div className="utility-form">
        <p className="fact">
          For a server that registers no clients by itself. Register one with it that redirects to{' '}
          <code>{redirectUrlFor(CALLBACK_PORTS[0])}</code>
        </p>
        <TextLine label="Client ID" {...field('clientId')} autoComplete="off" autoFocus />
        <TextLine
          label="Client secret"
          {...field('clientSecret')}
          autoComplete="off"
          type="password"
          placeholder="None"
        />
        <TextLine label="Scope" {...field('scope')} autoComplete="off" placeholder="What the server asks for" />
      </div>
    </FormDialog>
  );
}
