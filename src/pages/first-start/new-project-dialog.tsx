/*
 * Asks for a name and a parent folder, then opens a project at the path made of the two. The
 * parent may be picked beforehand; if it was not, submitting opens the picker. Both ways go
 * through the promise in `place`, so submitting also waits for a picker that is still open. Once
 * the project is open, a notice tells of files that were there already, and a thread begins if the
 * dialog is still shown.
 */
import { useRef, useState } from 'react';
import type { Project } from '../../lib/types/project.ts';
import { shortPath } from '../harnesses/harness-facts.ts';
import { pathBelow } from './clone.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog, type Shown } from '../ui/form-dialog.tsx';
import { TextLine } from '../ui/text-line.tsx';

/** Asks for the name and the place of a project that begins with an empty folder. */
export function NewProjectDialog() {
  const { asksForNewProject } = useWorkspace();
  return useStore(asksForNewProject) && <Ask onClose={() => asksForNewProject.set(false)} />;
}

function Ask({ onClose }: { onClose: () => void }) {
  const workspace = useWorkspace();
  const [written, setWritten] = useState('');
  const [parent, setParent] = useState<string | null>(null);
  // Brings composed and decomposed spellings to one form, so that an “é” typed as one character or
  // as a letter with an accent gives the same folder name.
  const name = written.trim().normalize();
  // Such a name would lead `pathBelow` somewhere other than a direct child of the parent. `a/b`,
  // `a\b` and `..` are refused, while `.config` and `...` pass.
  const isPath = /[\\/]|^\.{1,2}$/.test(name);
  const path = parent && name && !isPath ? pathBelow(parent, name) : null;
  /** Answered last, or still being asked. */
  const place = useRef<Promise<string | null | undefined>>(Promise.resolve(null));
  const choose = () => {
    // Must be taken before `place.current` is replaced: read inside the callback, it would be the
    // very promise that is being resolved, which rejects as a cycle. Cancelling a second picker
    // thus falls back to the first choice, and cancelling the first one to null.
    const before = place.current;
    place.current = workspace.notices
      .attempt(() => workspace.api.invoke('dialog:pickFolder'))
      .then((picked) => {
        if (picked) setParent(picked);
        return picked ?? before;
      });
    return place.current;
  };
  /** An agent would change them for the new project's sake. */
  const tellOfFiles = async (project: Project) => {
    // A listing that fails counts as empty. It costs only the notice, not the project.
    const found = await workspace.api.invoke('projectFiles:list', project.id, '').catch(() => []);
    // Names that begin with a dot do not count, so a folder with nothing but `.git` in it gives no
    // notice.
    if (found.some((entry) => !entry.name.startsWith('.')))
      workspace.notices.add({
        kind: 'info',
        message: `The folder “${name}” was there already. The project works with the files in it.`,
      });
  };
  const create = async (isShown: Shown) => {
    // Waits on `place` and not on the `parent` state, which is still old while a picker is open.
    // If nothing was chosen, the picker opens now; if that is cancelled too, `at` stays empty and
    // the result is false.
    const at = (await place.current) ?? (await choose());
    const project = at && (await workspace.projects.open(pathBelow(at, name)));
    if (project) void tellOfFiles(project);
    // Read only after the project has opened, since the dialog may have been closed in the
    // meantime. The project then stays open, but no thread is begun.
    if (project && isShown.current) await workspace.newThread(project.id);
    return Boolean(project);
  };
  return (
    <FormDialog title="New project" confirm="Create" ready={name !== '' && !isPath} onSubmit={create} onClose={onClose}>
      <TextLine label="Name" autoFocus maxLength={120} value={written} onChange={setWritten} />
      <div className="line">
        Place
        <span className="chosen">
          <span className="cut" title={path ?? parent ?? undefined}>
            {parent ? shortPath(path ?? parent, workspace.api.windowInfo.home) : 'Where its folder is made'}
          </span>
          <button type="button" className="plain" onClick={() => void choose()}>
            Choose
          </button>
        </span>
      </div>
      {isPath && (
        <p className="why" role="alert">
          This cannot be the name of a folder.
        </p>
      )}
    </FormDialog>
  );
}
