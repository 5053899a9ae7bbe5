/*
 * Draws the dialogs for making, naming and styling an assistant, over whichever page is open. Two
 * stores decide what shows: begun for a new one, edited for the id and kind of change. Menus
 * elsewhere set these stores, and closing a dialog resets them. The two text forms share their
 * fields and keep their drafts through useUnsavedForm.
 */
import type { Assistant } from '../../lib/types/assistant.ts';
import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { OwnLookDialog } from '../ui/own-look-dialog.tsx';
import { TextBlock, TextLine } from '../ui/text-line.tsx';
import { useUnsavedForm } from '../ui/use-unsaved.ts';
import { lookOf } from './assistant-mark.tsx';
import { assistantsOf } from './assistants.ts';

/** What is asked in front of whatever page is open. */
export function AssistantDialogs() {
  const assistants = assistantsOf(useWorkspace());
  const isBegun = useStore(assistants.begun);
  const edited = useStore(assistants.edited);
  // Looked up anew on each render, so the dialogs get the current assistant. If it can't be found,
  // no dialog is drawn, even while edited is still set.
  const assistant = assistants.get(edited?.id);
  const end = () => assistants.edited.set(null);
  return (
    <>
      {isBegun && <NewAssistant onClose={() => assistants.begun.set(false)} />}
      {assistant && edited?.kind === 'rename' && <NameDialog assistant={assistant} onClose={end} />}
      {assistant && edited?.kind === 'look' && <AssistantLook assistant={assistant} onClose={end} />}
    </>
  );
}

/**
 * Name is required, purpose isn't. Cancelling drops the draft, while a submit settles it after
 * create has resolved; a rejected create doesn't reach settle.
 */
function NewAssistant({ onClose }: { onClose: () => void }) {
  const assistants = assistantsOf(useWorkspace());
  // One fixed key, so there is a single draft for a new assistant, however often the dialog is
  // opened.
  const { form, change, drop, settle } = useUnsavedForm('new assistant', { name: '', purpose: '' });
  const { name, purpose } = form;
  return (
    <FormDialog
      title="New assistant"
      confirm="Go on by talking"
      ready={name.trim() !== ''}
      onSubmit={() => assistants.create(name, purpose).then(settle)}
      onCancel={drop}
      onClose={onClose}
    >
      <NameAndPurpose {...form} onChange={change} />
      <p className="fact">
        It then asks you how it should work, when it runs and what it needs, and writes its instructions itself.
      </p>
    </FormDialog>
  );
}

function NameDialog({ assistant, onClose }: { assistant: Assistant; onClose: () => void }) {
  const assistants = assistantsOf(useWorkspace());
  // The key carries the id, so drafts for two assistants don't mix. A missing description becomes
  // an empty string for the text field and goes back as null on saving: a purpose of two spaces
  // trims to '' and is stored as null.
  const { form, change, drop, settle } = useUnsavedForm(`name of ${assistant.id}`, {
    name: assistant.name,
    purpose: assistant.description ?? '',
  });
  const { name, purpose } = form;
  return (
    <FormDialog
      title="Name and purpose"
      confirm="Save"
      ready={name.trim() !== ''}
      onSubmit={() =>
        assistants.update(assistant.id, { name: name.trim(), description: purpose.trim() || null }).then(settle)
      }
      onCancel={drop}
      onClose={onClose}
    >
      <NameAndPurpose {...form} onChange={change} />
    </FormDialog>
  );
}

/**
 * Holds no state of its own. A change reports just the field that was edited, as in { name:
 * 'Watch' }, and the form above merges it, so the other field must not be expected in the patch.
 */
function NameAndPurpose({
  name,
  purpose,
  onChange,
}: {
  name: string;
  purpose: string;
  onChange: (patch: { name?: string; purpose?: string }) => void;
}) {
  return (
    <>
      <TextLine
        label="Name"
        autoFocus
        maxLength={120}
        placeholder="Dependency watch"
        value={name}
        onChange={(next) => onChange({ name: next })}
      />
      <TextBlock
        label="Is for"
        tall
        rows={3}
        maxLength={2_000}
        placeholder="Reads the advisories for our packages and says which upgrades are safe"
        value={purpose}
        onChange={(next) => onChange({ purpose: next })}
      />
    </>
  );
}

function AssistantLook({ assistant, onClose }: { assistant: Assistant; onClose: () => void }) {
  const assistants = assistantsOf(useWorkspace());
  // Pictures are looked up by assistant id and icon together, so a changed icon points to a
  // different entry, and the old picture isn't shown for it. Without an icon hasPicture is false.
  return (
    <OwnLookDialog
      name={assistant.name}
      look={lookOf(assistant)}
      stored={useSelected(assistants.pictures, (pictures) => pictures.get(`${assistant.id}/${assistant.icon}`))}
      hasPicture={Boolean(assistant.icon)}
      onSave={(look, picture) => assistants.changeLook(assistant.id, look, picture)}
      onClose={onClose}
    />
  );
}
