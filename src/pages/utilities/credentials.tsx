/*
 * Shows a utility's credentials as rows and lets a person replace, remove or add one. The
 * `editing` state steers the dialog: a credential means that one is replaced, 'new' means one is
 * added, and undefined keeps it closed. Writes go through the workspace's `Utilities` object,
 * which reloads the registry after a change, so no row is altered here; new rows arrive with a
 * fresh `utility`. When a variable is needed but no credential carries it, the add row says so and
 * the dialog starts with that name filled in.
 */
import { Plus } from 'lucide-react';
import { useState } from 'react';
import type { Utility, UtilityCredential } from '../../lib/types/utility.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { keepPastedLines } from '../ui/keep-pasted-lines.ts';
import { Mark } from '../ui/mark.tsx';
import { TextLine } from '../ui/text-line.tsx';
import { utilitiesOf } from './utilities.ts';

/** `needs` names the variable that the utility cannot work without. */
export function Credentials({ utility, needs }: { utility: Utility; needs?: string }) {
  const workspace = useWorkspace();
  const [editing, setEditing] = useState<UtilityCredential | 'new'>();
  const { id, credentials } = utility;
  // Undefined both when nothing is needed and when the need is met. With `needs` 'API_KEY' and
  // only a credential for 'OTHER_KEY', this is 'API_KEY'.
  const missing = credentials.some(({ environmentVariable }) => environmentVariable === needs) ? undefined : needs;
  // Puts the question and nothing more; the removal sits in `run`. The credential's id is renamed
  // because `id` is already the utility's, and `removeCredential` takes both.
  const askToRemove = ({ id: credentialId, label }: UtilityCredential) =>
    workspace.asked.set({
      title: `Remove ${label}?`,
      text: 'Its value leaves the vault.',
      confirm: 'Remove',
      run: () => void workspace.notices.attempt(() => utilitiesOf(workspace).removeCredential(id, credentialId)),
    });
  return (
    <>
      {credentials.map((credential) => (
        <div key={credential.id} className="setting">
          <Mark name="done" label="Kept" />
          <div>
            <b>{credential.label === credential.environmentVariable ? 'Credential' : credential.label}</b>{' '}
            <code className="dim">{credential.environmentVariable}</code>
            <p className="fact">Kept in the vault. It is never shown again.</p>
          </div>
          <button type="button" className="quiet" onClick={() => setEditing(credential)}>
            Replace
          </button>
          <button type="button" className="quiet" onClick={() => askToRemove(credential)}>
            Remove
          </button>
        </div>
      ))}
      <div className="setting">
        {missing && <Mark name="fail" label="Missing" />}
        <div>
          <b>{missing ? 'Its key is missing' : credentials.length ? 'Another credential' : 'Credential'}</b>
          {credentials.length === 0 && <p className="fact">A key or token, kept in the vault.</p>}
        </div>
        <button type="button" className="quiet" onClick={() => setEditing('new')}>
          <Plus className="i" />
          Add a credential
        </button>
      </div>
      {editing && (
        <CredentialDialog
          utility={utility}
          replaced={editing === 'new' ? undefined : editing}
          suggested={missing}
          onClose={() => setEditing(undefined)}
        />
      )}
    </>
  );
}

/**
 * Mounted only while `editing` is set, so its fields start afresh at each opening.
 */
function CredentialDialog({
  utility,
  replaced,
  suggested = '',
  onClose,
}: {
  utility: Utility;
  replaced: UtilityCredential | undefined;
  suggested: string | undefined;
  onClose: () => void;
}) {
  const utilities = utilitiesOf(useWorkspace());
  // Takes `suggested` as a starting value; a later change of that prop does not overwrite what has
  // been typed.
  const [variable, setVariable] = useState(suggested);
  const [value, setValue] = useState('');
  // Spreading `replaced` keeps its id, label and variable and changes just the value. A new entry
  // goes through `keepSecret`, which overwrites the credential that already has the typed variable
  // instead of adding a second. The variable is trimmed, while the value is kept exactly as typed.
  const save = () =>
    replaced
      ? utilities.setCredential(utility.id, { ...replaced, value })
      : utilities.keepSecret(utility, { variable: variable.trim(), value });
  // Decides between the paste handler, which keeps the lines of a pasted value, and the hint about
  // the bearer token. A local server or a web utility gets the handler and no hint.
  const isRemoteServer = utility.kind === 'mcp' && utility.config.transport !== 'stdio';
  return (
    <FormDialog
      title={replaced ? `Replace ${replaced.label}` : `A credential for ${utility.name}`}
      confirm="Keep it in the vault"
      ready={value !== '' && (replaced !== undefined || variable.trim() !== '')}
      onSubmit={save}
      onClose={onClose}
    >
      {!replaced && (
        <TextLine
          label="Variable"
          autoFocus={!suggested}
          placeholder="API_KEY"
          value={variable}
          onChange={setVariable}
        />
      )}
      <TextLine
        label="Value"
        type="password"
        autoComplete="off"
        autoFocus={replaced !== undefined || suggested !== ''}
        value={value}
        onChange={setValue}
        // A token that is sent has only one line.
        onPaste={isRemoteServer ? undefined : keepPastedLines(setValue)}
      />
      {isRemoteServer && <p className="fact">The first one that no header names is sent as the bearer token.</p>}
    </FormDialog>
  );
}
