/*
 * Runs the conversation turns of the specification stage. At the start, a turn gets its prompt and
 * a submission tool, and leaves a revision record if a specification already exists. During the
 * turn, the tool validates and stores what the agent hands in and keeps the result in memory under
 * the session id. At the end, that result is finalized; without one, the last assistant message is
 * read as a possible document. A refused answer is repaired in the background, so the thread's
 * status tells how it went.
 */
import { DEFAULT_AGENT_ID } from '../../../lib/agents.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import type { EngineeringSpec, EngineeringSpecContent } from '../../../lib/types/planning/spec.ts';
import type { SessionRecord } from '../../../lib/types/session.ts';
import { isRecord } from '../../../lib/validation.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { buildSpecRevisionSystemPrompt } from '../../chat/chat-engine/prompts/system-prompt.ts';
import { specRepairInstruction } from '../../chat/chat-engine/pure/document-repair.ts';
import type { DocumentTurn, DocumentTurnKind, StartingTurn } from '../../chat/chat-engine/workflows/document-turns.ts';
import { formatOpenAnnotations } from '../documents/annotations.ts';
import { agentAuthor, brainstormInput } from '../documents/authorship.ts';
import { withReadableAnswer } from '../documents/readable-answer.ts';
import { withUsersChanges } from '../documents/revisions.ts';
import type { RejectedAttempt } from '../generation/generate-document.ts';
import { readGeneratedOutput } from '../generation/generation-session.ts';
import { agreedDocuments } from './agreed-documents.ts';
import type { ChatEngineSpecAuthoring } from './chat-engine-spec-authoring.ts';
import type { ChatEngineSpecLifecycle } from './chat-engine-spec-lifecycle.ts';
import type { ChatEngineSpec } from './chat-engine-spec.ts';
import { GeneratedSpecOutputError, readGeneratedSpec, validateGeneratedSpecContent } from './generated-spec.ts';
import { SPEC_DISCUSSION_PROMPT, specFromDocuments } from './spec-prompts.ts';
import type { PendingSpecRevision } from './spec-requests.ts';
import type { SpecServices } from './spec-services.ts';
import { engineeringSpecUtility } from './spec-utility.ts';

/** What a session's running turn has handed in. */
interface Submission {
  /**
   * Counts the refusals within one turn; the count after each refusal serves as its attempt
   * number, so the first one is 1.
   */
  refused: number;
  spec?: EngineeringSpec;
}

interface SpecUnits {
  spec: ChatEngineSpec;
  lifecycle: ChatEngineSpecLifecycle;
  authoring: ChatEngineSpecAuthoring;
}

type Owner = Pick<PendingSpecRevision, 'projectId' | 'threadId' | 'sessionId' | 'settings'>;

/** The turns of the specification stage: the first that hands in a specification ends the talk, later ones may revise it. */
export class SpecTurns implements DocumentTurnKind {
  readonly #host: ChatEngine;
  readonly #services: SpecServices;
  readonly #units: SpecUnits;
  /**
   * Keyed by session id and held in memory only. An entry is removed when a turn begins, when it
   * ends and when its session is retired, so that one turn's result is never finalized by another.
   */
  readonly #submissions = new Map<string, Submission>();

  constructor(host: ChatEngine, services: SpecServices, units: SpecUnits) {
    this.#host = host;
    this.#services = services;
    this.#units = units;
    host.sessionRetired.add((sessionId) => this.#submissions.delete(sessionId));
  }

  /**
   * Leftovers of an earlier turn are cleared before the stage is checked, so even a turn that
   * turns out to lie outside the stage leaves no old submission or revision record for `end` to
   * pick up. Returns undefined for such a turn, which then gets neither prompt nor tool from here.
   */
  async begin({ thread, sessionId, settings }: StartingTurn): Promise<DocumentTurn | undefined> {
    const { projectId, id: threadId } = thread;
    const { authoring } = this.#units;
    this.#submissions.delete(sessionId);
    await authoring.clearPendingSpecRevision(projectId, threadId);
    if (!this.#enterStage(projectId, threadId)) return undefined;
    const active = this.#services.specs.getActive(projectId, threadId);
    const documents = active ? undefined : await agreedDocuments(this.#services, thread);
    const owner = { projectId, threadId, sessionId, settings };
    const revise = withUsersChanges(() => this.#services.specs.getActive(projectId, threadId));
    // The record ties this session to a revision. `end` compares its session id before it takes a
    // plain answer as the next version of an existing specification.
    if (active)
      await authoring.writePendingSpecRevision({
        schemaVersion: 1,
        ...owner,
        specId: active.id,
        createdAt: Date.now(),
      });
    return {
      prompt: {
        engineeringSpecPrompt: [SPEC_DISCUSSION_PROMPT, documents && specFromDocuments(documents.text)]
          .filter(Boolean)
          .join('\n\n'),
        assignmentMode: settings.assignmentMode === true,
        ...(active && { revisionPrompt: await this.#revisionPrompt(active) }),
      },
      utilities: [
        engineeringSpecUtility(settings.harnessId ?? DEFAULT_AGENT_ID, projectId, threadId, (content) =>
          revise(() => this.#submit(owner, content)),
        ),
      ],
    };
  }

  /**
   * Resolves to true when the turn led to a specification or started the writing of one, and to
   * false when the conversation simply goes on. The submission and the revision record are both
   * taken out first, whichever way the turn ends.
   */
  async end(record: SessionRecord, messages: readonly AgentMessage[]): Promise<boolean> {
    const { projectId, threadId, sessionId } = record;
    const { spec, authoring } = this.#units;
    const submitted = this.#submissions.get(sessionId)?.spec;
    this.#submissions.delete(sessionId);
    const revision = await authoring.readPendingSpecRevision(projectId, threadId);
    if (revision) await authoring.clearPendingSpecRevision(projectId, threadId);
    const thread = await this.#host.threadManager.getThread(projectId, threadId);
    // The tool has already stored this specification, so only finalizing is left and the text of
    // the answer is not examined.
    if (submitted && thread?.settings) {
      await spec.finalizeInitialSpec(submitted, { settings: thread.settings, sessionId });
      return true;
    }
    const active = this.#services.specs.getActive(projectId, threadId);
    if (!thread?.settings || !this.#isStage(projectId, threadId)) return false;
    // Once a specification exists, an answer counts as a revision only if `begin` recorded this
    // very session; without a specification, no record is needed.
    if (active && revision?.sessionId !== sessionId) return false;
    const owner = { projectId, threadId, sessionId, settings: thread.settings };
    const answer = messages.findLast(({ role }) => role === 'assistant');
    // Assignments are required only in a first specification, and only with assignment mode on.
    // `#submit` applies the same condition, so both ways of handing in are held to one rule.
    const outcome = answer && readAnswer(answer, !active && thread.settings.assignmentMode === true);
    if (answer && outcome?.content) {
      // The document is stored first because the message that replaces it in the conversation
      // names the new version number and quotes its resolution summary.
      const written = await this.#store(owner, outcome.content);
      const text = `Version ${written.version} of the specification is ready for review.\n\n${written.content.resolutionSummary}`;
      await this.#host.threadManager.upsertMessages(projectId, threadId, [withReadableAnswer(answer, text)], sessionId);
      await spec.finalizeInitialSpec(written, owner);
      return true;
    }
    // The talk goes on until there is a document, or the user wants it written.
    if (!outcome?.rejected) return false;
    // The status is set before the background work starts, as that work may set a status of its
    // own when it fails. Neither branch is awaited, so true is returned while the writing is still
    // under way. An existing specification has its revision mended from the refused answer;
    // otherwise the first one is requested as a whole.
    await this.#host.threadManager.setStatus(projectId, threadId, 'planning');
    // Writing takes minutes. The thread shows how it fares.
    if (active) void this.#mend(owner, outcome.rejected, outcome.format);
    else void spec.ensureInitialSpec(projectId, threadId).catch(() => {});
    return true;
  }

  /**
   * The stage covers both the talk itself and the wait for approval, so a user can still ask for
   * changes while the specification is at its gate.
   */
  #isStage(projectId: string, threadId: string): boolean {
    const state = this.#host.engineeringLifecycle.get(projectId, threadId);
    return state?.activeStage === 'spec' || state?.humanGate === 'spec_approval';
  }

  /** The first prompt of a thread that chose the stage starts it. */
  #enterStage(projectId: string, threadId: string): boolean {
    const { engineeringLifecycle } = this.#host;
    const state = engineeringLifecycle.get(projectId, threadId);
    if (state?.selection === 'spec' && !state.activeStage && !state.humanGate) {
      // The default makes a thread without a specification behave like one with an approved one:
      // the stage starts with no gate, and the talk begins. An active specification in any other
      // status starts at the approval gate instead.
      const { status = 'approved' } = this.#services.specs.getActive(projectId, threadId) ?? {};
      engineeringLifecycle.start(projectId, threadId, 'spec', status === 'approved' ? undefined : 'spec_approval');
    }
    return this.#isStage(projectId, threadId);
  }

  async #revisionPrompt(spec: EngineeringSpec): Promise<string> {
    const { projectId, threadId, id, version, annotations, decisionComments } = spec;
    // The agent may work elsewhere than the project's own folder, where the documents lie.
    const path = await this.#services.specs.markdownPath(projectId, threadId, id, version);
    const prompt = buildSpecRevisionSystemPrompt(path, formatOpenAnnotations(annotations));
    // Only comments made with the `review` action become notes, one bullet each; those from other
    // actions are left out. With none left, the heading is omitted too.
    const remarks = decisionComments.flatMap(({ action, body }) => (action === 'review' ? [`- ${body}`] : []));
    return remarks.length > 0 ? `${prompt}\n\nReview notes:\n${remarks.join('\n')}` : prompt;
  }

  /** What it throws is what the agent mends its document by. */
  async #submit(owner: Owner, input: unknown): Promise<unknown> {
    const { projectId, threadId, sessionId, settings } = owner;
    // The same object is kept in the map and changed in place, so the refusal count and the stored
    // specification carry over to the next call of the tool in this turn.
    const submission = this.#submissions.get(sessionId) ?? { refused: 0 };
    this.#submissions.set(sessionId, submission);
    const isFirst = !this.#services.specs.getActive(projectId, threadId);
    let content: EngineeringSpecContent;
    try {
      content = validateGeneratedSpecContent(input, isFirst && settings.assignmentMode === true);
    } catch (error) {
      // Only a refused document is turned into repair instructions. Any other failure passes
      // through unchanged and does not count as a refusal.
      if (!(error instanceof GeneratedSpecOutputError)) throw error;
      submission.refused += 1;
      const rejected = {
        projectId,
        threadId,
        settings,
        error,
        attempt: submission.refused,
        format: 'structured',
      } as const;
      // The refused output and its lesson are saved before the throw, so the instruction is built
      // from the error that knows the artifact's path. A second refusal in the same turn arrives
      // here as attempt 2.
      throw new Error(specRepairInstruction(await this.#units.spec.prepareRejectedSpecRepair(rejected)));
    }
    // Passing the specification stored earlier in this turn lets a corrected document replace it
    // instead of adding a version.
    const spec = await this.#store(owner, content, submission.spec);
    submission.spec = spec;
    return {
      specId: spec.id,
      version: spec.version,
      message: `Version ${spec.version} of the specification is stored. The user reviews it when your turn has ended.`,
    };
  }

  /** What a turn hands in several times is one version. It waits for its user from now on, whatever becomes of the turn. */
  async #store(owner: Owner, content: EngineeringSpecContent, earlier?: EngineeringSpec): Promise<EngineeringSpec> {
    // Three outcomes are possible. If this turn already stored version 3 and nobody edited it, the
    // new content is saved into version 3. If version 3 has an `editedAt`, it is left alone and a
    // further version is created. If the thread has no active specification, a first draft is
    // made.
    const { projectId, threadId, settings } = owner;
    const { specs, brainstorms } = this.#services;
    // What its user has changed in it meanwhile stays, as a version of its own.
    if (earlier && !specs.getVersion(projectId, threadId, earlier.id, earlier.version)?.editedAt)
      return specs.saveDraft(projectId, threadId, earlier.id, earlier.version, content);
    const provenance = { ...agentAuthor(settings), ...brainstormInput(brainstorms.getActive(projectId, threadId)) };
    const active = specs.getActive(projectId, threadId);
    const spec = active
      ? await specs.createVersion(projectId, threadId, active.id, content, provenance)
      : await specs.createDraft(projectId, threadId, content, provenance);
    const { engineeringLifecycle: lifecycle } = this.#host;
    // The lifecycle moves to the gate only from the active stage; when the specification is
    // already waiting for approval, storing another version leaves the lifecycle as it is.
    if (lifecycle.get(projectId, threadId)?.activeStage === 'spec')
      lifecycle.advance(projectId, threadId, { gate: 'spec_approval' });
    return spec;
  }

  /** Finishes a revision that the thread's own agent did not get right. */
  async #mend(owner: Owner, error: GeneratedSpecOutputError, format: RejectedAttempt['format']): Promise<void> {
    // Runs without being awaited by `end`, so failures are handled here instead of being thrown to
    // a caller. The refused answer is prepared as a first attempt, a corrected document is written
    // from it, and the result goes through the same storing and finalizing as an answer that was
    // right at once.
    const { projectId, threadId, settings } = owner;
    const { spec, lifecycle } = this.#units;
    try {
      const source = 'Complete the revision of the specification that the conversation led to.';
      const rejected = await spec.prepareRejectedSpecRepair({
        projectId,
        threadId,
        settings,
        error,
        attempt: 1,
        format,
      });
      const content = await lifecycle.write({ projectId, threadId, settings, source, rejected });
      await spec.finalizeInitialSpec(await this.#store(owner, content), owner);
    } catch (failure) {
      const message = errorText(failure);
      this.#host.log.error('Specification revision failed', { projectId, threadId, error: message });
      // A stop by the user also ends up here as a failure; returning early keeps the thread from
      // being marked as failed for it.
      if (await this.#host.threadManager.wasStoppedByUser(projectId, threadId)) return;
      await this.#host.threadManager.setStatus(projectId, threadId, 'failed', { read: false, error: message });
    }
  }
}

/** An agent without the app's tools ends its turn with the document. Any other answer is part of the conversation. */
function readAnswer(answer: AgentMessage, assignmentRequired: boolean) {
  // Undefined means the answer is ordinary conversation, `content` a valid document, and
  // `rejected` a document that needs repair. An answer that ended in an error is not read at all.
  if (answer.error) return undefined;
  const output = readGeneratedOutput(answer);
  const { format, value, text } = output;
  // JSON must mention both keys to be taken for a specification. An answer such as `{"phases":
  // []}` therefore stays part of the talk instead of setting off a repair.
  if (format === 'json' && !(text.includes('"phases"') && text.includes('"resolutionSummary"'))) return undefined;
  // Structured output is held to a looser test: a record with a `phases` key is enough, and
  // whatever else is wrong with it is left to the validation below.
  if (format === 'structured' && !(isRecord(value) && 'phases' in value)) return undefined;
  try {
    return { content: readGeneratedSpec(output, assignmentRequired), format };
  } catch (error) {
    // Refusals are returned as a value, because the caller has to tell them apart from
    // conversation; unexpected errors are still thrown.
    if (error instanceof GeneratedSpecOutputError) return { rejected: error, format };
    throw error;
  }
}
