/*
 * Edits one task of a draft in a form. The files and checks are held as text, one entry a line,
 * and become arrays again on submit. What is typed is kept through `useUnsaved`, and its content
 * takes precedence over the task as passed in. Saving or cancelling clears it by keeping null,
 * while the caller's `onSave` decides where the changed task goes.
 */
import type { AssignmentPlan, AssignmentTask } from '../../lib/types/planning/assignment.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { OutrunLine } from '../ui/outrun-line.tsx';
import { Segments } from '../ui/segments.tsx';
import { TextBlock, TextLine } from '../ui/text-line.tsx';
import { Ticks } from '../ui/ticks.tsx';
import { filledLines } from '../ui/filled-lines.ts';
import { useUnsaved } from '../ui/use-unsaved.ts';
import { withFollowers } from './tasks.ts';

/** Its lists are lines until they are saved. */
interface Written {
  task: AssignmentTask;
  files: string;
  checks: string;
}

/** A task of a draft, as its author wrote it. */
export function TaskDialog({
  task: first,
  plan,
  onSave,
  onClose,
}: {
  task: AssignmentTask;
  plan: AssignmentPlan;
  onSave: (changed: AssignmentTask) => Promise<unknown>;
  onClose: () => void;
}) {
  // Built from the task passed in on each render, and what the fields show while nothing unsaved
  // is kept.
  const saved: Written = {
    task: first,
    files: first.expectedFiles.join('\n'),
    checks: first.auditChecklist.join('\n'),
  };
  // Esc, or a click beside the dialog, is easily made in the middle of a long text.
  const unsaved = useUnsaved(`task ${plan.coordinatorThreadId} ${plan.id} ${first.id}`, saved);
  const { change: keep } = unsaved;
  const written = unsaved.content ?? saved;
  const { task, files, checks } = written;
  // Spreads over `written`, so a change to the title leaves the text of both lists as typed.
  const change = (fields: Partial<AssignmentTask>) => keep({ ...written, task: { ...task, ...fields } });
  const { tasks } = plan.content;
  // The task and everything that waits for it, directly or through others. If B waits for A and C
  // for B, editing A offers none of the three, since ticking one would close a circle.
  const later = withFollowers(task.id, tasks);
  const area = (label: string, value: string, onChange: (value: string) => void) => (
    <TextBlock label={label} tall rows={4} value={value} onChange={onChange} />
  );
  return (
    <FormDialog
      title="Edit this task"
      confirm="Save"
      ready={task.title.trim() !== '' && task.prompt.trim() !== '' && !unsaved.isOutrun}
      onClose={onClose}
      onCancel={() => keep(null)}
      onSubmit={async () => {
        // Must finish before the text is cleared: if it rejects, the next line is not reached and
        // what was typed is kept.
        await onSave({ ...task, expectedFiles: filledLines(files), auditChecklist: filledLines(checks) });
        keep(null);
      }}
    >
      <OutrunLine unsaved={unsaved} theirs={`${first.title}\n\n${first.prompt}`} />
      <TextLine label="Title" value={task.title} onChange={(title) => change({ title })} />
      {area('Description', task.description, (description) => change({ description }))}
      {area('What its agent is told', task.prompt, (prompt) => change({ prompt }))}
      {area('Files, one a line', files, (next) => keep({ ...written, files: next }))}
      {area('Checked for, one a line', checks, (next) => keep({ ...written, checks: next }))}
      <div className="line">
        Done by
        <Segments
          label="Done by"
          choices={[
            { value: 'worker', label: 'A worker' },
            { value: 'senior', label: 'The Sr. Engineer' },
          ]}
          value={task.owner}
          onChange={(owner) => change({ owner })}
        />
      </div>
      <p className="line">Begins after</p>
      <Ticks
        label="Begins after"
        all={tasks.filter(({ id }) => !later.has(id)).map(({ id, title }) => ({ id, name: title }))}
        ticked={task.dependsOn}
        onChange={(dependsOn) => change({ dependsOn })}
      />
    </FormDialog>
  );
}
