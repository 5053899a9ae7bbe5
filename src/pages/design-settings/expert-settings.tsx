/*
 * Lists the experts in their stored order and lets them be added, changed, removed or moved to the
 * front. Rows are drawn from the `assignments` prop, while each write goes through `changed`,
 * which works on the config handed to it when the write happens. The dialog keeps a draft of its
 * own and gives back one complete expert, which the list then replaces by id or appends. An expert
 * without `produces` counts as one for text throughout.
 */
import { useState } from 'react';
import { DESIGN_CRAFTS } from '../../lib/design/crafts.ts';
import { isValidMediaModel } from '../../lib/providers/media-models.ts';
import {
  DESIGN_ASSIGNMENT_OUTPUTS,
  type AgentModelSelection,
  type AppConfig,
  type DesignAssignment,
  type DesignAssignmentOutput,
} from '../../lib/types/app-config.ts';
import { Entries } from '../settings/entries.tsx';
import { freeHandle } from '../settings/free-handle.ts';
import { ModelChoice, useCatalogs } from '../settings/model-choice.tsx';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { Segments } from '../ui/segments.tsx';
import { TextBlock, TextLine } from '../ui/text-line.tsx';
import { useUnsavedForm } from '../ui/use-unsaved.ts';
import { modelOf } from './experts-card.tsx';

const MAX_EXPERTS = 12;
const CRAFTS = DESIGN_ASSIGNMENT_OUTPUTS.map((value) => ({ value, label: DESIGN_CRAFTS[value].label }));

/** Which model does which work. Of several for one craft the first is asked first. */
export function ExpertSettings({ assignments }: { assignments: readonly DesignAssignment[] }) {
  const { settings, notices } = useWorkspace();
  const catalogs = useCatalogs();
  type Change = (now: readonly DesignAssignment[]) => DesignAssignment[];
  // Turns a change of the list into a change of the config. Working from `now` instead of the
  // drawn `assignments` keeps what another write has put there since the last render.
  const changed = (change: Change) => (now: AppConfig) => ({ design: { assignments: change(now.design.assignments) } });
  const remove = async (expert: DesignAssignment) => {
    // Taken before the removal, since afterwards the place is unknown. With A, B, C, removing B
    // remembers 1, and restoring puts it between A and C again. If the list has become shorter
    // than the place, `toSpliced` appends.
    const place = assignments.indexOf(expert);
    if (!(await settings.change(changed((now) => now.filter(({ id }) => id !== expert.id))))) return;
    const restore = () => settings.change(changed((now) => now.toSpliced(place, 0, expert)));
    notices.removed(`The expert “${expert.label}” is removed.`, restore);
  };
  // Moves the expert to the head of the whole list, not just of its craft; the others keep their
  // order, so choosing C in A, B, C gives C, A, B.
  const putFirst = (expert: DesignAssignment) =>
    void settings.change(changed((now) => [expert, ...now.filter(({ id }) => id !== expert.id)]));
  // True unless this is the first of its craft. With text experts A and C and one for pictures
  // between them, only C is behind and gets the button. The comparison is by identity, so `expert`
  // must come from this same `assignments`.
  const isBehind = (expert: DesignAssignment): boolean =>
    assignments.find(({ produces = 'text' }) => produces === (expert.produces ?? 'text')) !== expert;

  return (
    <Entries
      title="Experts"
      add="Add an expert"
      isFull={assignments.length >= MAX_EXPERTS}
      entries={assignments}
      about="An expert is a model that does one craft of a design or video, such as its texts or pictures. Without one, the agent of the thread does the work with its own tools."
      nameOf={({ label }) => label}
      noteOf={(expert) => `${DESIGN_CRAFTS[expert.produces ?? 'text'].label}, ${modelOf(expert, catalogs)}`}
      controls={(expert) =>
        isBehind(expert) && (
          <button
            type="button"
            className="quiet"
            aria-label={`Ask ${expert.label} first`}
            onClick={() => putFirst(expert)}
          >
            Ask first
          </button>
        )
      }
      onRemove={(expert) => void remove(expert)}
      dialog={(expert, close) => (
        <ExpertDialog
          expert={expert}
          taken={assignments.map(({ id }) => id)}
          onSave={(saved) =>
            settings.save(
              changed((now) => (expert ? now.map((each) => (each.id === saved.id ? saved : each)) : [...now, saved])),
            )
          }
          onClose={close}
        />
      )}
    />
  );
}

function ExpertDialog({
  expert,
  taken,
  onSave,
  onClose,
}: {
  expert: DesignAssignment | undefined;
  taken: readonly string[];
  /**
   * The draft is settled only after this promise resolves; a rejection leaves it unsettled.
   */
  onSave: (expert: DesignAssignment) => Promise<void>;
  onClose: () => void;
}) {
  const { form, change, drop, settle } = useUnsavedForm(`expert ${expert?.id ?? 'new'}`, {
    label: expert?.label ?? '',
    instructions: expert?.instructions ?? '',
  });
  const { label, instructions } = form;
  const [produces, setProduces] = useState<DesignAssignmentOutput>(expert?.produces ?? 'text');
  // Model choice and media model are held side by side, so switching the craft back and forth
  // loses neither; `submit` picks the one that fits.
  const [selection, setSelection] = useState<AgentModelSelection | undefined>(expert?.selection);
  const [mediaModel, setMediaModel] = useState(expert?.mediaModel ?? '');
  const isText = produces === 'text';
  const craft = DESIGN_CRAFTS[produces];
  const submit = async () =>
    onSave({
      id: expert?.id ?? freeHandle(label, taken, 'expert'),
      label: label.trim(),
      ...(isText && instructions.trim() && { instructions }),
      ...(isText ? selection && { selection } : { produces, mediaModel }),
    });
  return (
    <FormDialog
      title={expert ? `Change ${expert.label}` : 'Add an expert'}
      confirm={expert ? 'Save' : 'Add'}
      ready={label.trim() !== '' && (isText ? selection !== undefined : isValidMediaModel(mediaModel))}
      onSubmit={() => submit().then(settle)}
      onCancel={drop}
      onClose={onClose}
    >
      <TextLine
        label="Name"
        autoFocus
        maxLength={60}
        placeholder="Headlines"
        value={label}
        onChange={(next) => change({ label: next })}
      />
      <div className="line">
        Craft
        <Segments label="Craft" choices={CRAFTS} value={produces} onChange={setProduces} />
      </div>
      <p className="fact">{craft.description}</p>
      {isText ? (
        <div className="line">
          Model
          <ModelChoice label="Model of the expert" none="Choose a model" value={selection} onChange={setSelection} />
        </div>
      ) : (
        <TextLine
          label="Model"
          placeholder="owner/name, or the address of its page"
          value={mediaModel}
          onChange={setMediaModel}
        />
      )}
      {isText && (
        <TextBlock
          label="Guidance"
          rows={3}
          maxLength={2_000}
          placeholder="Stands before everything it is asked"
          value={instructions}
          onChange={(next) => change({ instructions: next })}
        />
      )}
    </FormDialog>
  );
}
