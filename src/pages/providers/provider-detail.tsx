/*
 * Shows one provider with fields that each save by themselves; there is no common submit. An edit
 * becomes a patch for providers.change: text fields hand its promise to SavedField, while the
 * switch, the style and the menu go through notices.attempt. Removing the key and deleting ask
 * first. The address field is the strictest, since key and headers travel to wherever it points.
 */
import { Ellipsis } from 'lucide-react';
import { providerAt, readApiKey } from '../../lib/providers/api-key.ts';
import { apiStyleOf, hasNativeProviderCatalog } from '../../lib/providers/base-url-provider-rules.ts';
import {
  API_PACKAGES,
  type BaseUrlProvider,
  type BaseUrlProviderPatch,
} from '../../lib/types/providers/base-url-provider.ts';
import { Setting } from '../settings/setting.tsx';
import { useWorkspace } from '../state/workspace.ts';
import { Detail, DetailHeading } from '../ui/patterns/frame.tsx';
import { IconButton } from '../ui/icon-button.tsx';
import { Menu, type MenuEntry } from '../ui/menu.tsx';
import { Pick } from '../ui/pick.tsx';
import { Tick } from '../ui/tick.tsx';
import { checkedAddress, STYLE_NAMES, styleNote, stylesOf } from './api-styles.ts';
import { headerLines, parseHeaderLines } from '../settings/header-lines.ts';
import { ProviderModels } from './provider-models.tsx';
import { ProviderQuota } from './provider-quota.tsx';
import { providerKey, providersOf } from './providers.ts';
import { SavedField } from '../settings/saved-field.tsx';

export function ProviderDetail({ provider, harnessName }: { provider: BaseUrlProvider; harnessName: string }) {
  const workspace = useWorkspace();
  const { notices, asked } = workspace;
  const providers = providersOf(workspace);
  const { name, harnessId, enabled } = provider;
  // Returns the promise, so that the field that called it learns of a failure. Use this one inside
  // onSave.
  const save = (patch: BaseUrlProviderPatch) => providers.change(provider, patch);
  // For controls with no place of their own for an error: attempt takes the failure, and nobody
  // waits for the result.
  const change = (patch: BaseUrlProviderPatch) => void notices.attempt(() => save(patch));
  // Decides where the key is said to be kept and whether a route for the model list can be set.
  const isNative = hasNativeProviderCatalog(harnessId);
  // A key can show itself by a reference or merely by a flag, so either one counts. Asking for the
  // reference alone would call some configured providers keyless.
  const hasKey = provider.apiKeyRef !== undefined || provider.apiKeyConfigured === true;
  const keptIn = isNative ? `${harnessName}’s own file` : 'the vault';
  // Only the package name is stored. The style is derived from it here, and turned back through
  // API_PACKAGES when another is picked.
  const style = apiStyleOf(provider.npm);
  // Rebuilt with each render, so the entries and their questions carry the present name and key
  // state.
  const entries: MenuEntry[] = [
    { label: provider.apiKeyRef ? 'Copy, with its key' : 'Copy', run: () => void providers.copy(provider) },
    {
      label: 'Remove its key…',
      disabled: !hasKey,
      // Only puts the question; the patch is sent from its own run, once that is called.
      run: () =>
        asked.set({
          title: `Remove the key of ${name}?`,
          text: 'It is kept nowhere else here, and providers show a key only once.',
          confirm: 'Remove',
          run: () => change({ removeApiKey: true }),
        }),
    },
    {
      label: 'Delete…',
      apart: true,
      run: () =>
        asked.set({
          title: `Delete ${name}?`,
          text: 'Its key goes with it. Threads that use it stay and can go on with another model.',
          confirm: 'Delete',
          // Goes to providers.remove directly and not through change, since the whole entry is
          // dropped and not patched.
          run: () => void providers.remove(provider),
        }),
    },
  ];
  const more = <IconButton label={`More for ${name}`} icon={Ellipsis} />;
  return (
    <Detail
      title={name}
      lead={`Offers its models to ${harnessName}.${isNative ? ` Kept in ${keptIn}, so it is also there in your terminal.` : ''}`}
      actions={
        <>
          <span className="provider-switch">
            <Tick checked={enabled} onChange={(on) => change({ enabled: on })}>
              Switched on
            </Tick>
          </span>
          <Menu trigger={more} entries={entries} />
        </>
      }
    >
      <div className="provider">
        <DetailHeading title="Connection" />
        <SavedField name="Name" of={providerKey(provider)} value={name} onSave={(text) => save({ name: text })} />
        <SavedField
          name="Address"
          of={providerKey(provider)}
          value={provider.baseURL}
          onSave={async (text) => {
            // Throws on a slip before anything is compared or saved. It also tidies the text, so
            // the comparison below sees the address that would be stored.
            const baseURL = checkedAddress(text, harnessId);
            // The known provider at the old address and the one at the new, each undefined where
            // the address belongs to none.
            const [owner, reader] = [provider.baseURL, baseURL].map(providerAt);
            // Headers count like a key, as they may carry one. With neither there is nothing to
            // give away, and the address may change freely.
            const sendsOwn = hasKey || Object.keys(provider.headers ?? {}).length > 0;
            // Moving from one path to another at the same known provider passes, as owner equals
            // reader. Moving from an unknown host to a known provider is stopped, as undefined
            // differs from reader.
            if (sendsOwn && reader && owner !== reader)
              throw new Error(
                'Another provider answers there, and would get to see the key and the headers. Remove them first.',
              );
            await save({ baseURL });
          }}
        />
        <Setting name="API style" note={styleNote(harnessId, harnessName)}>
          <Pick
            label="API style"
            className="pick boxed"
            choices={stylesOf(harnessId)}
            value={style}
            onChange={(next) => change({ npm: API_PACKAGES[next] })}
          >
            <b>{STYLE_NAMES[style]}</b>
          </Pick>
        </Setting>
        <SavedField
          name="Key"
          kind="secret"
          note={hasKey ? `Kept in ${keptIn}. It is never shown again.` : 'None is kept.'}
          placeholder={hasKey ? 'Type another to replace it' : undefined}
          value=""
          onSave={async (pasted) => save({ apiKey: readApiKey(pasted, providerAt(provider.baseURL)) })}
        />
        <SavedField
          name="Headers"
          kind="lines"
          note="Sent with every request, one a line. They are not kept secret."
          placeholder="Name: value"
          value={headerLines(provider.headers)}
          onSave={async (text) => save({ headers: parseHeaderLines(text) })}
        />
        {!isNative && (
          <SavedField
            name="Model list route"
            of={providerKey(provider)}
            note="Only where it is not /models below the address."
            placeholder="/v1/models"
            value={provider.modelsPath ?? ''}
            onSave={(modelsPath) => save({ modelsPath })}
          />
        )}
        <ProviderQuota provider={provider} />
        <ProviderModels provider={provider} />
      </div>
    </Detail>
  );
}
