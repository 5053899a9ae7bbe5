/*
 * Asks for the parts of a new issue and creates it. Title and description are drafts held through
 * the repository, while labels and assignees are state of the dialog and go with it. After
 * creation the number is remembered and the drafts are settled, and closing hands the number to
 * the caller, or undefined if nothing was created.
 */
import { ChevronDown } from 'lucide-react';
import { useRef, useState } from 'react';
import { FormDialog } from '../../ui/form-dialog.tsx';
import { Menu } from '../../ui/menu.tsx';
import { useAnswer } from '../../ui/use-answer.ts';
import { MarkdownField } from '../comment-form.tsx';
import { type RepositoryProps, useDraft } from '../github-repository.ts';

export function NewIssueDialog({ repository, onClose }: RepositoryProps & { onClose: (opened?: number) => void }) {
  const [title = '', setTitle, settleTitle] = useDraft(repository, 'new issue title');
  const [body = '', setBody, settleBody] = useDraft(repository, 'new issue body');
  const [labels, setLabels] = useState<string[]>([]);
  const [assignees, setAssignees] = useState<string[]>([]);
  // A ref and not state, so that closing right after creation reads the number without waiting for
  // a render.
  const opened = useRef<number>(undefined);
  const create = async () => {
    const issue = { title, body, labels, assignees };
    // If this rejects, the lines below do not run: the drafts are not settled, and no number is
    // reported on closing.
    const { number } = await repository.send(() => repository.api.invoke('issue:create', repository.projectId, issue));
    opened.current = number;
    settleTitle();
    settleBody();
  };
  return (
    <FormDialog
      title="New issue"
      confirm="Open it"
      ready={title.trim() !== ''}
      onSubmit={create}
      onClose={() => onClose(opened.current)}
    >
      <input
        className="field whole"
        aria-label="Title"
        placeholder="Title"
        autoFocus
        value={title}
        onChange={(event) => setTitle(event.target.value)}
      />
      <MarkdownField
        repository={repository}
        label="Description"
        placeholder="Description"
        rows={8}
        value={body}
        onChange={setBody}
      />
      <div className="picks">
        <Several
          name="Assignees"
          read={async () => (await repository.people()).map(({ login }) => login)}
          taken={assignees}
          onChange={setAssignees}
        />
        <Several
          name="Labels"
          read={async () => (await repository.labels()).map(({ name }) => name)}
          taken={labels}
          onChange={setLabels}
        />
      </div>
    </FormDialog>
  );
}

interface SeveralProps {
  name: string;
  read: () => Promise<string[]>;
  taken: string[];
  onChange: (taken: string[]) => void;
}

function Several({ name, read, taken, onChange }: SeveralProps) {
  const all = useAnswer('', read);
  const entries = (all?.value ?? []).map((label) => ({
    label,
    checked: taken.includes(label),
    // Works as a switch and makes a new array each time: with bug and docs taken, bug leaves docs,
    // and ui gives bug, docs, ui.
    run: () => onChange(taken.includes(label) ? taken.filter((other) => other !== label) : [...taken, label]),
  }));
  // Stands as the one disabled entry when there are no names to offer: the failure if reading
  // failed, a word that there are none if the answer was empty, and otherwise that GitHub is being
  // asked.
  const instead = all?.failure ?? (all ? 'The repository has none' : 'Asking GitHub');
  return (
    <Menu
      align="start"
      entries={entries.length > 0 ? entries : [{ label: instead, disabled: true }]}
      trigger={
        <button type="button" className="pick">
          {name} <b>{taken.join(', ') || 'None'}</b>
          <ChevronDown className="i" />
        </button>
      }
    />
  );
}
