import type { AssignmentPlan, AssignmentTask } from '../../../lib/types/planning/assignment.ts';
import type { Thread, ThreadModelSelection, ThreadSettings } from '../../../lib/types/thread.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import type { StorageEngine } from '../../storage/storage-engine.ts';

interface NameSources {
  storage: Pick<StorageEngine, 'getConfig' | 'getWorkerNames'>;
  threads: { listThreads(projectId: string): Promise<Thread[]> };
  /** A random whole number below its argument. */
  randomIndex: (bound: number) => number;
}

/** Who works on an Assignment: the names of new workers and auditors, and the model of a worker. */
export class AssignmentWorkerSelection {
  readonly #sources: NameSources;

  constructor(sources: NameSources) {
    this.#sources = sources;
  }

  /** New among the tasks of the plan, and among those who worked for its coordinator before. */
  async workerName({ projectId, coordinatorThreadId, content: { tasks } }: AssignmentPlan): Promise<string> {
    const threads = await this.#sources.threads.listThreads(projectId);
    const crew = threads.filter((thread) => thread.coordinatorThreadId === coordinatorThreadId);
    const current = tasks.flatMap(({ workerName }) => workerName || []);
    return this.#newName('wrk-', new Set([...current, ...namesIn(crew)]));
  }

  /** New among the titles of the project's threads. */
  async auditorName({ projectId }: AssignmentPlan): Promise<string> {
    return this.#newName('audit-', new Set(namesIn(await this.#sources.threads.listThreads(projectId))));
  }

  /** The coordinator's, with the first model chosen by the task, its phase and the user's defaults. */
  async workerSettings(
    { content: { phases } }: AssignmentPlan,
    task: AssignmentTask,
    coordinatorSettings: ThreadSettings,
  ): Promise<ThreadSettings> {
    const phase = phases.find(({ id }) => id === task.phaseId);
    const model = task.model ?? phase?.defaultModel ?? (await this.#sources.storage.getConfig()).agentDefaults.worker;
    return delegateSettings(coordinatorSettings, model);
  }

  async #newName(prefix: string, used: ReadonlySet<string>): Promise<string> {
    const pool = await this.#sources.storage.getWorkerNames();
    const free = pool.filter((name) => !used.has(prefix + name));
    const names = free.length > 0 ? free : pool;
    const drawn = `${prefix}${names[this.#sources.randomIndex(names.length)] ?? 'worker'}`;
    let name = drawn;
    for (let number = 2; used.has(name); number += 1) name = `${drawn}-${number}`;
    return name;
  }
}

/** Titles of workers and auditors begin with their names. */
const namesIn = (threads: readonly Thread[]): string[] =>
  threads.flatMap(({ title }) => /^((?:wrk|audit)-[^:]*):/.exec(title)?.[1] ?? []);

/** For a thread that does a part of another one's work. */
export function delegateSettings(settings: ThreadSettings, model: ThreadModelSelection | undefined): ThreadSettings {
  return withoutAbsent<ThreadSettings>({
    ...settings,
    ...(model && withModel(settings, model)),
    assignmentMode: false,
    loopMode: false,
    loopAuditor: undefined,
    reportToCoordinator: undefined,
    // What the app noted of the other thread's own run.
    stoppedByUserAt: undefined,
    implementationBrainstorm: undefined,
    formerDirectories: undefined,
    orvoIntroAskedAt: undefined,
  });
}

/** The account, speed and context window that went with another model are not those of the chosen one. */
function withModel(settings: ThreadSettings, model: ThreadModelSelection): ThreadSettings {
  return {
    harnessId: model.harnessId,
    providerId: model.providerId,
    modelId: model.modelId,
    thinkingLevel: model.thinkingLevel ?? settings.thinkingLevel,
    accountId: model.accountId ?? (model.harnessId === settings.harnessId ? settings.accountId : undefined),
    inferenceMode: model.inferenceMode,
    contextWindow: model.contextWindow,
  };
}
