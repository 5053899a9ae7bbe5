/*
 * Collects what is needed to reach a new provider and saves it in one go. The plain fields live in
 * an unsaved form kept by address, the key and headers in separate guarded fields, and both are
 * merged for reading. On submit, add checks the input, asks for the models unless one was typed,
 * and only then saves. A failure on the way is thrown on to the dialog, with nothing saved if it
 * came before the last step.
 */
import { useRef, useState } from 'react';
import { providerAt, readApiKey } from '../../lib/providers/api-key.ts';
import { holdsKnownKey } from '../../lib/secrets/redaction.ts';
import { API_PACKAGES, type BaseUrlProvider } from '../../lib/types/providers/base-url-provider.ts';
import type { HarnessDetectionRow } from '../../lib/types/harness.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog, type Shown } from '../ui/form-dialog.tsx';
import { Pick } from '../ui/pick.tsx';
import { WorkingLine } from '../ui/state-line.tsx';
import { TextBlock, TextLine } from '../ui/text-line.tsx';
import { useFields } from '../ui/use-fields.ts';
import { useUnsavedForm } from '../ui/use-unsaved.ts';
import { checkedAddress, styleNote, stylesOf } from './api-styles.ts';
import { parseHeaderLines } from '../settings/header-lines.ts';
import { providersOf } from './providers.ts';

interface Props {
  harnesses: readonly HarnessDetectionRow[];
  /** What is known of it already. */
  known?: { name: string; address: string } | undefined;
  /**
   * Only the starting value of the key field; what is typed there afterwards counts.
   */
  apiKey?: string;
  onAdded: (provider: BaseUrlProvider) => void;
  onClose: () => void;
}

/** Fetching the models also tries the address and the key, before anything is kept. */
export function AddProviderDialog({ harnesses, known, apiKey = '', onAdded, onClose }: Props) {
  const providers = providersOf(useWorkspace());
  // The known name and address are spread last, so they replace the blanks above them.
  const unsaved = useUnsavedForm(`new provider ${known?.address ?? ''}`, {
    name: '',
    address: '',
    model: '',
    harnessId: '',
    style: '',
    ...known,
  });
  // Keys stand in these, and are written down nowhere but in the vault.
  const [guarded, field] = useFields({ key: apiKey, headers: '' });
  // For reading only. Changes go through unsaved.change or field, depending on which of the two
  // holds the value.
  const form = { ...unsaved.form, ...guarded };
  const [fetching, setFetching] = useState(false);
  // A ref, because add goes on across an await and has to see a cancel that came after it began.
  // State would give it the value from its own render.
  const isCancelled = useRef(false);
  // The picked agent wins, then the first that is available, then the first of all. With no agents
  // this is undefined, which keeps the form from being ready.
  const harness =
    harnesses.find(({ id }) => id === form.harnessId) ??
    harnesses.find(({ status }) => status === 'available') ??
    harnesses[0];
  const styles = stylesOf(harness?.id ?? '');
  // A style picked for one agent may not exist for the next. Then the first that the new agent
  // offers is taken, and the stored pick stays in the form.
  const style = (styles.find(({ value }) => value === form.style) ?? styles[0])?.value ?? 'chat';
  const model = form.model.trim();

  async function add(isShown: Shown): Promise<void> {
    if (!harness) return;
    setFetching(true);
    try {
      // Checked before anything is sent or saved, because a name, unlike the key, is shown openly.
      if (holdsKnownKey(form.name)) throw new Error('That name is a key. The key has a field of its own.');
      const baseURL = checkedAddress(form.address, harness.id);
      // The key is left out altogether when blank, and otherwise read with regard to the provider
      // that the address belongs to.
      const endpoint = {
        baseURL,
        headers: parseHeaderLines(form.headers),
        ...(form.key.trim() && { apiKey: readApiKey(form.key, providerAt(baseURL)) }),
      };
      // A typed model makes the request needless, which is the way in for providers that list
      // none.
      const found = model ? { models: [{ name: model }] } : await providers.findModels(endpoint);
      // The provider may have taken its time.
      if (isCancelled.current) return;
      const name = form.name.trim() || new URL(baseURL).host;
      const added = { ...endpoint, ...found, harnessId: harness.id, npm: API_PACKAGES[style], name };
      const provider = await providers.add(added);
      // The provider is saved by now; if the dialog has gone, the page is merely not moved to it.
      if (isShown.current) onAdded(provider);
    } finally {
      setFetching(false);
    }
  }

  return (
    <FormDialog
      title="Add a provider"
      confirm={model ? 'Add it' : 'Fetch its models and add it'}
      ready={harness !== undefined && form.address.trim() !== ''}
      onSubmit={(isShown) => add(isShown).then(unsaved.settle)}
      onCancel={() => {
        // Does not stop a request under way, but add looks at this once the models are there and
        // ends before saving.
        isCancelled.current = true;
        unsaved.drop();
      }}
      onClose={onClose}
    >
      <div className="line">
        For the agent
        <Pick
          label="For the agent"
          className="pick boxed"
          choices={harnesses.map(({ id, name }) => ({ value: id, label: name }))}
          value={harness?.id ?? ''}
          onChange={(next) => unsaved.change({ harnessId: next })}
        />
      </div>
      <div className="line">
        API style
        <Pick
          label="API style"
          className="pick boxed"
          choices={styles}
          value={style}
          onChange={(next) => unsaved.change({ style: next })}
        />
      </div>
      {harness && <p className="fact">{styleNote(harness.id, harness.name)}</p>}
      <TextLine
        label="Name"
        value={form.name}
        onChange={(name) => unsaved.change({ name })}
        autoFocus
        maxLength={256}
      />
      <TextLine
        label="Address"
        value={form.address}
        onChange={(address) => unsaved.change({ address })}
        placeholder="https://api.example.com/v1"
      />
      <TextLine label="Key" {...field('key')} type="password" autoComplete="off" placeholder="None" />
      <TextBlock label="Headers" spellCheck={false} {...field('headers')} rows={2} placeholder="Name: value" />
      <TextLine
        label="Model"
        value={form.model}
        onChange={(next) => unsaved.change({ model: next })}
        placeholder="Only if it lists none itself"
      />
      {fetching && <WorkingLine>Asking the provider for its models</WorkingLine>}
    </FormDialog>
  );
}
