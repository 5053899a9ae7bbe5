/*
 * Shows one memory in full: a kept entry, whose fields can be edited, or a proposal, which can
 * only be read. Each field of an entry is saved by itself as soon as it is changed, with no common
 * form, by handing the entry and the changed fields to the shared `remembered` object. The
 * decision on a proposal is not made here but in the bar of the list around it.
 */
import { Ellipsis } from 'lucide-react';
import { MEMORY_LIMITS, type MemoryEntry, type MemoryProposal } from '../../lib/types/memory.ts';
import { SavedField } from '../settings/saved-field.tsx';
import { Setting } from '../settings/setting.tsx';
import { TextSetting } from '../settings/text-setting.tsx';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Detail, DetailHeading } from '../ui/patterns/frame.tsx';
import { IconButton } from '../ui/icon-button.tsx';
import { Menu } from '../ui/menu.tsx';
import { Pick } from '../ui/pick.tsx';
import { Tick } from '../ui/tick.tsx';
import { inWords, moment } from '../ui/times.ts';
import { useNow } from '../ui/use-now.ts';
import { MemoryOffLine } from './memory-off-line.tsx';
import { CATEGORIES, isToldAnywhere, placeChoices, placeKey, placeName, PRIORITIES } from './memory-words.ts';
import { rememberedOf } from './remembered.ts';

export function EntryDetail({ entry }: { entry: MemoryEntry }) {
  const workspace = useWorkspace();
  const remembered = rememberedOf(workspace);
  const now = useNow(null);
  // Returns the promise, which the text fields need to follow the outcome. `change` is for ticks
  // and picks, which do not wait: it runs the same save through the notices.
  const save = (fields: Partial<MemoryEntry>) => remembered.save(entry, fields);
  const change = (fields: Partial<MemoryEntry>) => void workspace.notices.attempt(() => save(fields));
  // `modelKeys` may be absent, and the empty default lets it be joined below.
  const { label, content, enabled, category, priority, source, createdAt, modelKeys = [] } = entry;
  const places = placeChoices(workspace, entry);
  // Undefined until the settings are read; the line that memory is off is held back until then.
  const config = useStore(workspace.settings.config)?.memory;
  // Puts the question only. The entry is removed when the reader confirms.
  const remove = () =>
    workspace.asked.set({
      title: `Forget “${label}”?`,
      text: 'Agents are not told of it any more.',
      confirm: 'Forget it',
      run: () => void remembered.remove(entry),
    });
  const more = <IconButton label={`More for ${label}`} icon={Ellipsis} />;
  // The title is cut to `maxLabelCharacters` on saving, so a longer one is shortened, not refused.
  // An entry of the category `models` shows the models it is bound to in place of the choice of
  // kind, so its category cannot be changed here.
  return (
    <Detail
      title={label}
      lead={`${source === 'auto-detected' ? 'Learned in a conversation' : 'Written by you'}, ${moment(createdAt, now)}`}
      actions={
        <>
          <span className="memory-switch">
            <Tick checked={enabled} onChange={(isOn) => change({ enabled: isOn })}>
              Switched on
            </Tick>
          </span>
          <Menu trigger={more} entries={[{ label: 'Forget…', run: remove }]} />
        </>
      }
    >
      {config && !isToldAnywhere(entry, config) && (
        <MemoryOffLine>Agents are told nothing of it, since remembering is switched off there.</MemoryOffLine>
      )}
      <DetailHeading title="What agents are told" />
      <div className="memory-words">
        <TextSetting
          label="What agents are told"
          of={entry.id}
          rows={3}
          value={content}
          shipped={content}
          onSave={(text) => workspace.notices.succeeds(() => save({ content: text }))}
        />
      </div>
      <DetailHeading title="Use" />
      <SavedField
        name="Title"
        of={entry.id}
        value={label}
        onSave={(text) => save({ label: text.slice(0, MEMORY_LIMITS.maxLabelCharacters) })}
      />
      <Setting name="It holds for">
        <Pick
          label="It holds for"
          className="pick boxed"
          choices={places}
          value={placeKey(entry)}
          onChange={(key) => {
            // The pick hands back a key, which must be turned into owners again. A key without a
            // match changes nothing.
            const owners = places.find(({ value }) => value === key)?.owners;
            // The four ids are cleared first and the new owners laid over them; the other way
            // round would wipe the new ones. An entry with `projectId` `p1` that moves to a place
            // whose owners name no project is saved with `projectId` undefined, where sending the
            // owners alone would not mention the old id.
            if (owners)
              change({
                projectId: undefined,
                scopeBucketId: undefined,
                threadId: undefined,
                assistantId: undefined,
                ...owners,
              });
          }}
        />
      </Setting>
      <Setting name="Weight" note="What must hold stands first, and agents check their work against it.">
        <Pick
          label="Weight"
          className="pick boxed"
          choices={PRIORITIES}
          value={priority}
          onChange={(next) => change({ priority: next })}
        />
      </Setting>
      {category === 'models' ? (
        <Setting name="Only for" note={modelKeys.join(', ')} />
      ) : (
        <Setting name="Kind">
          <Pick
            label="Kind"
            className="pick boxed"
            choices={CATEGORIES}
            value={category}
            onChange={(next) => change({ category: next })}
          />
        </Setting>
      )}
    </Detail>
  );
}

/**
 * Has no save and no switch, since a proposal is not yet an entry. Its place is shown as a note
 * for the same reason, where `EntryDetail` offers a choice.
 */
export function ProposalDetail({ proposal }: { proposal: MemoryProposal }) {
  const workspace = useWorkspace();
  const { label, content, createdAt, expiresAt, learnedIn = '' } = proposal;
  const now = useNow(null);
  // The conversation may be unknown or no longer found. The row “Said in” is then left out, and
  // the rest of the proposal still shows.
  const thread = workspace.threads.get(learnedIn);
  return (
    <Detail
      title={label}
      lead={`Learned in a conversation, ${moment(createdAt, now)}. Without your word it is dropped ${inWords(expiresAt, now)}.`}
    >
      <DetailHeading title="What agents would be told" />
      <p className="learned">{content}</p>
      <Setting name="It would hold for" note={placeName(workspace, proposal)} />
      {thread && (
        <Setting name="Said in" note={thread.title}>
          <button type="button" className="quiet" onClick={() => void workspace.openFrom(thread.projectId, thread.id)}>
            Open
          </button>
        </Setting>
      )}
    </Detail>
  );
}
