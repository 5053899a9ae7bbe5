/*
 * Builds the dialog that deletes a project, and lists beforehand what would be lost with it.
 * Several independent questions go to the backend as it opens: work trees, running work, env
 * names, memories, utilities and, once the folder is ticked, what git holds nowhere else. Delete
 * becomes ready when the work trees are known and none of the other answers is still null.
 * Confirming sends the project id, the folder choice and the preflight's confirmation id, and
 * progress events then fill the status line.
 */
import { useEffect, useState } from 'react';
import { count } from '../../lib/count.ts';
import { DEFAULT_SCOPE_BUCKET_ID, isManagedScopeRoot } from '../../lib/types/scope.ts';
import type { Project, ProjectDeletionPhase, ProjectDeletionProgress } from '../../lib/types/project.ts';
import type { GitHeldAlone } from '../../lib/types/source-control/git.ts';
import type { Work } from '../../lib/types/work.ts';
import { hasFolderHere } from '../../lib/workspace/project-folder.ts';
import { lossesOf, someOf } from '../scopes/scope-facts.ts';
import { UnsavedFiles } from '../scopes/unsaved-files.tsx';
import { usePreflight } from '../scopes/use-preflight.ts';
import { TasksLosingPlace } from '../assistants/tasks-losing-place.tsx';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { Tick } from '../ui/tick.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { endingWork } from './ending-work.ts';

const LIST = new Intl.ListFormat('en');
/**
 * The Record type asks for words for each phase, so a new phase without an entry here fails the
 * type check.
 */
const STEPS: Record<ProjectDeletionPhase, string> = {
  folder: 'Deleting the folder',
  browsers: 'Closing its pages',
  threads: 'Deleting its threads',
  project: 'Deleting the project',
  cleanup: 'Freeing its room on the disk',
};

/**
 * A missing or zero total leaves the count out, and a missing done counts as 0: phase threads with
 * done 2 and total 5 gives “Deleting its threads, 2 of 5”, with no total just “Deleting its
 * threads”.
 */
const stepOf = ({ phase, done, total }: Extract<ProjectDeletionProgress, { status: 'progress' }>): string =>
  `${STEPS[phase]}${total ? `, ${done ?? 0} of ${total}` : ''}`;

/**
 * Zero counts and empty lists turn to false and are filtered out before the rest is joined into
 * one sentence. When nothing is held the result is an empty string, which the dialog takes as a
 * sign to draw no paragraph.
 */
function goingWithFolder({ files, ignored, commits, stashes }: GitHeldAlone): string {
  const held = [
    files > 0 && `${count(files, 'file')} with changes in no commit`,
    ignored.length > 0 && `what git ignores (${someOf(ignored)})`,
    commits > 0 && `${count(commits, 'commit')} on no remote`,
    stashes > 0 && count(stashes, 'stash', 'stashes'),
  ].filter((each) => each !== false);
  return held.length > 0 ? `It holds what is nowhere else: ${LIST.format(held)}.` : '';
}

/** Asks how much of a project goes, after a look at the work trees that would go with it. */
export function DeleteProject({ project, onClose }: { project: Project; onClose: () => void }) {
  const workspace = useWorkspace();
  const { api, projects, threads } = workspace;
  const [withFolder, setWithFolder] = useState(false);
  const scopes = { projectId: project.id, scopeBucketId: DEFAULT_SCOPE_BUCKET_ID };
  // The work trees are looked at only if some bucket has a managed root; otherwise the answer is
  // null, as there are none to lose.
  const [looked, confirm] = usePreflight(project.id, '', async () => {
    const { buckets } = await api.invoke('scope:getBoard', project.id);
    return buckets.some(({ root }) => isManagedScopeRoot(root))
      ? api.invoke('scope:worktree:preflight', 'delete-project-worktrees', scopes)
      : null;
  });
  // Undefined means there is no result yet and keeps Delete from being ready, while null means no
  // work trees and lets it go on. Testing for falsiness instead would block projects without work
  // trees.
  const { found: worktrees, unsaved = [] } = looked?.value ?? {};
  // The project's threads are loaded before the store is read. In the other order, threads not yet
  // in the store would be missing from the warnings.
  const ending = useAnswer(project.id, async () => {
    await threads.loadProject(project.id);
    return endingWork(
      workspace,
      [...threads.all.get().values()].filter(({ projectId }) => projectId === project.id),
    );
  });
  // The key changes with the tick, so ticking asks git and unticking replaces the answer with
  // false. False is not null, so Delete needn't wait for git when the folder stays.
  const alone = useAnswer(String(withFolder), async () => withFolder && api.invoke('git:heldAlone', project.id));
  const secrets = useAnswer(project.id, async () =>
    (await api.invoke('project:listEnv', project.id)).flatMap(({ entries }) => entries.map(({ name }) => name)),
  );
  const memories = useAnswer(project.id, () => api.invoke('memory:getEntries', project.id));
  // Only utilities scoped to this very project are named; those of another scope or project give
  // an empty array, which flatMap drops.
  const utilities = useAnswer(project.id, async () =>
    (await api.invoke('utilities:list')).flatMap(({ name, scope }) =>
      scope.level === 'project' && scope.projectId === project.id ? name : [],
    ),
  );
  /** What its own threads do is told with what ends. */
  const isOfOthers = ({ threadId = '' }: Work) => threads.all.get().get(threadId)?.projectId !== project.id;
  const [progress, setProgress] = useState<string | null>(null);
  // The function that api.on returns is the effect's cleanup, so the listener goes when the dialog
  // closes or the project changes.
  useEffect(
    () =>
      api.on('project:deletionProgress', (news) => {
        // Events of other projects' deletions come in here too and must be passed over. Any status
        // other than progress clears the line.
        if (news.projectId === project.id) setProgress(news.status === 'progress' ? stepOf(news) : null);
      }),
    [api, project.id],
  );
  return (
    <FormDialog
      harmful
      title={`Delete ${project.name}?`}
      confirm="Delete"
      ready={worktrees !== undefined && ![ending, alone, secrets, memories, utilities].includes(null)}
      onClose={onClose}
      onSubmit={() => confirm(() => projects.delete(project.id, withFolder, worktrees?.confirmationId))}
    >
      <p className="why">
        Its threads, their conversations and the record of their changes go for good.
        {!withFolder && ' The folder stays as it is.'}
      </p>
      {looked?.failure && (
        <p className="why" role="alert">
          {looked.failure}
        </p>
      )}
      {worktrees && <p className="why">The work trees of its scopes go too.</p>}
      {worktrees &&
        lossesOf({ ...worktrees, hasActiveProcesses: worktrees.work.some(isOfOthers) }, false).map((line) => (
          <p key={line} className="why">
            <b>{line}</b>
          </p>
        ))}
      {/* Its `.env` may have nothing but references to them. */}
      {secrets?.value && secrets.value.length > 0 && (
        <p className="why">
          <b>The values of its env files leave the vault: {someOf(secrets.value)}.</b>
        </p>
      )}
      {memories?.value && memories.value.length > 0 && (
        <p className="why">
          <b>Agents forget what they remember of it: {someOf(memories.value.map(({ label }) => label))}.</b>
        </p>
      )}
      {utilities?.value && utilities.value.length > 0 && (
        <p className="why">
          <b>These utilities are for it alone, and go with their keys: {someOf(utilities.value)}.</b>
        </p>
      )}
      <TasksLosingPlace projectId={project.id} />
      <UnsavedFiles files={unsaved} />
      {ending?.value?.map((line) => (
        <p key={line} className="why">
          <b>{line}</b>
        </p>
      ))}
      {hasFolderHere(project) && (
        <Tick checked={withFolder} onChange={setWithFolder} note={project.path}>
          Delete the folder from the disk too
        </Tick>
      )}
      {alone?.value && goingWithFolder(alone.value) && (
        <p className="why">
          <b>{goingWithFolder(alone.value)}</b>
        </p>
      )}
      {alone?.failure && (
        <p className="why" role="alert">
          Git can’t tell what is nowhere else: {alone.failure}
        </p>
      )}
      {progress && (
        <p className="why" role="status">
          {progress}
        </p>
      )}
    </FormDialog>
  );
}
