/*
 * Shows a skill's instructions for editing, and moves or deletes its folder. Each change goes
 * through a channel of the main process, and `sure` turns an empty answer into an error that can
 * be shown. After an attempt to save, `version` is raised to read the skill again; after a move,
 * the new path goes up through `onMoved`, since the entry shown here no longer lies where `source`
 * says. `MoveDialog` only collects the new place and leaves the work to `move`.
 */
import { Ellipsis } from 'lucide-react';
import { useState } from 'react';
import { harnessGlobalSkillPath } from '../../lib/skills/native-skill-paths.ts';
import type { CapabilityEntry, SkillRelocation } from '../../lib/types/tools/capability.ts';
import { hasFolderHere } from '../../lib/workspace/project-folder.ts';
import { TextSetting } from '../settings/text-setting.tsx';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { Detail, DetailHeading } from '../ui/patterns/frame.tsx';
import { IconButton } from '../ui/icon-button.tsx';
import { Menu } from '../ui/menu.tsx';
import { Pick } from '../ui/pick.tsx';
import { Segments } from '../ui/segments.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { Ticks } from '../ui/ticks.tsx';
import { useAnswer } from '../ui/use-answer.ts';

/**
 * Stands in the list of places beside the real project ids, and is handed on as `projectId` like
 * one of them.
 */
const EVERY_PROJECT = '';
const READERS = [
  { value: 'all', label: 'All agents' },
  { value: 'some', label: 'Only some' },
] as const;

interface Props {
  entry: CapabilityEntry;
  /** Whose it is, and in which project. */
  owner: string;
  onChanged: () => void;
  /**
   * Gets the path that the move has answered with, from which the caller finds the entry again.
   */
  onMoved: (path: string) => void;
}

/** A skill's folder that harnesses read by themselves, edited where it lies. */
export function HarnessSkill({ entry, owner, onChanged, onMoved }: Props) {
  const { api, asked, notices } = useWorkspace();
  const { name, source, detail: folder } = entry;
  const [version, setVersion] = useState(0);
  const [isMoving, setMoving] = useState(false);
  const answer = useAnswer('', () => api.invoke('capabilities:readSkill', source), version);
  const skill = answer?.value;

  /** The channels answer a failure with nothing. */
  const sure = async <T,>(verb: string, change: Promise<T>) => {
    // Without this check a failed change would pass for a success, as the promise itself doesn't
    // reject. The verb completes the message: "saved" gives "could not be saved".
    const outcome = await change;
    if (!outcome) throw new Error(`The skill in ${folder} could not be ${verb}.`);
    return outcome;
  };
  const save = async (instructions: string) => {
    // Read again right before writing, to compare with the text that the editor started from.
    const now = await notices.attempt(() => api.invoke('capabilities:readSkill', source));
    // An agent may have written to it, too: the person sees that first.
    if (now && now.instructions !== skill?.instructions) {
      // Nothing has been written: the view reads the newer text, and `false` tells the field that
      // its own wasn't saved.
      setVersion(version + 1);
      return false;
    }
    const isSaved = await notices.succeeds(() =>
      sure('saved', api.invoke('capabilities:updateSkill', source, instructions)),
    );
    // Also done after a failed save, so that the next comparison starts from what the file holds.
    setVersion(version + 1);
    onChanged();
    return isSaved;
  };
  const move = async (place: Omit<SkillRelocation, 'instructions'>) => {
    // The relocation takes the instructions along, so they are read from the file first; text
    // still unsaved in the editor doesn't move. Either step throws on an empty answer, which
    // rejects the promise that the dialog got from `onMove`, and `onMoved` isn't called.
    const { instructions } = await sure('moved', api.invoke('capabilities:readSkill', source));
    const { path } = await sure('moved', api.invoke('capabilities:relocateSkill', source, { ...place, instructions }));
    onMoved(path);
  };
  const remove = () =>
    asked.set({
      title: `Delete ${name}?`,
      text: `The folder ${folder} is deleted with all that it holds.`,
      confirm: 'Delete',
      // The list is asked for anew only after the attempt has ended, or it could still contain the
      // skill.
      run: () =>
        void notices.attempt(() => sure('deleted', api.invoke('capabilities:deleteSkill', source))).then(onChanged),
    });
  const more = <IconButton label={`More for ${name}`} icon={Ellipsis} />;
  const entries = [
    { label: 'Move…', run: () => setMoving(true) },
    { label: 'Delete…', apart: true, run: remove },
  ];
  return (
    <Detail
      title={name}
      lead={
        <>
          Skill for {owner}. Kept in <code>{folder}</code>
        </>
      }
      actions={<Menu trigger={more} entries={entries} />}
    >
      {answer && !skill && <StateLine mark="fail">{answer.failure ?? 'It is no longer in that folder.'}</StateLine>}
      {skill && (
        <div className="capability">
          <DetailHeading title="What it tells an agent" fact="SKILL.md" />
          <TextSetting
            label="Instructions"
            of={entry.id}
            rows={22}
            value={skill.instructions}
            shipped={skill.instructions}
            onSave={save}
          />
        </div>
      )}
      {isMoving && <MoveDialog entry={entry} onMove={move} onClose={() => setMoving(false)} />}
    </Detail>
  );
}

/**
 * Asks where a skill should go and who reads it, starting from where it is now. It can't be
 * submitted with "Only some" and no agent ticked.
 */
function MoveDialog({
  entry,
  onMove,
  onClose,
}: {
  entry: CapabilityEntry;
  onMove: (place: Omit<SkillRelocation, 'instructions'>) => Promise<void>;
  onClose: () => void;
}) {
  const workspace = useWorkspace();
  const projects = (useStore(workspace.projects.list) ?? []).filter(hasFolderHere);
  // Agents without a path for global skills are left out, whichever project is picked.
  const harnesses = (useStore(workspace.harnesses.rows) ?? []).filter(({ id }) => harnessGlobalSkillPath(id));
  const [projectId, setProjectId] = useState(entry.projectId ?? EVERY_PROJECT);
  const [readers, setReaders] = useState<'all' | 'some'>(entry.harnessId ? 'some' : 'all');
  // Kept while "All agents" is chosen, so that switching back brings the ticks back. What is sent
  // depends on `readers`: with one agent ticked, "Only some" sends that one id, while "All agents"
  // sends `['*']` whatever is ticked.
  const [harnessIds, setHarnessIds] = useState(entry.harnessId ? [entry.harnessId] : []);
  const places = [
    { value: EVERY_PROJECT, label: 'All projects' },
    ...projects.map(({ id, name }) => ({ value: id, label: name })),
  ];
  return (
    <FormDialog
      title={`Move ${entry.name}`}
      confirm="Move"
      ready={readers === 'all' || harnessIds.length > 0}
      onSubmit={() => onMove({ harnessIds: readers === 'all' ? ['*'] : harnessIds, projectId })}
      onClose={onClose}
    >
      <p>A skill’s folder of the same name that lies there is replaced.</p>
      <div className="line">
        Offered in
        <Pick label="Offered in" className="pick boxed" choices={places} value={projectId} onChange={setProjectId} />
      </div>
      <div className="line">
        Read by
        <Segments label="Read by" choices={READERS} value={readers} onChange={setReaders} />
      </div>
      {readers === 'all' && <p className="fact">It goes to the shared folder, which Claude Code doesn’t read.</p>}
      {readers === 'some' && <Ticks label="Agents" all={harnesses} ticked={harnessIds} onChange={setHarnessIds} />}
    </FormDialog>
  );
}
