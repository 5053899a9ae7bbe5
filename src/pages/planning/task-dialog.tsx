import { useState } from 'react';
import type { AssignmentPlan, AssignmentTask } from '../../lib/types/planning/assignment.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { Segments } from '../ui/segments.tsx';
import { TextBlock, TextLine } from '../ui/text-line.tsx';
import { Ticks } from '../ui/ticks.tsx';
import { filledLines } from '../ui/filled-lines.ts';

/** A task of a draft, as its author wrote it. */
export function TaskDialog({
  task: first,
  plan: { content },
  onSave,
  onClose,
}: {
  task: AssignmentTask;
  plan: AssignmentPlan;
  /** Answers whether the tasks were taken. */
  onSave: (tasks: AssignmentTask[]) => Promise<boolean>;
  onClose: () => void;
}) {
  const [task, setTask] = useState(first);
  const [files, setFiles] = useState(first.expectedFiles.join('\n'));
  const [checks, setChecks] = useState(first.auditChecklist.join('\n'));
  const change = (fields: Partial<AssignmentTask>) => setTask({ ...task, ...fields });
  const area = (label: string, value: string, onChange: (value: string) => void) => (
    <TextBlock label={label} tall rows={4} value={value} onChange={onChange} />
  );
  return (
    <FormDialog
      title="Edit this task"
      confirm="Save"
      ready={task.title.trim() !== '' && task.prompt.trim() !== ''}
      onClose={onClose}
      onSubmit={() => {
        const changed = { ...task, expectedFiles: filledLines(files), auditChecklist: filledLines(checks) };
        return onSave(content.tasks.map((each) => (each.id === task.id ? changed : each)));
      }}
    >
      <TextLine label="Title" value={task.title} onChange={(title) => change({ title })} />
      {area('Description', task.description, (description) => change({ description }))}
      {area('What its agent is told', task.prompt, (prompt) => change({ prompt }))}
      {area('Files, one a line', files, setFiles)}
      {area('Checked for, one a line', checks, setChecks)}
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
        all={content.tasks.filter(({ id }) => id !== task.id).map(({ id, title }) => ({ id, name: title }))}
        ticked={task.dependsOn}
        onChange={(dependsOn) => change({ dependsOn })}
      />
    </FormDialog>
  );
}
