/*
 * Draws the settings of an MCP server: how it is reached, its variables or headers, its
 * authorization, its credentials and a test of its tools. Each field saves on its own through
 * `Utilities`, which queues the changes of one utility, and the test waits for that queue before
 * it starts. A found tool list is dropped when the configuration, the credentials or the connected
 * state changes; the `oauth` part is left out of that comparison. After a test of a remote server
 * its grant is read again.
 */
import { useState } from 'react';
import type { McpUtility, WebUtility } from '../../lib/types/utility.ts';
import { headerLines, parseHeaderLines } from '../settings/header-lines.ts';
import { SavedField } from '../settings/saved-field.tsx';
import { Setting } from '../settings/setting.tsx';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { DetailHeading } from '../ui/patterns/frame.tsx';
import { Segments } from '../ui/segments.tsx';
import { Authorization } from './authorization.tsx';
import { Credentials } from './credentials.tsx';
import { ServerTools } from './server-tools.tsx';
import { utilitiesOf } from './utilities.ts';
import { parseTarget, parseVariableLines, targetText, TRANSPORTS, variableLines } from './utility-words.ts';

export function ServerSections({ utility }: { utility: McpUtility }) {
  const workspace = useWorkspace();
  const utilities = utilitiesOf(workspace);
  const { id, config } = utility;
  const isAuthorized = useStore(utilities.grants).get(id)?.state === 'connected';
  // Another way of reaching it is kept only together with its command or address.
  const [unsavedTransport, setUnsavedTransport] = useState<typeof config.transport>();
  // The unsaved choice wins, so the fields below already fit the new transport while the registry
  // still holds the old one.
  const transport = unsavedTransport ?? config.transport;
  const isLocal = transport === 'stdio';
  // Saves at once only if the configuration already has a target for the new transport. A server
  // with a command and no address, switched to a remote transport, just changes the form; the
  // switch is stored when an address is saved.
  const switchTo = (next: typeof transport) => {
    const isKnown = targetText({ ...config, transport: next }) !== '';
    setUnsavedTransport(isKnown ? undefined : next);
    if (isKnown) void workspace.notices.attempt(() => utilities.configure(utility, { transport: next }));
  };
  return (
    <>
      <DetailHeading title="Connection" />
      <Setting name="Reached by">
        <Segments label="Reached by" choices={TRANSPORTS} value={transport} onChange={switchTo} />
      </Setting>
      <SavedField
        key={String(isLocal)}
        name={isLocal ? 'Command' : 'Address'}
        of={id}
        note={isLocal ? 'Started without a shell, so write paths in full.' : undefined}
        value={targetText({ ...config, transport })}
        onSave={async (text) => {
          // The save comes first. If it is refused, the next line is not reached, and the chosen
          // transport stays on screen for another try.
          await utilities.configure(utility, parseTarget(transport, text));
          setUnsavedTransport(undefined);
        }}
      />
      {isLocal ? (
        <SavedField
          key="variables"
          name="Variables"
          kind="lines"
          note="One a line. Keys and tokens among them go to the vault."
          placeholder="NAME=value"
          value={variableLines(config.environment)}
          onSave={async (text) => {
            // Secrets are stored before the configuration, so a refusal by the vault leaves the
            // old variables in place. The result replaces the whole `environment`: deleting a line
            // deletes that variable, but a credential stored earlier stays until it is removed
            // under the credentials.
            const environment = await utilities.withoutSecrets(utility, parseVariableLines(text));
            await utilities.configure(utility, { environment });
          }}
        />
      ) : (
        <HeadersField utility={utility} />
      )}
      {config.transport !== 'stdio' && <Authorization utility={utility} />}
      <Credentials utility={utility} />
      <ServerTools
        target={{ kind: 'registry', utilityId: id }}
        version={JSON.stringify([{ ...config, oauth: undefined }, utility.credentials, isAuthorized])}
        before={() => utilities.saved(id)}
        after={() => config.transport !== 'stdio' && void utilities.loadGrant(id)}
      />
    </>
  );
}

/**
 * Serves web utilities as well as MCP servers, since both keep `headers` in their configuration.
 */
export function HeadersField({ utility }: { utility: McpUtility | WebUtility }) {
  const utilities = utilitiesOf(useWorkspace());
  return (
    <SavedField
      name="Headers"
      kind="lines"
      note="One a line. Keys and tokens among them go to the vault. {env:NAME} stands for the credential of that variable."
      placeholder="Name: value"
      value={headerLines(utility.config.headers)}
      onSave={async (text) => {
        // Same order as for the variables: first the vault, then the headers that remain, which
        // replace the earlier ones as a whole.
        const headers = await utilities.withoutSecrets(utility, parseHeaderLines(text));
        await utilities.configure(utility, { headers });
      }}
    />
  );
}
