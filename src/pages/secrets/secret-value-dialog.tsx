/*
 * Asks for a value and, unless the caller already fixed the name, for a name too. The caller
 * decides through `save` where the value goes. After that `secrets.changed()` is called, so views
 * that follow the version of the env secrets can read again.
 */
import { useState } from 'react';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { keepPastedLines } from '../ui/keep-pasted-lines.ts';
import { TextLine } from '../ui/text-line.tsx';
import { envSecretsOf } from './env-secrets.ts';

/** Sets one value, of a new name or of a known one. */
export function SecretValueDialog({
  title,
  about,
  name: known,
  taken,
  save,
  onClose,
}: {
  title: string;
  about: string;
  name?: string | undefined;
  /** Names with a value, which a new one must not replace unseen. */
  taken: readonly string[];
  save: (name: string, value: string) => Promise<unknown>;
  onClose: () => void;
}) {
  const secrets = envSecretsOf(useWorkspace());
  // Starts from the known name. In that case the name field is not drawn and the name stays as it
  // was given.
  const [name, setName] = useState(known ?? '');
  const [value, setValue] = useState('');
  // Throwing before `save` leaves the existing value untouched. A rejected `save` also skips
  // `secrets.changed()`, since nothing new was kept.
  const submit = async () => {
    if (known === undefined && taken.includes(name.trim()))
      throw new Error(`${name.trim()} has a value already. Replace it in the list.`);
    await save(name, value);
    secrets.changed();
  };
  return (
    <FormDialog
      title={title}
      confirm="Keep it in the vault"
      ready={name.trim() !== '' && value !== ''}
      onSubmit={submit}
      onClose={onClose}
    >
      {known === undefined && <TextLine label="Name" autoFocus placeholder="API_KEY" value={name} onChange={setName} />}
      <TextLine
        label="Value"
        type="password"
        autoComplete="off"
        autoFocus={known !== undefined}
        value={value}
        onChange={setValue}
        onPaste={keepPastedLines(setValue)}
      />
      <p className="fact">{about}</p>
    </FormDialog>
  );
}
