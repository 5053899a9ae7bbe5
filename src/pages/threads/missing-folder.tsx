import { useEffect } from 'react';
import { advisesRepair } from '../../lib/workspace/scope-worktree-health.ts';
import type { Project } from '../../lib/types/project.ts';
import type { FilePlace } from '../state/file-place.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FailedLine, StateLine } from '../ui/state-line.tsx';

const LOOK_AGAIN_MS = 3_000;

/** A project's folder was moved or renamed: whoever did it says where it lies now. */
export function MissingFolder({ project }: { project: Project }) {
  const { projects } = useWorkspace();
  useEffect(() => {
    let isLooking = false;
    // Its drive may come later than the app. Another that is out of reach may not answer for minutes.
    const timer = setInterval(() => {
      if (document.hidden || isLooking) return;
      isLooking = true;
      void projects.lookForFolders().finally(() => (isLooking = false));
    }, LOOK_AGAIN_MS);
    return () => clearInterval(timer);
  }, [projects]);
  return (
    <StateLine
      mark="fail"
      action={
        <button type="button" className="plain" onClick={() => void projects.findAgain(project.id)}>
          It is here now…
        </button>
      }
    >
      The folder <code>{project.path}</code> is not there. Was it moved or renamed?
    </StateLine>
  );
}

/** The project whose own folder this is, if that is not where it was. */
export function useMissingFolder({ projectId, scopeBucketId, threadId }: FilePlace): Project | undefined {
  const { projects } = useWorkspace();
  const isMissing = useSelected(projects.missing, (missing) => missing.has(projectId));
  return isMissing && !scopeBucketId && !threadId ? projects.get(projectId) : undefined;
}

/** Why a folder can't be used, with the way out: another try, a repair, or the place where it lies now. */
export function FolderFailure({ place, reason, onRetry }: { place: FilePlace; reason: string; onRetry: () => void }) {
  const { projects, scopes } = useWorkspace();
  const { projectId, scopeBucketId } = place;
  const missing = useMissingFolder(place);
  useEffect(() => void projects.lookForFolders(), [projects, reason]);
  if (missing) return <MissingFolder project={missing} />;
  if (!scopeBucketId || !advisesRepair(reason)) return <FailedLine onRetry={onRetry}>{reason}</FailedLine>;
  const repair = async () => {
    await scopes.repair({ projectId, scopeBucketId });
    // What is still wrong with it may be something else now.
    onRetry();
  };
  return (
    <StateLine
      mark="fail"
      action={
        <button type="button" className="plain" onClick={() => void repair()}>
          Repair
        </button>
      }
    >
      {reason}
    </StateLine>
  );
}
