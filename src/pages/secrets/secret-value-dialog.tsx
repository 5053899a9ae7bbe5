import { useState } from 'react';
import { sentenceOf } from '../state/notices.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { TextLine } from '../ui/text-line.tsx';
import { envSecretsOf } from './env-secrets.ts';

/** Sets one value, of a new name or of a known one. */
export function SecretValueDialog({
  title,
  about,
  name: known,
  save,
  onClose,
}: {
  title: string;
  about: string;
  name?: string | undefined;
  save: (name: string, value: string) => Promise<unknown>;
  onClose: () => void;
}) {
  const secrets = envSecretsOf(useWorkspace());
  const [name, setName] = useState(known ?? '');
  const [value, setValue] = useState('');
  const [refusal, setRefusal] = useState<string>();
  const submit = async () => {
    try {
      await save(name, value);
      secrets.changed();
      return true;
    } catch (error) {
      setRefusal(sentenceOf(error));
      return false;
    }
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
      />
      <p className="fact">{about}</p>
      {refusal && <StateLine mark="fail">{refusal}</StateLine>}
    </FormDialog>
  );
}
