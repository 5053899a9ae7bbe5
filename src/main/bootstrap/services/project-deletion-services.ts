/*
 * Wires up the deletion of projects: a queue runs one cascade per job, and a reclaimer hands freed
 * database pages back later. The cascade gets its dependencies in one services object, whose
 * callbacks stop the work in a project, run the hooks around its removal and pass on that space
 * was freed. Queue and reclaimer refer to each other: the reclaimer asks whether the queue is
 * idle, and the cascade's jobs report to the reclaimer. Progress, success and failure of a job go
 * out to the windows through the shell.
 */
import { APP_NAME } from '../../../lib/brand.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { Project, ProjectDeletionProgress } from '../../../lib/types/project.ts';
import { runsOnVantle } from '../../../lib/vantles/vantle.ts';
import { isTurn, placeRefusal } from '../../../lib/workspace/work-words.ts';
import type { Shell } from '../../../shell/index.ts';
import type { CoreHooks } from '../../core/hooks.ts';
import type { AgentProcessService } from '../../drivers/agent-process-service.ts';
import type { Database } from '../../database/database.ts';
import type { ProjectFilesService } from '../../editor/project-files-service.ts';
import type { ProjectManager } from '../../projects/project-manager.ts';
import type { DeletionNotes } from '../../threads/deletion-notes.ts';
import type { ScopeManager } from '../../threads/scope-manager.ts';
import type { ThreadManager } from '../../threads/thread-manager.ts';
import { broadcastDeletionProgress } from '../../handlers/project-handlers.ts';
import type { BackgroundIo } from '../../system/background-io.ts';
import type { WorkUnderWay } from '../../system/work-under-way.ts';
import { DatabaseSpaceReclaimer } from '../../workspaces/database-space-reclaimer.ts';
import { deleteProjectCascade } from '../../workspaces/project-deletion.ts';
import { ProjectDeletionQueue } from '../../workspaces/project-deletion-queue.ts';
import type { ScopeWorktreeService } from '../../workspaces/scope-worktree/scope-worktree-service.ts';
import { workInProject } from '../../workspaces/work-in-project.ts';
import type { ShutdownPipeline } from '../shutdown.ts';

interface ProjectDeletionOptions {
  shell: Pick<Shell, 'windows'>;
  root: string;
  notes: DeletionNotes;
  database: Database;
  backgroundIo: BackgroundIo;
  projectManager: ProjectManager;
  projectFilesService: ProjectFilesService;
  scopeManager: ScopeManager;
  scopeWorktrees: Pick<ScopeWorktreeService, 'confirmDeleteProjectWorktrees'>;
  threadManager: ThreadManager;
  hooks: CoreHooks;
  featuresInstalled: Promise<void>;
  work: WorkUnderWay;
  agentProcesses: Pick<AgentProcessService, 'endProcessesIn'>;
  /** Whether another instance runs it, which alone can stop it. */
  hasForeignTurn(projectId: string, threadId: string): Promise<boolean>;
  stopTurn(projectId: string, threadId: string): Promise<void>;
  pipeline: ShutdownPipeline;
}

/** Projects are deleted one at a time; what that frees goes back to the file system afterwards. */
export function createProjectDeletion({
  shell,
  root,
  notes,
  database,
  backgroundIo,
  projectManager,
  projectFilesService,
  scopeManager,
  scopeWorktrees,
  threadManager,
  hooks,
  featuresInstalled,
  work,
  agentProcesses,
  hasForeignTurn,
  stopTurn,
  pipeline,
}: ProjectDeletionOptions): { projectDeletion: ProjectDeletionQueue; reclaimer: DatabaseSpaceReclaimer } {
  const reclaimer = new DatabaseSpaceReclaimer({
    // Reads projectDeletion only when called. The constant is declared further down, so a call
    // from within the reclaimer's constructor would throw a ReferenceError.
    isBusy: () => !projectDeletion.isIdle,
    incrementalVacuum: (pages) => database.incrementalVacuum(pages),
  });
  const services = {
    configRoot: root,
    backgroundIo,
    projectManager,
    projectFilesService,
    scopeManager,
    scopeWorktrees,
    threadManager,
    // The order matters: refuse because of foreign turns, stop our own turns, end processes, then
    // run the hook for the folder. A throw at one step skips those after it and reaches the
    // cascade.
    async stopWork({ id, path }: Project) {
      // What runs on another machine doesn't write here, and ends with its thread.
      const found = await workInProject({ work, threadManager }, id, ({ settings }) => !runsOnVantle(settings));
      // Pairs each turn with its thread, whose ids the calls below need. A turn whose thread isn't
      // found is dropped, and so is found work that is no turn.
      const turns = found.filter(isTurn).flatMap((turn) => {
        const thread = threadManager.findThread(turn.threadId ?? '');
        return thread ? [{ turn, thread }] : [];
      });
      // Checks every turn before the first one is stopped, so a refusal leaves them all running.
      // With turns A and B, where B runs in another instance, the error comes before stopTurn is
      // called for A.
      for (const { turn, thread } of turns)
        if (await hasForeignTurn(thread.projectId, thread.id))
          throw new Error(placeRefusal([turn], `another window of ${APP_NAME}`));
      for (const { thread } of turns) await stopTurn(thread.projectId, thread.id);
      // Goes by the project's folder, not by thread, and so comes after the turns that were
      // stopped one by one.
      await agentProcesses.endProcessesIn(path);
      await hooks.projectFolderLeaving.run(id);
    },
    // The hook runs only once featuresInstalled has resolved. If that rejects, the hook is skipped
    // and the caller gets the rejection.
    onDeleting: (projectId: string, folders: ReadonlySet<string>) =>
      featuresInstalled.then(() => hooks.projectDeleting.run(projectId, folders)),
    onDeleted: (projectId: string) => hooks.projectDeleted.run(projectId),
    onFreedSpace: () => reclaimer.noteFreedSpace(),
  };
  const projectDeletion = new ProjectDeletionQueue(async (job) => {
    const { projectId } = job;
    const report = (progress: ProjectDeletionProgress) => broadcastDeletionProgress(shell, progress);
    try {
      await deleteProjectCascade(services, job, report);
      report({ projectId, status: 'done' });
    } catch (error) {
      report({ projectId, status: 'failed', error: errorText(error) });
      // The windows have been told, but the queue must learn of the failure too: without the
      // rethrow the job's promise would resolve as if the project were gone.
      throw error;
    }
  }, notes);
  pipeline.add('services', 'space reclaimer', () => reclaimer.stop());
  return { projectDeletion, reclaimer };
}
