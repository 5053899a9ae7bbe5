import { invalidTransition } from '../../../lib/assignment/assignment-error.ts';
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import { SingleFlight } from '../../../lib/async/single-flight.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import type { AssignmentApiCapability, AssignmentPlan } from '../../../lib/types/planning/assignment.ts';
import type { ThreadModelSelection } from '../../../lib/types/thread.ts';
import { validateEntityId } from '../../../lib/validation.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { EngineUnit } from '../../chat/chat-engine/engine-unit.ts';
import { resolveAssignedRoute } from '../../chat/chat-engine/providers/assigned-route.ts';
import { permittedRoute } from './api/assignment-api-access.ts';
import type { AssignmentRoute } from './api/assignment-api-access.ts';
import { assignmentApiInstructions, assignmentApiReconnectInstructions } from './api/assignment-api-instructions.ts';
import { AssignmentApiRequestError } from './api/assignment-api-request.ts';
import { AssignmentApiRoutes } from './api/assignment-api-routes.ts';
import { AssignmentApiServer } from './api/assignment-api-server.ts';
import type { AssignmentEngine } from './assignment-engine.ts';
import type { AssignmentPartners, SpecificationReview } from './assignment-partners.ts';
import { changedMeanwhile } from './assignment-plans.ts';

export interface DesignAssignmentRequest {
  /** The model the user assigned. No other takes its place. */
  selection: ThreadModelSelection;
  /** As the user named it. */
  label: string;
  prompt: string;
  projectId: string;
  threadId: string;
}

export interface DesignAssignmentResult {
  text: string;
  harnessId: string;
  providerId: string;
  modelId: string;
}

/** Starts Assignments, and holds the interface by which their agents act on them. */
export class ChatEngineAssignmentRun extends EngineUnit {
  readonly #engine: AssignmentEngine;
  readonly #specs: SpecificationReview;
  readonly #partners: AssignmentPartners;
  readonly #queue = new KeyedQueue();
  readonly #captures = new SingleFlight<AssignmentPlan | undefined>();
  /** By coordinator. */
  readonly #starts = new SingleFlight<AssignmentPlan>();
  readonly #routes: AssignmentApiRoutes;
  readonly #server: AssignmentApiServer;

  constructor(host: ChatEngine, engine: AssignmentEngine, specs: SpecificationReview, partners: AssignmentPartners) {
    super(host);
    this.#engine = engine;
    this.#specs = specs;
    this.#partners = partners;
    this.#routes = new AssignmentApiRoutes({
      engine,
      partners,
      threads: host.threadManager,
      queue: this.#queue,
      stopTurn: (projectId, threadId) => host.abort(projectId, threadId),
      log: host.log,
    });
    this.#server = new AssignmentApiServer({
      ports: engine.repo,
      onStart: () => this.#loadKeys(),
      isKnownToken: (token) => engine.keys.capabilityOf(token) !== undefined,
      call: (token, path, body) => this.#call(token, path, body),
      log: host.log,
    });
  }

  // The agents' interface

  /** Comes before any key is given out: the keys of the last run are still good. */
  ensureAssignmentApi(): Promise<void> {
    return this.#server.ensure();
  }

  /** The agents find it again, with the same keys, when it next starts. */
  async closeAssignmentApi(): Promise<void> {
    await this.#server.close();
    this.#engine.keys.clear();
  }

  /** The access key, which is made when the thread has none for this. */
  assignmentApiCapability(capability: AssignmentApiCapability): string {
    return this.#engine.keys.tokenFor(capability);
  }

  /** Fails unless the key's holder may call the path with this body. */
  #assertAssignmentApiCapability(
    token: string,
    capability: AssignmentApiCapability,
    path: string,
    body: UnknownRecord,
  ): AssignmentRoute {
    if (capability.role === 'worker' && !this.#engine.tasks.isCurrentWorker(capability)) {
      this.#engine.keys.revoke(token);
      throw new AssignmentApiRequestError(401, 'Worker capability has expired');
    }
    return permittedRoute(capability, path, body);
  }

  /** Changes of one Assignment run one after the other. Nothing inside may wait for an agent: agents wait for this. */
  withAssignmentApiLock<T>(assignmentId: string, operation: () => Promise<T>): Promise<T> {
    return this.#queue.run(assignmentId, operation);
  }

  assignmentApiInstructions(token: string, role: AssignmentApiCapability['role'] = 'coordinator'): string {
    return assignmentApiInstructions({ baseUrl: this.#server.baseUrl, token }, role);
  }

  /** For an agent that was told the rest before. */
  assignmentApiReconnectInstructions(token: string): string {
    return assignmentApiReconnectInstructions({ baseUrl: this.#server.baseUrl, token });
  }

  // Start

  /**
   * The user signs the draft off, and its coordinator begins in a new session. Its checkout may take minutes to make: whoever
   * signs it off again meanwhile joins that, and breaks off nothing that has begun.
   */
  async startAssignment(
    projectId: string,
    coordinatorThreadId: string,
    origin: 'user' | 'internal' = 'user',
    /** That the user has read. */
    version?: number,
  ): Promise<AssignmentPlan> {
    validateEntityId(projectId, 'Project ID');
    validateEntityId(coordinatorThreadId, 'Coordinator thread ID');
    return this.#starts.run(`${projectId}:${coordinatorThreadId}`, () =>
      this.#start(projectId, coordinatorThreadId, origin, version),
    );
  }

  async #start(
    projectId: string,
    coordinatorThreadId: string,
    origin: 'user' | 'internal',
    version: number | undefined,
  ): Promise<AssignmentPlan> {
    const { coordinator } = this.#partners;
    await this.ensureAssignmentApi();
    const { threadManager } = this.host;
    const thread = await threadManager.getThread(projectId, coordinatorThreadId);
    if (!thread?.settings) throw new Error('Sr. Engineer settings are missing');
    let { settings } = thread;
    const plan = this.#engine.getActive(projectId, coordinatorThreadId);
    // Signed off already, the thread's session is the one at work.
    if (plan?.status === 'draft') {
      const requireRead = (): void => {
        const now = this.#engine.getActive(projectId, coordinatorThreadId);
        if (now?.version !== (version ?? plan.version)) throw changedMeanwhile();
      };
      requireRead();
      // First: where no checkout can be made, the plan stays a draft.
      const scopeBucketId = await this.#engine.tasks.provideOwnCheckout(plan, thread);
      requireRead();
      await this.#retirePlanningSession(projectId, coordinatorThreadId);
      // Its agent may have handed in another version before it heard of its end.
      requireRead();
      // Those that the plan took are over with it.
      await threadManager.noteTries(projectId, coordinatorThreadId);
      if (scopeBucketId !== undefined) {
        const moved = await threadManager.updateThread(
          projectId,
          coordinatorThreadId,
          { scopeBucketId },
          { duringTurn: true },
        );
        settings = moved.settings ?? settings;
      }
    }
    const assignment = await this.#engine.approve(projectId, coordinatorThreadId, this.#specs);
    if (assignment.status === 'stopped') throw invalidTransition('The Assignment has been stopped');
    const isAchievement = this.#endAssignmentStage(projectId, coordinatorThreadId);
    const next = { ...settings, assignmentMode: false, loopMode: settings.loopMode === true || isAchievement };
    await threadManager.updateSettings(projectId, coordinatorThreadId, next);
    await coordinator.sendAssignmentCoordinatorPrompt(
      assignment,
      next,
      await coordinator.coordinatorAssignmentPrompt(assignment),
      origin === 'user' ? { action: 'Sign off & assign' } : undefined,
    );
    return assignment;
  }

  /** The sign-off approves the specification too. True when the run goes on to its Achievement. */
  #endAssignmentStage(projectId: string, coordinatorThreadId: string): boolean {
    const { engineeringLifecycle: lifecycle } = this.host;
    const stage = () => lifecycle.get(projectId, coordinatorThreadId)?.activeStage;
    for (const gate of ['spec_approval', 'assignment_approval'] as const)
      lifecycle.approve(projectId, coordinatorThreadId, gate);
    if (stage() === 'assignment') lifecycle.completeStage(projectId, coordinatorThreadId, 'assignment');
    return stage() === 'achievement';
  }

  /** The draft that a discussion led to. However often the end of its turn is reported, it is looked for once. */
  runPendingAssignmentTurn(
    sessionId: string,
    messages: readonly AgentMessage[],
    thread: { projectId: string; threadId: string },
  ): Promise<AssignmentPlan | undefined> {
    return this.#captures.run(sessionId, async () =>
      this.#partners.coordinator.persistPendingAssignmentTurn(sessionId, messages, thread),
    );
  }

  /** A prompt that waited for the coordinator was delivered. */
  async completeCoordinatorHandoff(projectId: string, coordinatorThreadId: string, messageId: string): Promise<void> {
    await this.#partners.coordinator.changeCoordinatorHandoffQueue(projectId, coordinatorThreadId, (items) =>
      items.filter(({ id }) => id !== messageId),
    );
  }

  /** One answer of the model that the user assigned to a piece of design work. */
  async runDesignAssignment(request: DesignAssignmentRequest): Promise<DesignAssignmentResult> {
    const { selection, label, prompt, projectId, threadId } = request;
    const route = await resolveAssignedRoute(this.host, selection, { projectId, threadId });
    const { driver, projectPath, harnessId, providerId, modelId, settings, candidates } = route;
    const { text, attempts } = await driver.provideCheapModel(projectPath, {
      settings,
      purpose: `Design assignment: ${label}`,
      prompt,
      candidates,
    });
    const answer = text?.trim();
    if (answer) return { text: answer, harnessId, providerId, modelId };
    const reason =
      attempts.at(-1)?.failure ??
      'Check that the assigned model is available on that account, or assign a different model in Settings, Design.';
    throw new Error(
      `The model assigned to "${label}" (${harnessId}/${providerId}/${modelId}) returned nothing. ${reason}`,
    );
  }

  async #retirePlanningSession(projectId: string, threadId: string): Promise<void> {
    const { threadManager, sessionStatuses, units, log } = this.host;
    const thread = await threadManager.getThread(projectId, threadId);
    if (!thread?.sessionId) return;
    const { sessionId } = thread;
    if (sessionStatuses.get(sessionId)?.state === 'working') {
      // Without its session nobody could stop it any more.
      await this.host.abort(projectId, threadId);
      await threadManager.clearStoppedByUser(projectId, threadId);
    }
    await units['threads-delete'].dropSession(thread, sessionId);
    log.info('Retired the planning session before Assignment execution', { projectId, threadId, sessionId });
  }

  #loadKeys(): void {
    const { keys, tasks } = this.#engine;
    const stale = keys.load((capability) => capability.role === 'coordinator' || tasks.isCurrentWorker(capability));
    for (const capability of stale) {
      const { assignmentId, threadId } = capability;
      this.#partners.workers.retireOrphanedAssignmentWorker(capability).catch((error: unknown) => {
        const details = { assignmentId, threadId, error: errorText(error) };
        this.host.log.info('Stale Assignment worker cleanup was incomplete', details);
      });
    }
  }

  async #call(token: string, path: string, body: UnknownRecord): Promise<unknown> {
    const capability = this.#engine.keys.capabilityOf(token);
    // It may have been revoked while the body was read.
    if (!capability) throw new AssignmentApiRequestError(401, 'Unauthorized');
    return this.#routes.call(this.#assertAssignmentApiCapability(token, capability, path, body), capability, body);
  }
}
