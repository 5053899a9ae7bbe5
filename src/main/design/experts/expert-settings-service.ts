/*
 * Answers which experts a thread may use, from two sources: the assignments in the app's config
 * and the decision stored for the thread. Two IPC calls read and change that decision for the
 * window, and both answer with the full state. `effectiveFor` combines the same two sources for
 * callers in the main process. Nothing is cached here: config and decision are read again on each
 * call, so a change in either shows in the next answer.
 */
import {
  effectiveExperts,
  expertSignature,
  expertSummaries,
  type EffectiveExperts,
} from '../../../lib/design/experts.ts';
import type { AppConfig } from '../../../lib/types/app-config.ts';
import type { ExpertDecisionInput, ExpertState } from '../../../lib/types/expert.ts';
import type { AuthoredWorkKind } from '../../../lib/types/thread.ts';
import {
  assertEnum,
  assertRecord,
  rejectUnknownFields,
  validateBoolean,
  validateEntityId,
} from '../../../lib/validation.ts';
import type { Database } from '../../database/database.ts';
import { ProjectRepo } from '../../database/repositories/project-repo.ts';
import type { TrustedIpcMain } from '../../ipc/trusted-ipc-main.ts';
import { ExpertSettingsRepo } from './expert-settings-repo.ts';

interface ExpertSettingsOptions {
  database: Database;
  config(): Promise<Pick<AppConfig, 'design'>>;
  sessionKind(threadId: string): AuthoredWorkKind | null;
}

/** Whether a thread's session may use the experts. What it is told of them and what it can do come from the same answer. */
export class ExpertSettingsService {
  readonly #options: ExpertSettingsOptions;
  readonly #decisions: ExpertSettingsRepo;
  readonly #projects: ProjectRepo;

  constructor(options: ExpertSettingsOptions) {
    this.#options = options;
    this.#decisions = new ExpertSettingsRepo(options.database);
    this.#projects = new ProjectRepo(options.database);
  }

  /**
   * The arguments arrive as unknown values, so ids and decision are validated before a private
   * method sees them. A bad one throws, and nothing is read or stored.
   */
  registerIpc(ipc: Pick<TrustedIpcMain, 'handle'>): void {
    ipc.handle('experts:state', (_event, projectId, threadId) =>
      this.#stateFor(validateEntityId(projectId, 'project id'), validateEntityId(threadId, 'thread id')),
    );
    ipc.handle('experts:decide', (_event, projectId, threadId, decision) =>
      this.#decide(
        validateEntityId(projectId, 'project id'),
        validateEntityId(threadId, 'thread id'),
        validateExpertDecision(decision),
      ),
    );
  }

  /**
   * Takes a thread id alone and, unlike the IPC calls, looks up no project.
   */
  async effectiveFor(threadId: string): Promise<EffectiveExperts> {
    return effectiveExperts(await this.#assignments(), this.#decisions.forThread(threadId));
  }

  async #stateFor(projectId: string, threadId: string): Promise<ExpertState> {
    await this.#requireProject(projectId);
    const assignments = await this.#assignments();
    // The state can hold two signatures: the one inside `decision` dates from when the user
    // decided, while this one is made from the assignments as they are now.
    return {
      threadId,
      decision: this.#decisions.forThread(threadId),
      signature: expertSignature(assignments),
      experts: expertSummaries(assignments),
      session: this.#options.sessionKind(threadId),
    };
  }

  async #decide(projectId: string, threadId: string, { choice, silent }: ExpertDecisionInput): Promise<ExpertState> {
    await this.#requireProject(projectId);
    // The assignments are awaited before `upsert` is called, so a config that cannot be read
    // leaves the earlier decision in place. A missing `silent` is stored as false, even where the
    // earlier decision had it true.
    this.#decisions.upsert(threadId, {
      choice,
      silent: silent === true,
      signature: expertSignature(await this.#assignments()),
      decidedAt: Date.now(),
    });
    // Read back from the database, so the caller gets what is really stored.
    return this.#stateFor(projectId, threadId);
  }

  async #assignments(): Promise<AppConfig['design']['assignments']> {
    return (await this.#options.config()).design.assignments;
  }

  async #requireProject(projectId: string): Promise<void> {
    if (!(await this.#projects.getViaWorker(projectId))) throw new Error(`Project not found: ${projectId}`);
  }
}

/**
 * Accepts only `choice` and `silent`, and throws on any other field. `silent` may be absent and is
 * then left out of the result, not set to undefined.
 */
function validateExpertDecision(value: unknown): ExpertDecisionInput {
  const decision = assertRecord(value, 'Expert decision');
  rejectUnknownFields(decision, ['choice', 'silent'], 'Expert decision');
  const { silent } = decision;
  return {
    choice: assertEnum(decision['choice'], ['all', 'off'], 'Expert choice'),
    ...(silent !== undefined && { silent: validateBoolean(silent, 'Expert silence') }),
  };
}
