/*
 * Turns an agent's tool call into a planning document or a running Achievement. A call checks the
 * thread, then either returns a draft that exists, passes a plan on at once, or notes what is
 * wanted and tells the agent to end its turn. The end of that turn takes the note and starts the
 * writing in the background. Two maps keyed by thread carry this state between call and turn end:
 * the document wanted, and a function that undoes the stage begun for it. Stopping the thread uses
 * up both.
 */
import { SIGNED_OFF_PLAN } from '../../../lib/assignment/assignment-error.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { EngineeringLifecycleGate, EngineeringLifecycleStage } from '../../../lib/types/planning/lifecycle.ts';
import type { SessionRecord } from '../../../lib/types/session.ts';
import type { Thread, ThreadSettings } from '../../../lib/types/thread.ts';
import { type UnknownRecord, validateBoundedString } from '../../../lib/validation.ts';
import { isOrchestrationChildThread } from '../../../lib/workspace/thread-roles.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { notAvailable } from '../../chat/chat-engine/not-available.ts';
import { inBackground } from '../../chat/chat-engine/turns/turn-signals.ts';
import type { DocumentTurnKind } from '../../chat/chat-engine/workflows/document-turns.ts';
import type {
  EngineeringOperation,
  ToolContext,
} from '../../utilities/utility-orchestration-service/gateway-executors.ts';
import {
  mergeAssignmentPlanContent,
  parseAssignmentPlanPart,
  parseGeneratedAssignmentContent,
} from '../assignments/generated-assignment.ts';
import type { ChatEngineBrainstorm } from '../brainstorm/chat-engine-brainstorm.ts';
import type { Planning } from '../planning.ts';
import type { ChatEnginePrd } from '../prd/chat-engine-prd.ts';
import { agreedDocuments } from '../specs/agreed-documents.ts';
import { specFromDocuments } from '../specs/spec-prompts.ts';
import type { ChatEngineSpec } from '../specs/chat-engine-spec.ts';
import { goalFromConversation } from './achievement-goal.ts';

const MAX_INSTRUCTIONS = 20_000;

interface Writers {
  brainstorm: Pick<ChatEngineBrainstorm, 'writeSessionReport'>;
  prd: Pick<ChatEnginePrd, 'generatePrd'>;
  spec: Pick<ChatEngineSpec, 'ensureInitialSpec' | 'beginSpecification'>;
}

type Services = Pick<Planning, 'files' | 'brainstorms' | 'prds' | 'specs' | 'assignments' | 'assignmentPartners'>;

/** A turn whose agent asked for something. */
interface Asking {
  thread: Thread;
  settings: ThreadSettings;
  sessionId: string;
  instructions: string;
}

/** A document that its agent has asked for. */
interface Wanted {
  /** In which turn. */
  turnId?: string | undefined;
  /**
   * Asked again when the turn ends, so it has to read the stored documents then and not remember
   * what was there at the time of the call.
   */
  isWritten(): boolean;
  /**
   * Runs after the turn, outside the tool call. A rejection no longer reaches the agent and is
   * shown as the thread's failure instead.
   */
  write(): Promise<unknown>;
  /** Takes back what is kept for it: the next start would write it otherwise. */
  giveUp?(): Promise<void>;
}

/** What the agent reads. */
type Outcome = {
  artifact: EngineeringOperation;
  id?: string;
  version?: number;
  /**
   * Tells the agent what happens now, and so whether it should end its turn, go on working or
   * leave the document to the user.
   */
  next: string;
};

/**
 * The planning documents that agents ask for with their tools. One is written once the agent's turn has ended, from all
 * that was said; approving it stays with the user.
 */
export class EngineeringArtifacts implements DocumentTurnKind {
  readonly #host: ChatEngine;
  readonly #services: Services;
  readonly #writers: Writers;
  /** By thread, until a turn ends well: one that breaks off goes on with the agent's word that it is written then. */
  readonly #wanted = new Map<string, Wanted>();
  /** By thread, until a turn ends well: the way back out of the stage that its agent began. */
  readonly #waysBack = new Map<string, () => void>();

  constructor(host: ChatEngine, services: Services, writers: Writers) {
    this.#host = host;
    this.#services = services;
    this.#writers = writers;
    // The user's next words may be about something else.
    host.threadStopped.add((_projectId, threadId) => {
      // The stage is undone first, then the wanted document is dropped with whatever was queued
      // for it. Both entries are gone afterwards, so a second stop finds nothing to undo.
      this.#waysBack.get(threadId)?.();
      this.#waysBack.delete(threadId);
      return this.#take(threadId)?.giveUp?.();
    });
  }

  async begin(): Promise<undefined> {}

  /**
   * Gives true when writing has begun and the thread is left in 'planning', and false when there
   * is nothing to write.
   */
  async end({ projectId, threadId }: SessionRecord): Promise<boolean> {
    // Once a turn has ended well its stage stays begun: a later stop must not cancel it.
    this.#waysBack.delete(threadId);
    const wanted = this.#take(threadId);
    if (!wanted) return false;
    // The user may have given the stages up meanwhile, or have got the document in the talk.
    if (!this.#host.engineeringLifecycle.isActive(projectId, threadId) || wanted.isWritten()) {
      await wanted.giveUp?.();
      return false;
    }
    // Set before the writing starts, because the failure handler reports only on a thread that
    // still has this status.
    await this.#host.threadManager.setStatus(projectId, threadId, 'planning');
    // The thread shows how it fares.
    inBackground(this.#host, 'The failure of a document was not told', async () => {
      // Not awaited by the turn's end, which returns true while the document is still being
      // written.
      await wanted.write().catch((error: unknown) => this.#tellFailure(projectId, threadId, errorText(error)));
    });
    return true;
  }

  /** Whoever had begun to write has told it, and what the end of the app cut short goes on after the next start. */
  async #tellFailure(projectId: string, threadId: string, error: string): Promise<void> {
    const { threadManager, engineeringLifecycle: lifecycle, log, state } = this.#host;
    log.dev('A document that an agent asked for was not written', { threadId, error });
    // A status other than 'planning' means that the failure was told already or that the thread
    // has moved on. Marking it failed then would overwrite the newer state.
    if (state.isClosing || threadManager.findThread(threadId)?.status !== 'planning') return;
    lifecycle.fail(projectId, threadId, error);
    await threadManager.setStatus(projectId, threadId, 'failed', { read: false, error });
  }

  /**
   * Reads and removes in one go, so that a noted document is written or given up once at most.
   */
  #take(threadId: string): Wanted | undefined {
    const wanted = this.#wanted.get(threadId);
    this.#wanted.delete(threadId);
    return wanted;
  }

  /** What it throws is what the agent tells the user. */
  async create(operation: EngineeringOperation, input: UnknownRecord, context: ToolContext): Promise<Outcome> {
    const { projectId, threadId, sessionId } = context;
    const thread = await this.#host.threadManager.getThread(projectId, threadId);
    if (!thread?.settings) throw new Error('This thread has no model settings yet.');
    if (isOrchestrationChildThread(thread))
      throw new Error('This thread works for another one, which alone can plan with the user.');
    if (thread.independentAudit)
      throw new Error(
        'Engineering modes are locked while the independent audit is enabled. Fork the thread to use them.',
      );
    this.#services.files.place(projectId, threadId);
    // Instructions that were left out count as an empty text, which the methods below treat as
    // none given.
    const instructions = validateBoundedString(input['instructions'] ?? '', 'Instructions', 0, MAX_INSTRUCTIONS);
    const asking = { thread, settings: thread.settings, sessionId, instructions };
    switch (operation) {
      case 'brainstorm':
        return this.#brainstorm(asking);
      case 'prd':
        return this.#prd(asking);
      case 'spec':
        return this.#spec(asking);
      case 'assignment':
        return this.#assignment(asking, input);
      case 'achievement':
        return this.#achievement(asking);
    }
  }

  #brainstorm({ thread, instructions }: Asking): Outcome {
    const { projectId, id } = thread;
    const { brainstorms } = this.#services;
    const existing = brainstorms.getActive(projectId, id);
    if (existing?.status === 'finalized')
      throw new Error('The Brainstorm of this thread is final. Only the user can begin a new one, on its page.');
    // A draft is not written anew. The thread enters the stage with the gate at which the user
    // finalizes it, and the agent gets the draft's id and version.
    if (existing) return this.#reviewed('brainstorm', 'brainstorm_finalization', existing);
    // A workflow that is drafting already has its entry chosen, so choosing is left out for it.
    if (brainstorms.ensureWorkflow(projectId, id).stage !== 'drafting')
      brainstorms.chooseEntry(projectId, id, 'brainstorm');
    return this.#afterTurn('brainstorm', thread, {
      isWritten: () => brainstorms.getActive(projectId, id) !== null,
      write: () => this.#writers.brainstorm.writeSessionReport(projectId, id, instructions),
    });
  }

  #prd({ thread, instructions }: Asking): Outcome {
    const { projectId, id } = thread;
    const { prds } = this.#services;
    const existing = prds.getActive(projectId, id);
    if (existing?.status === 'finalized')
      throw new Error('The PRD of this thread is final. The user can copy the thread to have another one.');
    // Reached for unfinished requirements only, since final ones have thrown above.
    if (existing) return this.#reviewed('prd', 'prd_finalization', existing);
    const { stage } = prds.ensureWorkflow(projectId, id);
    if (stage === 'brainstorming')
      throw new Error('The user first has to finalize the Brainstorm that these requirements begin with.');
    // Only a workflow that still waits for the choice gets one. At other stages the entry is left
    // as it is.
    if (stage === 'choice_pending') prds.chooseEntry(projectId, id, 'start_prd');
    return this.#afterTurn('prd', thread, {
      isWritten: () => prds.getActive(projectId, id) !== null,
      write: () => this.#writers.prd.generatePrd(projectId, id, instructions),
    });
  }

  async #spec({ thread, settings, sessionId, instructions }: Asking): Promise<Outcome> {
    const { projectId, id } = thread;
    const { specs } = this.#services;
    const existing = specs.getActive(projectId, id);
    // An approved specification can be followed by another version. With version 2 approved, the
    // turn's end writes if the active one is still 2, and gives up if the talk has produced
    // version 3 by then.
    if (existing?.status === 'approved')
      return this.#afterTurn('spec', thread, {
        isWritten: () => specs.getActive(projectId, id)?.version !== existing.version,
        write: () => this.#writers.spec.beginSpecification(projectId, id, instructions),
      });
    if (existing) return this.#reviewed('spec', 'spec_approval', existing);
    const requests = this.#host.units['spec-lifecycle'];
    // Comes before the request is queued: a second document in the same turn throws here and
    // leaves nothing in the queue. Giving up clears the queue only if there were instructions, as
    // nothing is queued without them.
    const outcome = this.#afterTurn('spec', thread, {
      isWritten: () => specs.getActive(projectId, id) !== null,
      write: () => this.#writers.spec.ensureInitialSpec(projectId, id),
      ...(instructions && { giveUp: async () => requests?.clearPendingInitialSpec(projectId, id) }),
    });
    // Without agreed documents both parts are empty. With them, the text goes into the source
    // below and the remaining fields are stored beside it in the request.
    const { text, ...origin } = (await agreedDocuments(this.#services, thread)) ?? {};
    // The writer called at the turn's end gets no instructions, so they travel in this queued
    // request. Its source is the instructions, then a blank line and the agreed documents if there
    // are any.
    if (instructions)
      await requests?.queuePendingInitialSpec({
        ...origin,
        projectId,
        threadId: id,
        sessionId,
        source: [instructions, text && specFromDocuments(text)].filter(Boolean).join('\n\n'),
        settings,
        skipSubmittedRead: true,
      });
    return outcome;
  }

  async #assignment({ thread, settings, sessionId, instructions }: Asking, input: UnknownRecord): Promise<Outcome> {
    const { projectId, id } = thread;
    const {
      assignments,
      assignmentPartners: { drafts },
    } = this.#services;
    const active = assignments.getActive(projectId, id);
    // Only a draft may be replaced or extended. The refusal comes before the stage is entered, so
    // the lifecycle stays as it was.
    if (active && active.status !== 'draft') throw new Error(`${SIGNED_OFF_PLAN} Tell the user so.`);
    this.#enterStage(projectId, id, 'assignment');
    const { plan } = input;
    if (plan !== undefined) {
      // Appending needs a draft to append to. If there is none, a plan sent with 'append' is
      // parsed as a complete one.
      const content =
        active && input['mode'] === 'append'
          ? mergeAssignmentPlanContent(active.content, parseAssignmentPlanPart(plan))
          : parseGeneratedAssignmentContent(plan);
      // A plan that the agent sends is submitted within the call and does not wait for the turn to
      // end, unlike the other documents.
      const draft = await drafts.submitAgentAssignmentDraft(projectId, id, content, sessionId, settings);
      // It waits for the user, who may change it with the next words.
      this.#waysBack.delete(id);
      return existingDocument('assignment', draft);
    }
    // With no plan in the input the draft is requested instead. Empty instructions are passed as
    // undefined, and assignment mode is set on a copy of the settings.
    const answer = await drafts.requestAssignmentDraft(
      projectId,
      id,
      { ...settings, assignmentMode: true },
      instructions || undefined,
      sessionId,
    );
    // A request can be answered with a draft that is there already, which is then returned like
    // any existing one.
    return answer.state === 'draft'
      ? existingDocument('assignment', answer.assignment)
      : { artifact: 'assignment', next: 'The draft is being written. The user reviews it and signs it off.' };
  }

  async #achievement({ thread, settings, instructions }: Asking): Promise<Outcome> {
    const { projectId, id, achievementGoal, scopeBucketId = 'default' } = thread;
    // Checked before anything changes, because the unit it looks for is what continues the loop
    // after a turn.
    if (!this.#host.units.misc) throw notAvailable('Achievement');
    const isSpecified = this.#services.specs.getActive(projectId, id)?.status === 'approved';
    // The first that is not empty wins: the instructions, the goal kept with the thread, then the
    // user's latest request. An approved specification makes that last one needless, and the goal
    // may then stay empty.
    const goal =
      instructions ||
      achievementGoal ||
      (!isSpecified && (await goalFromConversation(this.#host.threadManager, thread)));
    if (!goal && !isSpecified)
      throw new Error('Say in the instructions what has to be achieved, or have the user approve a specification.');
    // Follows the checks, so that a call without a goal throws before any stage is selected or
    // started.
    this.#enterStage(projectId, id, 'achievement');
    // A stopped Achievement can be resumed.
    this.#waysBack.delete(id);
    // An empty goal is left out of the update instead of being written over the thread's own
    // field.
    await this.#host.threadManager.updateThread(projectId, id, {
      engineering: true,
      achievementRole: 'coordinator',
      scopeBucketId,
      ...(goal && { achievementGoal: goal }),
    });
    await this.#host.threadManager.updateSettings(projectId, id, { ...settings, loopMode: true });
    return {
      artifact: 'achievement',
      next: 'Achievement is on. Implement the goal now; when your turn ends, an audit checks it and sends back what is missing.',
    };
  }

  #afterTurn(
    artifact: EngineeringOperation & EngineeringLifecycleStage,
    { projectId, id, sessionId = '' }: Thread,
    wanted: Wanted,
  ): Outcome {
    // A thread without a session looks up an empty id. The turn is then undefined, and two such
    // requests count as the same turn.
    const turnId = this.#host.sessionRegistry.get(sessionId)?.activeTurnId;
    const earlier = this.#wanted.get(id);
    // Something noted in another turn is a leftover of one that broke off, and the new request
    // replaces it below.
    if (earlier && earlier.turnId === turnId)
      throw new Error('This turn has asked for a document already. One is written at a time.');
    this.#enterStage(projectId, id, artifact);
    // Noted after the stage is entered: if that throws, the turn's end finds no document to write.
    this.#wanted.set(id, { ...wanted, turnId });
    return {
      artifact,
      next: 'It is written as soon as your turn ends, and the user reviews it then. End your turn now and write no such document yourself.',
    };
  }

  /** A draft changes in the talk of its stage, which begins with the next message at the latest. */
  #reviewed(
    artifact: EngineeringOperation & EngineeringLifecycleStage,
    gate: EngineeringLifecycleGate,
    draft: { projectId: string; threadId: string; id: string; version: number },
  ): Outcome {
    // The gate is handed on with the start, so the run waits for the user's decision on the draft.
    this.#enterStage(draft.projectId, draft.threadId, artifact, gate);
    return existingDocument(artifact, draft);
  }

  /** Leaves a run alone that is at another stage. */
  #enterStage(
    projectId: string,
    threadId: string,
    stage: EngineeringLifecycleStage,
    draftGate?: EngineeringLifecycleGate,
  ): void {
    const { engineeringLifecycle: lifecycle } = this.#host;
    const { selection, selectedStages, activeStage, humanGate } = lifecycle.ensure(projectId, threadId);
    // No way back is noted here, so stopping the thread can undo only a stage that was begun
    // below.
    if (activeStage || humanGate) return;
    // Under the selection 'none' the listed stages are ignored. Otherwise the new one is added
    // behind them: 'prd' chosen and 'spec' asked for gives 'prd', 'spec'.
    const chosen = selection === 'none' ? [] : selectedStages;
    lifecycle.select(projectId, threadId, { stages: [...chosen, stage] });
    // The start time tells this run from a later one when the way back is taken.
    const { startedAt } = lifecycle.start(projectId, threadId, stage, draftGate).state;
    this.#waysBack.set(threadId, () => {
      const now = lifecycle.get(projectId, threadId);
      // The user may have ended it, with all that was chosen, or have begun something else since.
      if (now?.selection === 'none' || now?.startedAt !== startedAt) return;
      // The run is cancelled first, then the earlier choice is put back without the stage added
      // here.
      lifecycle.cancel(projectId, threadId);
      lifecycle.select(projectId, threadId, { stages: chosen });
    });
  }
}

function existingDocument(artifact: EngineeringOperation, { id, version }: { id: string; version: number }): Outcome {
  return {
    artifact,
    id,
    version,
    next: 'The user reviews it. Changes are talked over in this thread.',
  };
}
