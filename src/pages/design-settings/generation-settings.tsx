/*
 * Lets the reader choose a provider for generated media and keep or forget its token. The choice
 * goes to the workspace settings and comes back as providerId, while the provider list and the
 * token's presence come from mediaGeneration:getState. Token reports each change through onChange,
 * which raises a version and so has that state asked for again.
 */
import { useState } from 'react';
import { mediaProviderLabel, type MediaGenerationState } from '../../lib/providers/media-models.ts';
import { keychainHelp } from '../../lib/secrets/keychain-help.ts';
import { SavedField } from '../settings/saved-field.tsx';
import { Setting } from '../settings/setting.tsx';
import { useWorkspace } from '../state/workspace.ts';
import { Pick } from '../ui/pick.tsx';
import { FailedAnswer, StateLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';

/**
 * Stands for no provider, both as the choice None and in the settings, and so never counts as an
 * unknown one.
 */
const NOBODY = '';

/** Who runs the models that make pictures, clips and sounds. */
export function GenerationSettings({ providerId }: { providerId: string }) {
  const { api, settings } = useWorkspace();
  const [version, setVersion] = useState(0);
  // Provider and version together form the key of the question, so a changed provider or a changed
  // token asks anew.
  const answer = useAnswer('generation', () => api.invoke('mediaGeneration:getState'), `${providerId} ${version}`);
  const heading = <h2>Generation</h2>;
  if (!answer) return heading;
  if (answer.failure !== undefined)
    return (
      <>
        {heading}
        <FailedAnswer of={answer} />
      </>
    );
  const state = answer.value;
  const provider = state.providers.find(({ id }) => id === providerId);
  // A stored id that the list lacks still gets a choice of its own, marked as unknown, so the
  // picker can show the present value. No token field appears for it, since there is no provider
  // entry to take the label and key address from.
  const isUnknown = providerId !== NOBODY && !provider;
  return (
    <>
      {heading}
      <Setting
        name="Provider"
        note={provider?.description ?? 'Hosted models make pictures, clips and sounds for your designs.'}
      >
        <Pick
          label="Generation provider"
          className="pick boxed"
          value={providerId}
          onChange={(next) => void settings.change({ mediaGeneration: { providerId: next } })}
          choices={[
            { value: NOBODY, label: 'None' },
            ...state.providers.map(({ id, label }) => ({ value: id, label })),
            ...(isUnknown ? [{ value: providerId, label: mediaProviderLabel(providerId), fact: 'unknown here' }] : []),
          ]}
        />
      </Setting>
      {provider && <Token state={state} provider={provider} onChange={() => setVersion((now) => now + 1)} />}
    </>
  );
}

function Token({
  state: { hasToken, secureStorageAvailable },
  provider: { id, label, keyUrl },
  onChange,
}: {
  state: MediaGenerationState;
  provider: MediaGenerationState['providers'][number];
  onChange: () => void;
}) {
  const { api, notices } = useWorkspace();
  // Without secure storage neither field nor buttons are drawn, only the reason and the help for
  // this platform.
  if (!secureStorageAvailable)
    return (
      <StateLine mark="fail">
        A token can’t be kept: this machine’s keychain is missing or locked. {keychainHelp(api.windowInfo.platform)}
      </StateLine>
    );
  return (
    <>
      <SavedField
        name={`${label} token`}
        note={
          hasToken ? 'Kept in this machine’s keychain. A new one takes its place.' : 'Kept in this machine’s keychain.'
        }
        kind="secret"
        value=""
        placeholder={hasToken ? 'Stored' : 'Paste it here'}
        onSave={async (token) => {
          // The order matters: hasToken is read again only after the token is stored. If storing
          // fails, onChange is skipped and the error goes on to SavedField.
          await api.invoke('mediaGeneration:setToken', id, token);
          onChange();
        }}
      />
      <div className="answers">
        <a className="plain" href={keyUrl} target="_blank" rel="noreferrer">
          Get a token
        </a>
        {hasToken && (
          <button
            type="button"
            className="quiet"
            onClick={() => void notices.attempt(() => api.invoke('mediaGeneration:clearToken', id)).then(onChange)}
          >
            Forget the token
          </button>
        )}
      </div>
    </>
  );
}
