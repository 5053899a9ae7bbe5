/*
 * Asks for a project and a path, has an env file created there, and hands the caller the subject
 * string by which the settings page can open it. The typed path is split into folder and file name
 * first, and both the call and the subject use that split form, never the raw text.
 */
import { useState } from 'react';
import { DEFAULT_ENV_FILE_NAME, envFilePath } from '../../lib/secrets/project-env.ts';
import type { Project } from '../../lib/types/project.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog, type Shown } from '../ui/form-dialog.tsx';
import { Pick } from '../ui/pick.tsx';
import { TextLine } from '../ui/text-line.tsx';
import { envPlaceOf, envSecretsOf, envSubject } from './env-secrets.ts';

export function AddEnvFileDialog({
  projects,
  first = projects[0]?.id ?? '',
  onAdded,
  onClose,
}: {
  projects: readonly Project[];
  first?: string | undefined;
  onAdded: (id: string) => void;
  onClose: () => void;
}) {
  const workspace = useWorkspace();
  const secrets = envSecretsOf(workspace);
  const [projectId, setProjectId] = useState(first);
  const [path, setPath] = useState(DEFAULT_ENV_FILE_NAME);
  const add = async (isShown: Shown) => {
    // Throws for a path that can be no env file, so nothing is created then. `apps/web/.env.local`
    // is split into the folder `apps/web` and the name `.env.local`.
    const place = envPlaceOf(path);
    await workspace.api.invoke('project:createEnvFile', projectId, place);
    secrets.changed();
    // The file exists by now either way; a dialog that was closed meanwhile just doesn't lead the
    // reader to it.
    if (isShown.current) onAdded(envSubject(projectId, envFilePath(place)));
  };
  return (
    <FormDialog title="Add an env file" confirm="Add" ready={path.trim() !== ''} onSubmit={add} onClose={onClose}>
      <div className="line">
        Project
        <Pick
          label="Project"
          className="pick boxed"
          choices={projects.map(({ id, name }) => ({ value: id, label: name }))}
          value={projectId}
          onChange={setProjectId}
        />
      </div>
      <TextLine label="File" placeholder="apps/web/.env.local" value={path} onChange={setPath} />
      <p className="fact">Programs that start in its folder, or below it, get its values. Deeper files win.</p>
    </FormDialog>
  );
}
