/*
 * Draws the one dialog that the editing store asks for: a form for a name and look, or the note on
 * a tab. The store holds a single value, so opening one replaces the other, and closing sets it
 * back to null, which takes the dialog away. `Naming` keeps a draft and hands it to the caller's
 * `save` on submit. `TabNote` reads and writes its note through the api instead and has no submit
 * step.
 */
import { Dialog } from '@base-ui/react/dialog';
import { useState } from 'react';
import { MAX_BROWSER_NAME_LENGTH } from '../../lib/browser/library.ts';
import { GLOBAL_BROWSER_PROJECT_ID } from '../../lib/types/thread.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { KeptText } from '../ui/kept-text.tsx';
import { LookFields } from '../ui/look-fields.tsx';
import { FailedAnswer } from '../ui/state-line.tsx';
import { TextLine } from '../ui/text-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { editingOf, type Editing } from './editing.ts';
import { lookOf } from './site-mark.tsx';

export function EditingDialog() {
  const store = editingOf(useWorkspace());
  const editing = useStore(store);
  const close = (): void => store.set(null);
  if (!editing) return null;
  return editing.kind === 'note' ? (
    <TabNote tabId={editing.tabId} onClose={close} />
  ) : (
    <Naming naming={editing} onClose={close} />
  );
}

function Naming({ naming, onClose }: { naming: Extract<Editing, { kind: 'naming' }>; onClose: () => void }) {
  const { title, now, maxLength = MAX_BROWSER_NAME_LENGTH, mayBeEmpty = false, nameOnly, save } = naming;
  const { color, iconType, customSvg, imagePath } = now;
  // The drafts take their start from `now` when the form mounts; a later change to `now` doesn't
  // reach them.
  const [name, setName] = useState(now.name);
  // Undefined means that the caller doesn't want a description: the field is hidden and the key is
  // left out of the result. An empty string shows the field and is saved as such.
  const [description, setDescription] = useState(now.description);
  const [appearance, setAppearance] = useState({ color, iconType, customSvg, imagePath });
  // The name is trimmed, so " Work " is saved as "Work", and spaces alone pass only with
  // `mayBeEmpty`, as an empty name. With `nameOnly` the look goes back to `save` as it came.
  // Picking a look clears the image path, so an earlier image doesn't stay beside the new look.
  // The async wrapper turns an error thrown by `save` into a rejection that the form receives.
  return (
    <FormDialog
      title={title}
      confirm="Save"
      ready={mayBeEmpty || name.trim() !== ''}
      onClose={onClose}
      onSubmit={async () =>
        save({ name: name.trim(), ...appearance, ...(description !== undefined && { description }) })
      }
    >
      <TextLine label="Name" autoFocus maxLength={maxLength} value={name} onChange={setName} />
      {description !== undefined && (
        <TextLine label="Description" maxLength={240} value={description} onChange={setDescription} />
      )}
      {!nameOnly && (
        <LookFields
          look={lookOf(appearance)}
          onChange={(look) =>
            setAppearance({
              color: look.color,
              iconType: look.iconType ?? null,
              customSvg: look.customSvg ?? null,
              imagePath: null,
            })
          }
        />
      )}
    </FormDialog>
  );
}

function TabNote({ tabId, onClose }: { tabId: string; onClose: () => void }) {
  const { api } = useWorkspace();
  // A tab without a note reads as empty text, so the field needs no case of its own for it.
  const read = async () => (await api.invoke('note:get', GLOBAL_BROWSER_PROJECT_ID, tabId))?.body ?? '';
  const note = useAnswer(tabId, read);
  // Text of nothing but spaces deletes the note instead of storing a blank one. Other text is
  // stored untrimmed, with its spaces and line breaks.
  const save = (text: string): Promise<unknown> =>
    text.trim()
      ? api.invoke('note:save', GLOBAL_BROWSER_PROJECT_ID, tabId, text)
      : api.invoke('note:delete', GLOBAL_BROWSER_PROJECT_ID, tabId);
  // Waits for the first read, so that the field doesn't start out empty over a note that exists.
  if (!note) return null;
  // `open` is fixed: the dialog goes when `onClose` empties the store and this component unmounts.
  // If the note couldn't be read, the failure takes the place of the field, so nobody writes over
  // a note they haven't seen.
  return (
    <Dialog.Root open onOpenChange={onClose}>
      <Dialog.Portal>
        <Dialog.Backdrop className="backdrop" />
        <Dialog.Popup className="dialog form-dialog tab-note">
          <Dialog.Title>Note</Dialog.Title>
          {note.failure === undefined ? (
            <KeptText
              id={`tab ${tabId}`}
              label="Your note on this tab"
              placeholder="Only you read what stands here."
              text={note.value}
              read={read}
              save={save}
            />
          ) : (
            <FailedAnswer of={note} />
          )}
          <div className="answers">
            <Dialog.Close className="primary">Done</Dialog.Close>
          </div>
        </Dialog.Popup>
      </Dialog.Portal>
    </Dialog.Root>
  );
}
