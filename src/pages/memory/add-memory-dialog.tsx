/*
 * Asks for the text of a new memory and the place it holds for, then adds it with a title made
 * from that text. The text is kept as an unsaved form, which is settled only after adding succeeds
 * and dropped on cancel.
 */
import { useState } from 'react';
import { memoryTitleFrom } from '../../lib/memory/memory-title.ts';
import { MEMORY_LIMITS } from '../../lib/types/memory.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog, type Shown } from '../ui/form-dialog.tsx';
import { Pick } from '../ui/pick.tsx';
import { useUnsavedForm } from '../ui/use-unsaved.ts';
import { placeChoices, placeKey } from './memory-words.ts';
import { rememberedOf } from './remembered.ts';

/** Begins with the project it was opened in. */
export function AddMemoryDialog({
  projectId,
  onAdded,
  onClose,
}: {
  projectId?: string | undefined;
  onAdded?: (id: string) => void;
  onClose: () => void;
}) {
  const workspace = useWorkspace();
  const choices = placeChoices(workspace);
  // Finds no choice when the project is not among the places; `place` then starts empty.
  const here = choices.find(({ value }) => value === placeKey({ scopes: ['project'], projectId }));
  const { form, change, drop, settle } = useUnsavedForm('new memory', { content: '' });
  const { content } = form;
  const [place, setPlace] = useState(here?.value ?? '');
  async function add(isShown: Shown): Promise<void> {
    // `place` is only a key, so its owners are looked up on submit. Without a match, spreading
    // `undefined` adds no owners.
    const owners = choices.find(({ value }) => value === place)?.owners;
    const entry = await rememberedOf(workspace).add(memoryTitleFrom(content), content, { ...owners });
    // The dialog may have gone while the entry was being added. The entry stays, but the opener's
    // choice is no longer moved.
    if (isShown.current) onAdded?.(entry.id);
  }
  return (
    <FormDialog
      title="Add a memory"
      confirm="Remember it"
      ready={content.trim() !== ''}
      onSubmit={(isShown) => add(isShown).then(settle)}
      onCancel={drop}
      onClose={onClose}
    >
      <textarea
        className="field memory-text"
        aria-label="What agents are to remember"
        rows={4}
        autoFocus
        maxLength={MEMORY_LIMITS.maxEntryCharacters}
        placeholder="Amounts are integer cents, never floats."
        value={content}
        onChange={(event) => change({ content: event.target.value })}
      />
      <div className="line">
        It holds for
        <Pick label="It holds for" className="pick boxed" choices={choices} value={place} onChange={setPlace} />
      </div>
    </FormDialog>
  );
}
