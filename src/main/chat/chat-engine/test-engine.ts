import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { EngineEvent } from '../../../lib/types/agent-event.ts';
import type { TurnCheckpoint } from '../../../lib/types/checkpoint.ts';
import type { AgentDriver } from '../../../lib/types/driver.ts';
import type { ProjectFingerprint } from '../../../lib/types/session.ts';
import type { Thread } from '../../../lib/types/thread.ts';
import { testDatabase } from '../../database/test-database.ts';
import type { ProjectStock } from '../../git/change-tracking-service.ts';
import { ProjectManager } from '../../projects/project-manager.ts';
import { UNFOLLOWED } from '../../threads/test-threads.ts';
import { ThreadManager } from '../../threads/thread-manager.ts';
import { StorageEngine } from '../../storage/storage-engine.ts';
import type { Log } from '../../base/logger.ts';
import { turnStreamPath } from '../../threads/turn-stream-log.ts';
import { ChatEngine } from './chat-engine.ts';
import type { EngineServices } from './engine-services.ts';
import { PLAIN_OPTIONS, plainServices, takeDrivers } from './test-services.ts';
import type {
  LiveForeignClaims,
  TurnCheckpoints,
  TurnEnd,
  TurnPlace,
  TurnStart,
} from '../../checkpoints/turn-checkpoints.ts';

export const TEST_PROJECT = 'project';

/**
 * Meant to be held with `await using`, so that the database and the folder go away even when a
 * test fails halfway.
 */
export interface TestEngine extends AsyncDisposable {
  engine: ChatEngine;
  /** What the windows were told. */
  events: EngineEvent[];
  /** Every state each thread was announced in. */
  announced: Thread[];
  checkpoints: MemoryCheckpoints;
  /** What was logged as an error. */
  errors: unknown[][];
  /** Everything that was logged. */
  logged: unknown[][];
  createThread(id: string): Promise<Thread>;
}

/** The conversation engine on a database and a folder of its own. */
export async function testEngine(drivers: AgentDriver[], services: Partial<EngineServices> = {}): Promise<TestEngine> {
  // mkdtemp adds random characters to the prefix, so tests that run side by side do not share a
  // folder.
  const root = await mkdtemp(join(tmpdir(), 'engine-'));
  const errors: unknown[][] = [];
  const logged: unknown[][] = [];
  const note = (...args: unknown[]) => void logged.push(args);
  const log: Log = {
    dev: note,
    info: note,
    // An error is noted in both lists, which keeps its place among the other log lines in logged.
    error: (...args) => {
      note(...args);
      errors.push(args);
    },
  };
  const database = await testDatabase();
  const storage = new StorageEngine({ root, log });
  await storage.initialize();
  // The project's path is the temporary root, so what is written into the project is removed with
  // it. The thread limit is 70 and both times are 0.
  database.run(
    'INSERT INTO projects (id, name, path, thread_limit, created_at, updated_at) VALUES (?, ?, ?, 70, 0, 0)',
    TEST_PROJECT,
    'Project',
    root,
  );
  const projectManager = new ProjectManager(database, {
    configRoot: root,
    // Rejects instead of doing nothing, so that a test which reaches background work of projects
    // hears of it.
    backgroundIo: () => Promise.reject(new Error('Projects do no work here.')),
  });
  const announced: Thread[] = [];
  const threadManager = new ThreadManager(database, {
    ...UNFOLLOWED,
    configRoot: root,
    log,
    // The engine's announceThread below pushes to the same array, so announced holds the changes
    // of both in the order they came.
    onChange: (thread) => announced.push(thread),
  });
  const events: EngineEvent[] = [];
  // The least a window needs to be sent events: it is neither destroyed, crashed nor loading. The
  // channel is ignored, so everything sent lands in events.
  const contents = {
    isDestroyed: () => false,
    isCrashed: () => false,
    isLoadingMainFrame: () => false,
    send: (_channel: string, event: unknown) => void events.push(event as EngineEvent),
  };
  const checkpoints = new MemoryCheckpoints();
  const engine = new ChatEngine({
    ...PLAIN_OPTIONS,
    storage,
    database,
    threadManager,
    checkpointManager: checkpoints,
    log,
    services: {
      windows: { all: () => [{ contents }] },
      projectManager: {
        getProject: (id) => projectManager.getProject(id),
        listProjects: async () => projectManager.listProjects(),
      },
      // The caller's services are spread last and win. The merge is shallow: one that is passed
      // replaces the whole default, so it has to bring every method the engine will call.
      announceThread: (thread) => announced.push(thread),
      ...plainServices(),
      ...services,
    },
  });
  takeDrivers(engine, drivers);
  return {
    engine,
    events,
    announced,
    checkpoints,
    errors,
    logged,
    // The thread belongs to the first driver. With an empty list of drivers its harnessId is
    // undefined.
    createThread: (id) =>
      threadManager.createThread({
        id,
        projectId: TEST_PROJECT,
        providerId: 'test',
        title: 'New thread',
        settings: { harnessId: drivers[0]?.id },
      }),
    // Order matters here: the turn streams of registered sessions are drained while storage is
    // still in use, then the engine is marked as closing, and only then do the database and the
    // folder go.
    async [Symbol.asyncDispose]() {
      for (const { projectId, threadId } of engine.sessionRegistry.values())
        await storage.drainRaw(turnStreamPath(projectId, threadId));
      engine.state.isClosing = true;
      database[Symbol.dispose]();
      // The engine may still be writing down what it learnt.
      await rm(root, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

/** Checkpoints without files: what matters is how often a turn is opened and closed. */
export class MemoryCheckpoints implements TurnCheckpoints {
  /**
   * Grows in the order turns were begun and never shrinks, which the numbered ids and the searches
   * for the latest turn rely on.
   */
  readonly all: TurnCheckpoint[] = [];
  /** Turn ids in the order they were closed; one that is closed twice is there twice. */
  readonly closed: string[] = [];
  /** Turns without files here: those on other machines, and what keeps a thread. */
  readonly held = new Set<string>();
  /** Folders whose files were read ahead. */
  readonly prepared: string[] = [];

  async prepareTurn({ projectPath }: TurnPlace): Promise<void> {
    this.prepared.push(projectPath);
  }

  /**
   * These empty answers satisfy the interface and tell the engine that there is nothing to know
   * about the repository.
   */
  async repositoryState(): Promise<undefined> {}

  async takingStock(): Promise<ProjectStock> {
    return { files: 0, largest: undefined };
  }

  async stopBeginning(): Promise<void> {}

  async beginTurn({ projectId, threadId, projectPath, label, sourceMessageId }: TurnStart): Promise<TurnCheckpoint> {
    // The first turn is 'turn-1', the second 'turn-2', whatever their threads, so a test can name
    // an id in advance.
    const id = `turn-${this.all.length + 1}`;
    // A thread has one place in the ledger.
    this.held.delete(`held-${threadId}`);
    const before = { id, projectRoot: projectPath, createdAt: Date.now(), files: {} };
    const checkpoint: TurnCheckpoint = {
      id,
      projectId,
      threadId,
      sourceMessageId,
      label,
      status: 'active',
      before,
      changes: [],
      createdAt: Date.now(),
    };
    this.all.push(checkpoint);
    return checkpoint;
  }

  /**
   * The id depends on the thread alone, so holding the same thread twice leaves one entry and one
   * release clears it.
   */
  async holdTurn(_projectId: string, threadId: string): Promise<string> {
    const id = `held-${threadId}`;
    this.held.add(id);
    return id;
  }

  claimTurn(projectId: string, threadId: string): Promise<string | undefined> {
    return this.holdTurn(projectId, threadId);
  }

  async releaseTurn(_projectId: string, _threadId: string, turnId: string): Promise<void> {
    this.held.delete(turnId);
  }

  /**
   * Changes the stored object in place, so a checkpoint that beginTurn returned earlier shows the
   * new status too. An unknown id throws before anything is noted in closed.
   */
  async completeTurn({
    turnId,
    status,
    failure,
  }: Pick<TurnEnd, 'turnId' | 'status' | 'failure'>): Promise<TurnCheckpoint> {
    const checkpoint = this.all.find(({ id }) => id === turnId);
    if (!checkpoint) throw new Error(`No checkpoint ${turnId}`);
    this.closed.push(turnId);
    return Object.assign(checkpoint, { status, failure, completedAt: Date.now() });
  }

  markFailed(_projectId: string, _threadId: string, turnId: string, failure: string): Promise<TurnCheckpoint> {
    return this.completeTurn({ turnId, status: 'failed', failure });
  }

  /**
   * The hold is dropped even when no turn is active; the result is then null and closed gets no
   * entry.
   */
  async markActiveUserStopped(projectId: string, threadId: string): Promise<TurnCheckpoint | null> {
    const active = await this.getActive(projectId, threadId);
    this.held.delete(`held-${threadId}`);
    return active && this.completeTurn({ turnId: active.id, status: 'interrupted' });
  }

  markActiveInterrupted(projectId: string, threadId: string): Promise<TurnCheckpoint | null> {
    return this.markActiveUserStopped(projectId, threadId);
  }

  /**
   * Sets the status directly, not by way of completeTurn, so closed gets no entry and completedAt
   * stays as it was.
   */
  async markActiveCompleted(projectId: string, threadId: string): Promise<TurnCheckpoint | null> {
    const active = await this.getActive(projectId, threadId);
    return active && Object.assign(active, { status: 'completed' });
  }

  /**
   * Takes the thread's latest turn whatever its status. Only the status changes; a completedAt
   * from an earlier close remains.
   */
  async reopenTurn(_projectId: string, threadId: string): Promise<TurnCheckpoint | null> {
    const latest = this.all.findLast((checkpoint) => checkpoint.threadId === threadId);
    return latest ? Object.assign(latest, { status: 'active' }) : null;
  }

  async getActive(_projectId: string, threadId: string): Promise<TurnCheckpoint | null> {
    return this.all.find((checkpoint) => checkpoint.threadId === threadId && checkpoint.status === 'active') ?? null;
  }

  /**
   * Despite the name, any turn that is not active counts, so one that failed or was interrupted
   * can be the latest.
   */
  async getLatestCompleted(_projectId: string, threadId: string): Promise<TurnCheckpoint | null> {
    return (
      this.all.findLast((checkpoint) => checkpoint.threadId === threadId && checkpoint.status !== 'active') ?? null
    );
  }

  /**
   * Newest first. filter has already made a new array, so reverse leaves the order of all alone.
   */
  async list(_projectId: string, threadId: string): Promise<TurnCheckpoint[]> {
    return this.all.filter((checkpoint) => checkpoint.threadId === threadId).reverse();
  }

  async rebindActiveSource(projectId: string, threadId: string, sourceMessageId: string): Promise<void> {
    const active = await this.getActive(projectId, threadId);
    if (active) active.sourceMessageId = sourceMessageId;
  }

  async undoNews(): Promise<undefined> {}
  async tellUndoneAgain(): Promise<void> {}
  async forgetNames(): Promise<void> {}
  async passChanges(): Promise<void> {}
  async transcriptWriteEvidence(): ReturnType<TurnCheckpoints['transcriptWriteEvidence']> {
    return new Map();
  }
  /**
   * Hands back the claims it was given, as there are no other turns' files to add.
   */
  async foreignClaimedPathsForLive(_checkpoint: TurnCheckpoint, live: LiveForeignClaims): Promise<LiveForeignClaims> {
    return live;
  }
  async keepForeignClaims(): Promise<void> {}
  async activeTurnOwnerPid(): Promise<number | null> {
    return null;
  }
  async activeTurnThreadIds(): Promise<ReadonlySet<string>> {
    return new Set();
  }
  /**
   * The file map is empty whatever the folder holds, in line with the comparisons below, which
   * find no changes and no moves.
   */
  async fingerprint(_projectId: string, projectRoot: string): Promise<ProjectFingerprint> {
    return { projectRoot, capturedAt: Date.now(), files: new Map() };
  }
  diffFingerprints(): string[] {
    return [];
  }
  movesBetween(): Map<string, string> {
    return new Map();
  }
  async noteMoves(): Promise<string[]> {
    return [];
  }
  async changedPathsSince(): Promise<string[]> {
    return [];
  }
}
