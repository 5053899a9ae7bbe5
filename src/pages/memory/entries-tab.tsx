/*
 * Lists all memory, with proposals that wait for a word ahead of the kept entries, and shows the
 * chosen one beside it. A proposal takes the detail pane and the bar with the decision; otherwise
 * an entry is shown for editing. Keeping, discarding, exporting and reading go through the shared
 * `remembered` object, whose version has the list read again after a change. Importing first
 * yields a preview, which opens a dialog of its own.
 */
import { Ellipsis, Plus } from 'lucide-react';
import { useState } from 'react';
import type { MemoryEntry, MemoryImportPreview, MemoryProposal } from '../../lib/types/memory.ts';
import type { SubjectProps } from '../feature.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Decide } from '../ui/patterns/frame.tsx';
import { IconButton } from '../ui/icon-button.tsx';
import { List, type ListItem } from '../ui/patterns/list.tsx';
import { Menu } from '../ui/menu.tsx';
import { EmptyPage, FailedAnswer, WorkingLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { AddMemoryDialog } from './add-memory-dialog.tsx';
import { EntryDetail, ProposalDetail } from './entry-detail.tsx';
import { ImportDialog } from './import-dialog.tsx';
import { placeLabel } from './memory-words.ts';
import { rememberedOf } from './remembered.ts';

export function EntriesTab({ subject }: SubjectProps) {
  const workspace = useWorkspace();
  const { api, notices, projects } = workspace;
  const remembered = rememberedOf(workspace);
  const list = useStore(projects.list) ?? [];
  // The number of projects is part of the version, so the memory is read again when a project is
  // added or removed.
  const answer = useAnswer('', () => remembered.all(), `${useStore(remembered.version)} ${list.length}`);
  // `subject` only sets the first choice; a later value of the prop does not move it.
  const [chosenId, choose] = useState(subject);
  const [isAdding, setAdding] = useState(false);
  const [preview, setPreview] = useState<MemoryImportPreview>();
  // Both lists are empty until the answer is there and after a failure, so the page for no memory
  // also checks `answer.value`.
  const { entries = [], proposals = [] } = answer?.value ?? {};

  const proposal = proposals.find(({ id }) => id === chosenId);
  // A chosen proposal leaves no entry. An id that matches neither list, such as that of something
  // just removed, falls back to the first entry.
  const entry = proposal ? undefined : (entries.find(({ id }) => id === chosenId) ?? entries[0]);
  // Proposals win unless the reader really chose an entry. With proposal `p1` and entries `e1` and
  // `e2`, no choice gives `entry` as `e1`, which is not the chosen id, so `p1` is shown. Choosing
  // `e2` makes the ids agree, and the entry is shown.
  const shown = proposal ?? (proposals.length > 0 && entry?.id !== chosenId ? proposals[0] : undefined);
  // Entries are grouped by the label of their place. The comparison gives -1 when `one` is
  // “Everywhere”, which puts that group first; the sort is stable, so the others keep the order in
  // which they first appear.
  const groups = [
    { name: 'Learned, not yet kept', items: proposals.map(proposalItem) },
    ...[...Map.groupBy(entries, (each) => placeLabel(workspace, each))]
      .toSorted(([one], [other]) => Number(other === 'Everywhere') - Number(one === 'Everywhere'))
      .map(([name, own]) => ({ name, items: own.map(entryItem) })),
  ];
  const more = <IconButton label="More for memory" icon={Ellipsis} />;
  // Projects follow the fixed choices. They carry their index as `key`, since two projects may
  // share a name, and only the first is set `apart`.
  const exports = [
    { label: 'Everything…', run: () => void remembered.export('both') },
    { label: 'All projects…', run: () => void remembered.export('projects') },
    { label: 'Chats…', run: () => void remembered.export('chats') },
    { label: 'Assistants…', run: () => void remembered.export('assistant') },
    ...list.map(({ id, name }, key) => ({
      label: `${name}…`,
      key,
      apart: key === 0,
      run: () => void remembered.export('project', id),
    })),
  ];
  // Nothing opens when no preview comes back. Setting one is what mounts the import dialog, and
  // closing that clears it.
  const chooseFile = () =>
    notices.attempt(async () => {
      const chosen = await api.invoke('memory:import');
      if (chosen) setPreview(chosen);
    });
  // After “Remember” the choice moves to the new entry only if it is still what it was at the
  // click. A reader who went on to another row meanwhile is not pulled back, and a result that is
  // not truthy moves nothing.
  return (
    <List
      label="Memory"
      search
      groups={groups}
      chosen={shown?.id ?? entry?.id}
      onChoose={choose}
      actions={
        <>
          <button type="button" className="quiet" onClick={() => setAdding(true)}>
            <Plus className="i" />
            Add a memory
          </button>
          <Menu
            trigger={more}
            entries={[
              { label: 'Import…', run: () => void chooseFile() },
              { label: 'Export', entries: exports },
            ]}
          />
        </>
      }
      bar={
        shown && (
          <Decide question="Remember it?" note="Agents are told of it only then.">
            <button
              type="button"
              className="primary"
              onClick={() =>
                void remembered.keep(shown).then((kept) => kept && choose((now) => (now === chosenId ? kept.id : now)))
              }
            >
              Remember
            </button>
            <button type="button" className="quiet" onClick={() => void remembered.discard(shown)}>
              Discard
            </button>
          </Decide>
        )
      }
    >
      {!answer && <WorkingLine>Reading what is remembered</WorkingLine>}
      {answer?.failure !== undefined && <FailedAnswer of={answer} />}
      {answer?.value && !shown && !entry && (
        <EmptyPage
          action={
            <button type="button" className="plain" onClick={() => setAdding(true)}>
              Add a memory
            </button>
          }
        >
          What agents remember of you and your projects stands here. Tell one what you always want, and it is offered to
          you after its answer.
        </EmptyPage>
      )}
      {shown ? (
        <ProposalDetail key={shown.id} proposal={shown} />
      ) : (
        entry && <EntryDetail key={entry.id} entry={entry} />
      )}
      {isAdding && <AddMemoryDialog onAdded={choose} onClose={() => setAdding(false)} />}
      {preview && <ImportDialog preview={preview} onClose={() => setPreview(undefined)} />}
    </List>
  );
}

function proposalItem({ id, label, content }: MemoryProposal): ListItem {
  return { id, name: label, also: content, mark: 'review', markLabel: 'Waits for your word' };
}

/**
 * An entry that is switched off stays in its group and can still be chosen, so that it can be
 * switched on again.
 */
function entryItem({ id, label, content, enabled }: MemoryEntry): ListItem {
  return {
    id,
    name: label,
    also: content,
    ...(enabled
      ? { mark: 'done', markLabel: 'Remembered' }
      : { mark: 'stop', markLabel: 'Switched off', fact: 'Off', tone: 'past' }),
  };
}
