/*
 * Asks for a new title for a numbered item on GitHub and sends it through the repository, leaving
 * the call itself to the caller's rename.
 */
import { useState } from 'react';
import type { GitHubReference, GitHubWrite } from '../../lib/types/source-control/github.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import type { RepositoryProps } from './github-repository.ts';

interface Props extends RepositoryProps {
  item: GitHubReference;
  rename: (title: string) => Promise<GitHubWrite<unknown>>;
  onClose: () => void;
}

export function RenameDialog({ repository, item, rename, onClose }: Props) {
  // Read once, when the dialog opens. A fresh reading of the item does not overwrite what is being
  // typed.
  const [title, setTitle] = useState(item.title);
  // Readiness and sending both trim, so a title of spaces cannot be confirmed and outer spaces are
  // not sent, though the field keeps them.
  return (
    <FormDialog
      title={`Rename #${item.number}`}
      confirm="Rename"
      ready={title.trim() !== ''}
      onSubmit={() => repository.send(() => rename(title.trim()))}
      onClose={onClose}
    >
      <input
        className="field whole"
        aria-label="Title"
        autoFocus
        value={title}
        onChange={(event) => setTitle(event.target.value)}
      />
    </FormDialog>
  );
}
