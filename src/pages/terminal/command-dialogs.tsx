/*
 * Two dialogs for a project's commands: one writes or changes a command, the other collects values
 * for its variables before a run. The first keeps its text in an unsaved form and sends it to the
 * api itself. The second holds the values only while it is open and hands them to its caller,
 * which does the running.
 */
import { useState } from 'react';
import type { ProjectAction } from '../../lib/types/project-action.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { TextLine } from '../ui/text-line.tsx';
import { useUnsavedForm } from '../ui/use-unsaved.ts';

/** Writes a command that the project keeps. */
export function EditCommand({
  projectId,
  action,
  onClose,
}: {
  projectId: string;
  /**
   * Undefined for a new command. Variables and colour have no field in the form, so saving passes
   * on those of the action; without that, a change of name would lose them.
   */
  action: ProjectAction | undefined;
  onClose: () => void;
}) {
  const { api } = useWorkspace();
  // The key separates drafts by project and command, and new commands of one project share a
  // single key.
  const { form, change, drop, settle } = useUnsavedForm(`command ${projectId} ${action?.id ?? 'new'}`, {
    name: action?.name ?? '',
    script: action?.script ?? '',
  });
  const { name, script } = form;
  const save = () =>
    api.invoke('projectActions:save', projectId, action?.id, {
      name: name.trim(),
      script,
      variables: action?.variables ?? [],
      color: action?.color ?? null,
    });
  // Only the script is required. An empty name is allowed, and the script's first line stands in
  // its field as a hint. `settle` runs after the save succeeded, so a failed one does not settle
  // the form.
  return (
    <FormDialog
      title={action ? 'Change the command' : 'New command'}
      confirm="Save"
      ready={Boolean(script.trim())}
      onSubmit={() => save().then(settle)}
      onCancel={drop}
      onClose={onClose}
    >
      <TextLine
        label="Name"
        autoFocus
        placeholder={script.trim().split('\n', 1)[0]}
        value={name}
        onChange={(next) => change({ name: next })}
      />
      <textarea
        className="field"
        rows={5}
        aria-label="What it runs"
        placeholder="npm run dev"
        value={script}
        onChange={(event) => change({ script: event.target.value })}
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
  /**
   * A variable whose field was never touched has no key in this record.
   */
  onRun: (values: Record<string, string>) => void;
  onClose: () => void;
}) {
  const [values, setValues] = useState<Record<string, string>>({});
  // Blanks do not count for a required variable: "  " keeps the dialog from being ready, while an
  // optional one may stay empty. The values themselves are handed over untrimmed. With no
  // variables the dialog is ready at once.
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
