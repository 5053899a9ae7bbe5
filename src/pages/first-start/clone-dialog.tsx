/*
 * Shows a form for an address and an optional folder while the workspace's `asksForClone` is true,
 * and hands both to `cloneRepository` on submit. The form is a component of its own that is
 * mounted only while the flag is set, so its fields start afresh whenever it opens.
 */
import { useState } from 'react';
import { shortPath } from '../harnesses/harness-facts.ts';
import { cloneRepository, cloneTarget } from './clone.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { TextLine } from '../ui/text-line.tsx';

/** Asks which repository to clone, wherever the question was raised. */
export function CloneDialog() {
  const { asksForClone } = useWorkspace();
  return useStore(asksForClone) && <Ask onClose={() => asksForClone.set(false)} />;
}

function Ask({ onClose }: { onClose: () => void }) {
  const workspace = useWorkspace();
  // Read once, on mounting. `cloneRepository` stores the address when the clone begins and empties
  // it only after exit code 0, so a clone that failed leaves its address here for another try.
  const [url, setUrl] = useState(workspace.cloneAddress.get());
  // While this is null, `cloneRepository` sends no `destination` with its request.
  const [folder, setFolder] = useState<string | null>(null);
  const pick = async () => {
    const picked = await workspace.notices.attempt(() => workspace.api.invoke('dialog:pickCloneDestination'));
    // A picker that yields nothing leaves the earlier choice in place.
    if (picked) setFolder(picked);
  };
  return (
    <FormDialog
      title="Clone a repository"
      confirm="Clone"
      ready={Boolean(url.trim())}
      onSubmit={() => cloneRepository(workspace, url.trim(), folder)}
      onClose={onClose}
    >
      <TextLine label="Address" autoFocus placeholder="https://… or git@…" value={url} onChange={setUrl} />
      <div className="line">
        Folder
        <span className="chosen">
          <span className="cut" title={folder ?? undefined}>
            {folder
              ? shortPath(url.trim() ? cloneTarget(folder, url) : folder, workspace.api.windowInfo.home)
              : 'The app’s own folder'}
          </span>
          <button type="button" className="plain" onClick={() => void pick()}>
            Choose
          </button>
        </span>
      </div>
    </FormDialog>
  );
}
