import { useState } from 'react';
import type { Assistant } from '../../lib/types/assistant.ts';
import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { OwnLookDialog } from '../ui/own-look-dialog.tsx';
import { TextBlock, TextLine } from '../ui/text-line.tsx';
import { lookOf } from './assistant-mark.tsx';
import { assistantsOf } from './assistants.ts';

/** What is asked in front of whatever page is open. */
export function AssistantDialogs() {
  const assistants = assistantsOf(useWorkspace());
  const isBegun = useStore(assistants.begun);
  const edited = useStore(assistants.edited);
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

function NewAssistant({ onClose }: { onClose: () => void }) {
  const assistants = assistantsOf(useWorkspace());
  const [name, setName] = useState('');
  const [purpose, setPurpose] = useState('');
  return (
    <FormDialog
      title="New assistant"
      confirm="Go on by talking"
      ready={name.trim() !== ''}
      onSubmit={() => assistants.create(name, purpose)}
      onClose={onClose}
    >
      <NameAndPurpose name={name} purpose={purpose} onName={setName} onPurpose={setPurpose} />
      <p className="fact">
        It then asks you how it should work, when it runs and what it needs, and writes its instructions itself.
      </p>
    </FormDialog>
  );
}

function NameDialog({ assistant, onClose }: { assistant: Assistant; onClose: () => void }) {
  const assistants = assistantsOf(useWorkspace());
  const [name, setName] = useState(assistant.name);
  const [purpose, setPurpose] = useState(assistant.description ?? '');
  return (
    <FormDialog
      title="Name and purpose"
      confirm="Save"
      ready={name.trim() !== ''}
      onSubmit={() => assistants.change(assistant.id, { name: name.trim(), description: purpose.trim() || null })}
      onClose={onClose}
    >
      <NameAndPurpose name={name} purpose={purpose} onName={setName} onPurpose={setPurpose} />
    </FormDialog>
  );
}

function NameAndPurpose({
  name,
  purpose,
  onName,
  onPurpose,
}: {
  name: string;
  purpose: string;
  onName: (name: string) => void;
  onPurpose: (purpose: string) => void;
}) {
  return (
    <>
      <TextLine label="Name" autoFocus maxLength={120} placeholder="Dependency watch" value={name} onChange={onName} />
      <TextBlock
        label="Is for"
        tall
        rows={3}
        maxLength={2_000}
        placeholder="Reads the advisories for our packages and says which upgrades are safe"
        value={purpose}
        onChange={onPurpose}
      />
    </>
  );
}

function AssistantLook({ assistant, onClose }: { assistant: Assistant; onClose: () => void }) {
  const assistants = assistantsOf(useWorkspace());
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
