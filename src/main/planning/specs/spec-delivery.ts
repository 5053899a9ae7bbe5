/*
 * Carries a stored specification through the last steps of its request: an assignment draft if the
 * settings ask for one, the announcement to the user, then the removal of the pending request.
 * finalizeInitialSpec runs them in that order, and publishInitialSpecReady can also be called
 * alone. Failures of the draft, the status update and the cleanup are logged and do not stop what
 * follows.
 */
import { errorText } from '../../../lib/error-text.ts';
import type { EngineeringSpec } from '../../../lib/types/planning/spec.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { agentAuthor } from '../documents/authorship.ts';
import type { ChatEngineSpecAuthoring } from './chat-engine-spec-authoring.ts';
import type { PendingSpec } from './spec-requests.ts';
import type { SpecServices } from './spec-services.ts';
import { setSessionStatus } from '../../chat/chat-engine/sessions/shown-status.ts';

/** Hands a written specification over to its thread's user. */
export class SpecDelivery {
  readonly #host: ChatEngine;
  readonly #assignments: SpecServices['assignments'];
  readonly #authoring: ChatEngineSpecAuthoring;

  constructor(host: ChatEngine, { assignments }: SpecServices, authoring: ChatEngineSpecAuthoring) {
    this.#host = host;
    this.#assignments = assignments;
    this.#authoring = authoring;
  }

  /** The last steps of a request. None of them fails it: the specification is stored. */
  async finalizeInitialSpec(
    spec: EngineeringSpec,
    pending: Pick<PendingSpec, 'settings' | 'sessionId'>,
  ): Promise<EngineeringSpec> {
    const { projectId, threadId } = spec;
    const ids = { projectId, threadId, specId: spec.id, version: spec.version };
    // Takes the step as a function and turns its rejection into a log entry with the
    // specification's ids, so the next step runs all the same.
    const attempt = async (failure: string, step: () => Promise<unknown>): Promise<void> => {
      await step().catch((error: unknown) => this.#host.log.error(failure, { ...ids, error: errorText(error) }));
    };
    if (pending.settings.assignmentMode)
      await attempt('Ready specification Assignment creation failed', () => this.#draftAssignment(spec, pending));
    // Comes after the attempt at the assignment, so a draft that could be made exists by the time
    // the windows hear of the specification.
    await this.publishInitialSpecReady(spec, pending.sessionId);
    await attempt('Ready specification generation cleanup failed', () =>
      this.#authoring.clearPendingInitialSpec(projectId, threadId),
    );
    // The same object that came in; none of the steps changes it.
    return spec;
  }

  /** Opens the gate at which the user reviews it, and tells the windows. */
  async publishInitialSpecReady(spec: EngineeringSpec, fallbackSessionId?: string): Promise<void> {
    const { id: specId, version, projectId, threadId } = spec;
    const { engineeringLifecycle, threadManager, log } = this.#host;
    // The gate opens only while the lifecycle stands at the 'spec' stage; a thread without a
    // lifecycle or at another stage is left as it is.
    if (engineeringLifecycle.get(projectId, threadId)?.activeStage === 'spec')
      engineeringLifecycle.advance(projectId, threadId, { gate: 'spec_approval' });
    // If the update fails, `thread` is undefined and the announcement still goes out, with another
    // session id.
    const thread = await threadManager
      .setStatus(projectId, threadId, 'spec', { read: false })
      .catch((error: unknown) => {
        log.error('Ready specification thread status update failed', { projectId, threadId, error: errorText(error) });
        return undefined;
      });
    // The thread's own session comes first, then the one the request was made with. Without
    // either, a specification with the id 'abc' is announced under 'spec-abc'.
    const sessionId = thread?.sessionId ?? fallbackSessionId ?? `spec-${specId}`;
    setSessionStatus(this.#host, sessionId, { state: 'idle' });
    this.#host.broadcast({ type: 'spec.ready', sessionId, projectId, threadId, specId, version });
    // Needs the updated thread, so it is skipped when the status update failed. It is not awaited,
    // so publishing does not wait for it.
    if (thread) void this.#host.units['turns-steer'].settleWaiting(thread);
  }

  async #draftAssignment(spec: EngineeringSpec, { settings }: Pick<PendingSpec, 'settings'>): Promise<void> {
    const { id: specId, version: specVersion, projectId, threadId } = spec;
    const { assignment } = spec.content;
    // Logged and not thrown, because the specification can stand without the assignment.
    if (!assignment) {
      this.#host.log.error('Ready specification is missing its generated Assignment graph', {
        projectId,
        threadId,
        specId,
        version: specVersion,
      });
      return;
    }
    // An active assignment is left alone, so finishing a second time does not put another draft
    // beside it.
    if (this.#assignments.getActive(projectId, threadId)) return;
    await this.#assignments.createDraft({
      projectId,
      coordinatorThreadId: threadId,
      specId,
      specVersion,
      content: assignment,
      provenance: agentAuthor(settings),
    });
  }
}
