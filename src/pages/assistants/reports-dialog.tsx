/*
 * Edits where an assistant's reports go and how much they matter. The fields start from the stored
 * delivery and priority and live in local state until Save writes both in one update. The chosen
 * channel decides whether an address is asked for and stored, and the two halves of the priority
 * are kept together: both are set or neither is.
 */
import { useState } from 'react';
import {
  DELIVERY_CHANNEL_LABELS,
  IMPACT_LABELS,
  isExternalDeliveryChannel,
  TIMELINESS_LABELS,
} from '../../lib/assistants/reporting.ts';
import {
  type Assistant,
  DELIVERY_CHANNELS,
  type DeliveryChannel,
  IMPACT_BRACKETS,
  type ImpactBracket,
  TIMELINESS_BRACKETS,
  type TimelinessBracket,
} from '../../lib/types/assistant.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { Pick } from '../ui/pick.tsx';
import { TextLine } from '../ui/text-line.tsx';
import { assistantsOf } from './assistants.ts';

/**
 * The choice of no bracket. The picker needs a value for it, where a stored priority would simply
 * be absent; Save turns it into a priority of null.
 */
const NONE = '';

/** Where what the assistant finds goes, and how much it matters. */
export function ReportsDialog({ assistant, onClose }: { assistant: Assistant; onClose: () => void }) {
  const assistants = assistantsOf(useWorkspace());
  const { delivery, priority } = assistant;
  const [channel, setChannel] = useState<DeliveryChannel>(delivery?.channel ?? 'in-app');
  // Kept while the channel is switched, so an address typed for one outside channel is still there
  // after a look at another kind.
  const [target, setTarget] = useState(delivery?.target ?? '');
  const [note, setNote] = useState(delivery?.note ?? '');
  const [timeliness, setTimeliness] = useState<TimelinessBracket | ''>(priority?.timeliness ?? NONE);
  const [impact, setImpact] = useState<ImpactBracket | ''>(priority?.impact ?? NONE);
  // Governs the address field, the hint at the bottom and whether the address is saved.
  const isOutside = isExternalDeliveryChannel(channel);
  // Builds the delivery afresh rather than merging it: a blank note or address is left out, and so
  // is an address whose channel is not external. ' ops ' is stored as 'ops'. A priority needs both
  // brackets; otherwise null is written, which clears the stored one.
  const save = () =>
    assistants.update(assistant.id, {
      delivery: {
        channel,
        ...(isOutside && target.trim() && { target: target.trim() }),
        ...(note.trim() && { note: note.trim() }),
      },
      priority: timeliness && impact ? { timeliness, impact } : null,
    });
  // Ready when both brackets are set or both are unset, so half a priority can't be saved as none
  // without a word.
  return (
    <FormDialog
      title={`Reports of ${assistant.name}`}
      confirm="Save"
      ready={Boolean(timeliness) === Boolean(impact)}
      onSubmit={save}
      onClose={onClose}
    >
      <div className="line">
        Go to
        <Pick
          label="Where reports go"
          className="pick boxed"
          choices={DELIVERY_CHANNELS.map((value) => ({ value, label: DELIVERY_CHANNEL_LABELS[value] }))}
          value={channel}
          onChange={setChannel}
        />
      </div>
      {isOutside && (
        <TextLine label="Address" placeholder="A person, a channel or an address" value={target} onChange={setTarget} />
      )}
      <TextLine label="Note" placeholder="Short, and only what is new" value={note} onChange={setNote} />
      <div className="line">
        Matters
        <span className="do">
          <Pick
            label="How soon it matters"
            className="pick boxed"
            choices={[
              { value: NONE, label: 'As the run sees fit' },
              ...TIMELINESS_BRACKETS.map((value) => ({ value, label: TIMELINESS_LABELS[value] })),
            ]}
            value={timeliness}
            onChange={(value) => {
              setTimeliness(value);
              // Picking how soon also settles for whom: the earlier choice stays, or 'personal' is
              // taken. Going back to no bracket clears both, which keeps the form ready.
              setImpact(value && (impact || 'personal'));
            }}
          />
          {timeliness && (
            <Pick
              label="For whom it matters"
              className="pick boxed"
              choices={IMPACT_BRACKETS.map((value) => ({ value, label: `for ${IMPACT_LABELS[value]}` }))}
              value={impact || 'personal'}
              onChange={setImpact}
            />
          )}
        </span>
      </div>
      {isOutside && (
        <p className="fact">
          It is sent through the assistant’s connection to {DELIVERY_CHANNEL_LABELS[channel]}. Without one, the report
          stays in the run.
        </p>
      )}
    </FormDialog>
  );
}
