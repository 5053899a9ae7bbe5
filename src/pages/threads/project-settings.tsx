/*
 * Edits the folder, the length of the list and the change tracking of a project in one dialog. The
 * fields live in an unsaved form that starts from the stored project; nothing reaches the projects
 * store before Save, which sends the three values together. Cancelling drops the form, and a
 * project on another machine shows its folder without a button to change it.
 */
import type { ChangeTrackingMode, Project } from '../../lib/types/project.ts';
import { typedNumber } from '../../lib/formats/typed-number.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { Segments, type Choice } from '../ui/segments.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { TextLine } from '../ui/text-line.tsx';
import { useUnsavedForm } from '../ui/use-unsaved.ts';
import { useMachineOf } from '../vantles/use-machine-of.ts';

const KEEPERS: Choice<ChangeTrackingMode>[] = [
  { value: 'manual', label: 'Always' },
  { value: 'git', label: 'Where git does not' },
];

/** Where a project lies, and what is kept of it. */
export function ProjectSettings({ project, onClose }: { project: Project; onClose: () => void }) {
  const { projects } = useWorkspace();
  const machine = useMachineOf(project);
  const isMissing = useSelected(projects.missing, (missing) => missing.has(project.id));
  // Kept under a key with the project's id, so the drafts of two projects stay apart. The limit is
  // held as text, because a half-typed or empty field has no number yet.
  const { form, change, drop, settle } = useUnsavedForm(`settings ${project.id}`, {
    path: project.path,
    limit: String(project.threadLimit),
    changeTrackingMode: project.changeTrackingMode,
  });
  const { path, limit, changeTrackingMode } = form;
  // Parsed anew at each render; Save needs a whole number from 1 to 1000, so 0, 2.5 and 1001 all
  // hold it back.
  const threadLimit = typedNumber(limit);
  const pick = async () => {
    // A picker that returns nothing leaves the path in the form as it was. A found folder goes
    // into the form alone and still has to be saved.
    const found = await projects.pickFolder();
    if (found) change({ path: found });
  };
  // The form is settled after the update has resolved, so a rejected one does not count as saved.
  // The missing-folder line compares the form's path with the stored one, and therefore goes as
  // soon as another folder is picked.
  return (
    <FormDialog
      title={`Settings of ${project.name}`}
      confirm="Save"
      ready={Number.isInteger(threadLimit) && threadLimit >= 1 && threadLimit <= 1000}
      onSubmit={() => projects.update(project.id, { path, threadLimit, changeTrackingMode }).then(settle)}
      onClose={onClose}
      onCancel={drop}
    >
      {isMissing && path === project.path && <StateLine mark="fail">Its folder is not there.</StateLine>}
      <div className="line">
        {machine ? `Folder on ${machine}` : 'Folder'}
        <span className="do">
          <code className="cut" title={path}>
            {path}
          </code>
          {!machine && (
            <button type="button" className="plain" onClick={() => void pick()}>
              {isMissing ? 'It is here now…' : 'Change…'}
            </button>
          )}
        </span>
      </div>
      <TextLine
        label="Threads in its list"
        inputMode="numeric"
        value={limit}
        onChange={(next) => change({ limit: next })}
      />
      <p className="fact">With one more, the oldest that needs nobody goes to the archive.</p>
      <div className="line">
        Track changes of designs
        <Segments
          label="Track changes of designs"
          choices={KEEPERS}
          value={changeTrackingMode}
          onChange={(next) => change({ changeTrackingMode: next })}
        />
      </div>
    </FormDialog>
  );
}
