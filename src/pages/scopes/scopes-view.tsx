/*
 * Shows one project's scopes as a column of sections and has them read again whenever the window
 * gets the focus. What is on screen comes from the stores of the shared scopes object: an effect
 * asks for fresh data, the stores change, and the selections in the component follow. The first
 * reading of a board is handed to UntilRead, later ones start in the effect. The component itself
 * only remembers whether the dialog for a new scope is open and whether archived scopes are
 * listed.
 */
import { Plus } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { Project } from '../../lib/types/project.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { moveThroughItems } from '../ui/move-through-items.ts';
import { UntilRead } from '../ui/until-read.tsx';
import { NewScope } from './new-scope.tsx';
import { NoRepository } from './no-repository.tsx';
import { ABOUT_SCOPES } from './scope-of-thread.tsx';
import { ScopeSection } from './scope-section.tsx';
import { WorktreeDefaults } from './worktree-defaults.tsx';
import { Frame } from '../ui/patterns/frame.tsx';

/** The board of a project's scopes: where each works, how its work tree is, and its threads. */
export function ScopesView({ project }: { project: Project }) {
  const { scopes, threads } = useWorkspace();
  const board = useSelected(scopes.boards, (boards) => boards.get(project.id));
  // Null means that the last look found no repository. Before the first answer the map has no
  // entry, and undefined !== null counts as git, so NoRepository does not flash up while git is
  // still being asked.
  const hasGit = useSelected(scopes.sources, (sources) => sources.get(project.id)) !== null;
  const [making, setMaking] = useState(false);
  const [archived, setArchived] = useState(false);
  useEffect(() => {
    void threads.loadProject(project.id);
    // A work tree's branch or folder may have changed in a terminal meanwhile.
    const look = () => {
      // Without a board the first reading is left to UntilRead below; loading here as well would
      // ask for the same board twice.
      if (scopes.boards.get().has(project.id)) void scopes.load(project.id);
      void scopes.readSource(project.id);
    };
    look();
    addEventListener('focus', look);
    // Removal needs the very function that was added, so look is made once per run of the effect.
    return () => removeEventListener('focus', look);
  }, [scopes, threads, project.id]);
  // Counts archived scopes whether or not they are listed, so the button stays to hide them again.
  // With 5 buckets, 2 of them archived, it offers 2.
  const hidden = board?.buckets.filter((bucket) => bucket.archivedAt !== undefined) ?? [];

  return (
    <Frame
      actions={
        <button type="button" className="quiet" onClick={() => setMaking(true)}>
          <Plus className="i" />
          New scope
        </button>
      }
    >
      <div className="scroll" onKeyDown={moveThroughItems}>
        <div className="column scopes">
          <p className="fact">{ABOUT_SCOPES}</p>
          {!hasGit && project.source === 'local' && <NoRepository project={project} />}
          {!board && (
            <UntilRead key={project.id} read={() => scopes.read(project.id)}>
              Reading the scopes
            </UntilRead>
          )}
          {board?.buckets
            .filter((bucket) => archived || bucket.archivedAt === undefined)
            .map((bucket) => (
              <ScopeSection key={bucket.id} project={project} board={board} bucket={bucket} />
            ))}
          {hidden.length > 0 && (
            <button type="button" className="quiet" onClick={() => setArchived(!archived)}>
              {archived ? 'Hide the archived scopes' : `Show ${count(hidden.length, 'archived scope')}`}
            </button>
          )}
          {board && hasGit && <WorktreeDefaults projectId={project.id} defaults={board.worktreeDefaults} />}
        </div>
      </div>
      {making && <NewScope projectId={project.id} onClose={() => setMaking(false)} />}
    </Frame>
  );
}
