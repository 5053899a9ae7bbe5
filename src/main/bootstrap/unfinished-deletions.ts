import { isFolder } from '../base/stored-files.ts';
import { hasFolderHere } from '../../lib/workspace/project-folder.ts';
import { Logger } from '../base/logger.ts';
import type { Database } from '../database/database.ts';
import { archiveStatements, leavingStatement } from '../database/repositories/history-repo.ts';
import type { InstanceRegistry } from '../instances/instance-registry.ts';
import type { ProjectManager } from '../projects/project-manager.ts';
import type { Deletion, DeletionNotes } from '../threads/deletion-notes.ts';
import type { ThreadDeletionCoordinator } from '../threads/thread-deletion-coordinator.ts';
import type { ThreadManager } from '../threads/thread-manager.ts';
import type { ProjectDeletionQueue } from '../workspaces/project-deletion-queue.ts';

interface UnfinishedDeletionOptions {
  notes: DeletionNotes;
  database: Pick<Database, 'get' | 'transactionViaWorker'>;
  instances: Pick<InstanceRegistry, 'isRunOwnerAlive'>;
  projectManager: ProjectManager;
  threadManager: ThreadManager;
  threadDeletion: ThreadDeletionCoordinator;
  projectDeletion: ProjectDeletionQueue;
  /** Tells the pages that it is back. */
  onKept: (kind: 'thread' | 'project', id: string) => void;
  /** Something new may lie in the folder by now. */
  confirmFolder: (name: string, path: string) => Promise<boolean>;
  eraseFolder: (path: string) => Promise<void>;
}

const AT_WORK = "('planning','executing','awaiting_approval','working-paused')";

/** Finishes what an earlier process was deleting when it ended. */
export class UnfinishedDeletions {
  readonly #with: UnfinishedDeletionOptions;
  readonly #left: Exclude<Deletion, { kind: 'session' }>[] = [];

  constructor(options: UnfinishedDeletionOptions) {
    this.#with = options;
  }

  /** Before anybody reads the lists: none of it is shown or goes on working once more. */
  hide(): Promise<void> {
    const { instances } = this.#with;
    return this.#hide((pid) => pid !== process.pid && instances.isRunOwnerAlive(pid));
  }

  /** Of another instance, which ended while this one goes on. */
  async takeOver(): Promise<void> {
    const { instances } = this.#with;
    await this.#hide((pid) => pid === process.pid || instances.isRunOwnerAlive(pid));
    await this.finish();
  }

  async #hide(isAlive: (pid: number) => boolean): Promise<void> {
    const { notes, database, threadManager } = this.#with;
    for (const note of await notes.leftBehind(isAlive))
      if (note.kind === 'session') {
        // A turn that began there since could not be stopped without its session.
        if (this.#isAtWork(note.id, isAlive)) continue;
        // The thread's next prompt tells a new one what stands there.
        if (threadManager.findThread(note.id)) await threadManager.clearSessionId(note.projectId, note.id);
        await notes.remove(note);
      } else if (note.kind !== 'folder' && this.#isUsedSince(note.id, note.at)) {
        // A full disk may leave it hidden, until another start finds the note again.
        if (note.kind === 'project' || (await this.#keepThread(note.id))) await notes.remove(note);
      } else this.#left.push(note);
    const statements = this.#left.flatMap(({ kind, id }) =>
      kind === 'folder' || (kind === 'thread' && !threadManager.findThread(id))
        ? []
        : [
            ...(kind === 'thread' ? [leavingStatement(id, true)] : archiveStatements(kind, id, true)),
            {
              sql: `UPDATE threads SET status = 'interrupted'
                WHERE ? IN (id, project_id, coordinator_thread_id, assistant_task_id) AND status IN ${AT_WORK}`,
              params: [id],
            },
          ],
    );
    if (statements.length > 0) await database.transactionViaWorker(statements);
  }

  #isAtWork(threadId: string, isAlive: (pid: number) => boolean): boolean {
    const turn = this.#with.database.get<{ pid: number | null }>(
      'SELECT owner_pid AS pid FROM active_turns WHERE thread_id = ?',
      threadId,
    );
    return typeof turn?.pid === 'number' && isAlive(turn.pid);
  }

  /** Another instance went on showing it, and somebody wrote there. What a clock that ran ahead has dated is older. */
  #isUsedSince(id: string, at: number): boolean {
    const message = this.#with.database.get(
      `SELECT 1 FROM agent_messages WHERE origin = 'user' AND coalesce(completed_at, created_at) BETWEEN ? AND ? AND thread_id IN
        (SELECT id FROM threads WHERE ? IN (id, project_id, coordinator_thread_id, assistant_task_id)) LIMIT 1`,
      at + 1,
      Date.now(),
      id,
    );
    return message !== undefined;
  }

  /** Once the threads are gone; projects take longer, and folders wait for an answer. */
  async finish(): Promise<void> {
    const { notes, threadManager, threadDeletion } = this.#with;
    for (const deletion of this.#left.splice(0)) {
      if (deletion.kind === 'thread') {
        const { projectId, id } = deletion;
        await threadDeletion.begin(
          projectId,
          id,
          () => threadManager.deleteThread(projectId, id),
          () => this.#with.onKept('thread', id),
        );
      } else {
        // The question may stand open for long, and nobody else asks it then.
        if (deletion.kind === 'folder') await notes.write(deletion);
        const work = deletion.kind === 'project' ? this.#finishProject(deletion) : this.#askAboutFolder(deletion);
        work.catch((error: unknown) => Logger.error('A deletion could not be finished', { id: deletion.id }, error));
      }
    }
    await threadDeletion.settled();
  }

  async #finishProject({ id, deleteFolder }: Deletion & { kind: 'project' }): Promise<void> {
    const { notes, projectManager, projectDeletion } = this.#with;
    const project = await projectManager.getProject(id);
    const folder: Deletion | undefined =
      deleteFolder && hasFolderHere(project)
        ? { kind: 'folder', id, path: project.path, name: project.name }
        : undefined;
    if (folder) await notes.write(folder);
    try {
      await projectDeletion.enqueue({ projectId: id });
    } catch (error) {
      if (folder) await notes.remove(folder);
      await this.#keepProject(id);
      throw error;
    }
    if (folder) await this.#askAboutFolder(folder);
  }

  async #askAboutFolder(folder: Deletion & { kind: 'folder' }): Promise<void> {
    const { notes, projectManager, confirmFolder, eraseFolder } = this.#with;
    const { path, name } = folder;
    const isLeft = (await isFolder(path)) && (await projectManager.listProjectsIn(path)).length === 0;
    if (isLeft && (await confirmFolder(name, path))) await eraseFolder(path);
    await notes.remove(folder);
  }

  async #keepThread(id: string): Promise<boolean> {
    const { ok } = await this.#with.database.transactionViaWorker([leavingStatement(id, false)]);
    if (ok) this.#with.onKept('thread', id);
    return ok;
  }

  async #keepProject(id: string): Promise<void> {
    await this.#with.database.transactionViaWorker(archiveStatements('project', id, false));
    this.#with.onKept('project', id);
  }
}
