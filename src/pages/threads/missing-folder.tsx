import type { Project } from '../../lib/types/project.ts';
import { useWorkspace } from '../state/workspace.ts';
import { StateLine } from '../ui/state-line.tsx';

/** A project's folder was moved or renamed: whoever did it says where it lies now. */
export function MissingFolder({ project }: { project: Project }) {
  const { projects } = useWorkspace();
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
