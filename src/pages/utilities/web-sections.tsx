/*
 * Draws the connection of a web search or web fetch utility: which service answers, and what that
 * service needs. The provider in the config steers the rest, since an endpoint of one's own brings
 * up address and headers, while a named service needs only its key. Edits go through configure on
 * the workspace's utilities.
 */
import { WEB_PROVIDER_KEY_VARIABLES, type WebUtility } from '../../lib/types/utility.ts';
import { SavedField } from '../settings/saved-field.tsx';
import { Setting } from '../settings/setting.tsx';
import { useWorkspace } from '../state/workspace.ts';
import { DetailHeading } from '../ui/patterns/frame.tsx';
import { Pick } from '../ui/pick.tsx';
import { Credentials } from './credentials.tsx';
import { HeadersField } from './server-sections.tsx';
import { utilitiesOf } from './utilities.ts';
import { webProvidersFor } from './utility-words.ts';

export function WebSections({ utility }: { utility: WebUtility }) {
  const workspace = useWorkspace();
  const utilities = utilitiesOf(workspace);
  // A config without a provider counts as custom, so the address and headers are shown for it. For
  // a named service, Credentials is told which variable its key belongs in; for a custom one no
  // variable is asked for.
  const { provider = 'custom', endpoint = '' } = utility.config;
  return (
    <>
      <DetailHeading title="Connection" />
      <Setting name="Service">
        <Pick
          label="Service"
          choices={webProvidersFor(utility.kind)}
          value={provider}
          onChange={(next) => void workspace.notices.attempt(() => utilities.configure(utility, { provider: next }))}
        />
      </Setting>
      {provider === 'custom' && (
        <>
          <SavedField
            name="Address"
            of={utility.id}
            note="It is sent the agent’s request as JSON, and its answer goes to the agent."
            value={endpoint}
            onSave={(text) => utilities.configure(utility, { endpoint: text })}
          />
          <HeadersField utility={utility} />
        </>
      )}
      <Credentials utility={utility} needs={provider === 'custom' ? undefined : WEB_PROVIDER_KEY_VARIABLES[provider]} />
    </>
  );
}
