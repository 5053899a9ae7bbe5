import { useState } from 'react';
import type { ProjectAction } from '../../lib/types/project-action.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { TextLine } from '../ui/text-line.tsx';

/** Writes a command that the project keeps. */
export function EditCommand({
  projectId,
  action,
  onClose,
}: {
  projectId: string;
  action: ProjectAction | undefined;
  onClose: () => void;
}) {
  const { api, notices } = useWorkspace();
  const [name, setName] = useState(action?.name ?? '');
  const [script, setScript] = useState(action?.script ?? '');
  const save = async () =>
    (await notices.attempt(() =>
      api.invoke('projectActions:save', projectId, action?.id, {
        name: name.trim(),
        script,
        variables: action?.variables ?? [],
        color: action?.color ?? null,
      }),
    )) !== undefined;
  return (
    <FormDialog
      title={action ? 'Change the command' : 'New command'}
      confirm="Save"
      ready={Boolean(script.trim())}
      onSubmit={save}
      onClose={onClose}
    >
      <TextLine label="Name" autoFocus placeholder={script.trim().split('\n', 1)[0]} value={name} onChange={setName} />
      <textarea
        className="field"
        rows={5}
        aria-label="What it runs"
        placeholder="npm run dev"
        value={script}
        onChange={(event) => setScript(event.target.value)}
      />
    </FormDialog>
  );
}

/** Asks for what the command needs to know. */
export function RunWithValues({
  action,
  onRun,
  onClose,
}: {
  action: ProjectAction;
  onRun: (values: Record<string, string>) => void;
  onClose: () => void;
}) {
  const [values, setValues] = useState<Record<string, string>>({});
  const complete = action.variables.every(({ name, required }) => !required || values[name]?.trim());
  return (
    <FormDialog
      title={action.name || 'Run the command'}
      confirm="Run"
      ready={complete}
      onSubmit={async () => onRun(values)}
      onClose={onClose}
    >
      {action.variables.map(({ name, label }) => (
        <label key={name} className="line">
          {label || name}
          <input
            className="field"
            value={values[name] ?? ''}
            onChange={(event) => setValues((now) => ({ ...now, [name]: event.target.value }))}
          />
        </label>
      ))}
    </FormDialog>
  );
}
