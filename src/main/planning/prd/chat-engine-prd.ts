/*
 * Turns what agents write into stored versions of a thread's product requirements. Content comes
 * from a generation session of its own, from a submission during a chat turn, or from the final
 * answer of such a turn, and the three ways meet in createPrdDraftFromContent. State of a running
 * generation is keyed by project and thread, state of a chat turn by its session; the pending turn
 * is also kept in a file, so its end can still be handled when memory no longer has it. After a
 * start, recoverInterruptedPrds must finish before resumeInterruptedPrds, which empties the list
 * that the former fills.
 */
import { posix } from 'node:path';
import { SingleFlight } from '../../../lib/async/single-flight.ts';
import { errorText } from '../../../lib/error-text.ts';
import { GeneratedJsonParseError, parseGeneratedJson } from '../../../lib/planning/generated-json.ts';
import { GeneratedPrdOutputError, parsePrdGeneratedOutput } from '../../../lib/planning/generated-prd.ts';
import { parseGeneratedPrdContent, PRD_DOCUMENT_JSON_SCHEMA } from '../../../lib/planning/prd-content.ts';
import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import type {
  PendingPrdTurn,
  PrdContent,
  PrdDocument,
  PrdEntryChoice,
  PrdWorkflowState,
} from '../../../lib/types/planning/prd.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import { isRecord } from '../../../lib/validation.ts';
import { isThreadBusyStatus } from '../../../lib/workspace/thread-status.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { EngineUnit } from '../../chat/chat-engine/engine-unit.ts';
import { prdRepairInstruction } from '../../chat/chat-engine/pure/document-repair.ts';
import { HAS_STATUS } from '../../database/repositories/thread-repo-queries.ts';
import { AppClosingError } from '../../chat/chat-engine/turns/completion-waiters.ts';
import { brainstormFile } from '../brainstorm/brainstorm-engine.ts';
import type { BrainstormEngine } from '../brainstorm/brainstorm-engine.ts';
import { formatOpenAnnotations, partingRemarks } from '../documents/annotations.ts';
import { agentAuthor, brainstormInput } from '../documents/authorship.ts';
import type { AgentModel } from '../documents/authorship.ts';
import type { FeatureFiles } from '../documents/feature-files.ts';
import { withReadableAnswer } from '../documents/readable-answer.ts';
import { decisionsBlock, transcriptBlock } from '../generation/conversation-blocks.ts';
import { generateDocument } from '../generation/generate-document.ts';
import { GenerationSession } from '../generation/generation-session.ts';
import { prdFile } from './prd-engine.ts';
import type { PrdEngine } from './prd-engine.ts';
import { PRD_GENERATION_SYSTEM_PROMPT, PRD_INSTRUCTIONS, PRD_OPENING } from './prd-prompts.ts';
import { takeTry } from '../../chat/chat-engine/waits/tries.ts';
import { deferAutomaticResumeToLiveInstance } from '../../chat/chat-engine/workflows/workflow-drive.ts';

const ATTEMPTS = 3;
const CUT_SHORT = 'The app ended while the product requirements were being written.';
/**
 * submissionOf treats the parse error that carries this text as ordinary talk, while jsonOf passes
 * the text on in a GeneratedPrdOutputError.
 */
const INVALID_JSON = 'The PRD agent returned invalid JSON';

export interface PrdServices {
  engine: PrdEngine;
  brainstorms: BrainstormEngine;
  files: FeatureFiles;
}

interface Scope {
  projectId: string;
  threadId: string;
}

/**
 * A pending turn can be spread into this, since it carries the same ids and model fields; the
 * model fields end up in the version's provenance.
 */
export interface PrdDraftInput extends Scope, AgentModel {
  content: PrdContent;
}

/** Makes versions of what agents write as product requirements, in a session of their own or in the thread's talk. */
export class ChatEnginePrd extends EngineUnit {
  readonly #services: PrdServices;
  /** By session. */
  readonly #pending = new Map<string, PendingPrdTurn>();
  /** By session: the version that the running turn's agent submitted last. */
  readonly #submitted = new Map<string, PrdDocument>();
  /** Two signals of one turn's end make one version. */
  readonly #captures = new SingleFlight<PrdDocument | null>();
  /** By `projectId:threadId`. */
  readonly #sessions = new Map<string, GenerationSession>();
  /** Threads whose document is being written, from the request on. */
  readonly #writing = new Set<string>();
  /** Of these threads, those that the user stopped. */
  readonly #stopped = new Set<string>();
  /** Threads whose document the last run of the app left unwritten. */
  readonly #cutShort: Scope[] = [];

  constructor(host: ChatEngine, services: PrdServices) {
    super(host);
    this.#services = services;
    host.sessionRetired.add((sessionId) => this.forgetPrdTurn(sessionId));
    host.threadStopped.add((projectId, threadId) => {
      const key = `${projectId}:${threadId}`;
      // The mark is set even when no session is open yet, because #write looks for it right after
      // opening one. Threads that are not being written get no mark, since only generatePrd clears
      // it again.
      if (this.#writing.has(key)) this.#stopped.add(key);
      return this.#sessions.get(key)?.abort();
    });
  }

  /** The user chose how the requirements begin. An agent goes on from there: it brainstorms, writes at once, or asks. */
  async choosePrdEntry(projectId: string, threadId: string, choice: PrdEntryChoice): Promise<PrdWorkflowState> {
    const { engine, brainstorms } = this.#services;
    // The choice is stored before the thread is looked at, so it stands even when the thread is
    // busy or has no settings and nothing is started below.
    const workflow = engine.chooseEntry(projectId, threadId, choice);
    const thread = await this.host.threadManager.getThread(projectId, threadId);
    if (!thread?.settings || isThreadBusyStatus(thread.status)) return workflow;
    // A Brainstorm that already exists is left as it is; choosing its entry again would interfere
    // with one under way.
    if (workflow.stage === 'brainstorming' && !brainstorms.getActive(projectId, threadId)) {
      await this.host.units.brainstorm?.chooseBrainstormEntry(projectId, threadId, 'brainstorm');
    } else if (workflow.stage === 'drafting' && !workflow.activePrdId) {
      // With a finalized Brainstorm the questions are settled, so the document is written in the
      // background. Otherwise the thread's own agent gets the opening prompt and may ask first.
      if (brainstorms.getWorkflowState(projectId, threadId)?.stage === 'finalized') this.draftPrd(projectId, threadId);
      else await this.host.sendInternalPrompt(projectId, threadId, thread.settings, PRD_OPENING);
    }
    // This is the state right after the choice; a draft that is started above does not show in it.
    return workflow;
  }

  /** Everything is agreed on, so nobody needs to wait for the document. */
  draftPrd(projectId: string, threadId: string): void {
    // The rejection has to be caught here, as no caller holds the promise. A thread that is
    // already being written also ends up in this log, without a change of its status.
    this.generatePrd(projectId, threadId).catch((error: unknown) =>
      this.host.log.error('The PRD after a Brainstorm was not written:', { threadId }, error),
    );
  }

  /** The one way from written content to a version: an open draft is revised. */
  async createPrdDraftFromContent(input: PrdDraftInput): Promise<PrdDocument> {
    const { engine, brainstorms } = this.#services;
    const { projectId, threadId, content } = input;
    // The active Brainstorm is looked up at the moment of writing, so each version records the one
    // that was current then.
    const provenance = { ...agentAuthor(input), ...brainstormInput(brainstorms.getActive(projectId, threadId)) };
    const active = engine.getActive(projectId, threadId);
    // An active v1 is followed by v2 under the same id; without an active document a new id begins
    // at v1.
    const document = active
      ? await engine.createVersion(projectId, threadId, active.id, content, provenance)
      : await engine.createDraft(projectId, threadId, content, provenance);
    const { engineeringLifecycle: lifecycle } = this.host;
    // A thread without a lifecycle run, or with a run in another stage, gets its version but no
    // change of gate.
    if (lifecycle.get(projectId, threadId)?.activeStage === 'prd')
      lifecycle.advance(projectId, threadId, { gate: 'prd_finalization' });
    return document;
  }

  /** In a session of its own, from all that was said. A failure is shown on the thread. */
  async generatePrd(projectId: string, threadId: string, instructions = ''): Promise<PrdDocument> {
    const key = `${projectId}:${threadId}`;
    // No await lies between this check and the mark below, so of two calls made at once the second
    // one is refused.
    if (this.#writing.has(key)) throw new Error('The Sr. Engineer is already writing these product requirements');
    this.#writing.add(key);
    try {
      return await this.#generate(projectId, threadId, instructions);
    } finally {
      // Both marks go on success and on failure. A stop mark left behind would make the next
      // generation give up as soon as its session opens.
      this.#writing.delete(key);
      this.#stopped.delete(key);
    }
  }

  /**
   * Drives the thread's status: planning while the agent writes, spec through #announce, and
   * interrupted or failed when a step throws. The error goes on to the caller in each case.
   */
  async #generate(projectId: string, threadId: string, instructions: string): Promise<PrdDocument> {
    const { threadManager } = this.host;
    const thread = await threadManager.getThread(projectId, threadId);
    const settings = thread?.settings;
    // Thrown before the status changes, so a thread without settings keeps the status it had.
    if (!settings) throw new Error('Sr. Engineer settings are missing');
    await threadManager.setStatus(projectId, threadId, 'planning');
    try {
      const content = await this.#write(projectId, threadId, settings, instructions);
      const document = await this.createPrdDraftFromContent({ projectId, threadId, content, ...modelOf(settings) });
      // A thread that never had a session still needs an id for the broadcast; document `ab` gives
      // `prd-ab`.
      await this.#announce(document, thread.sessionId ?? `prd-${document.id}`);
      return document;
    } catch (error) {
      // The next start tells of it.
      if (error instanceof AppClosingError) throw error;
      const text = errorText(error);
      // A stop by the user is no failure, so the lifecycle is left alone and the thread counts as
      // read. The mark is still present here because generatePrd clears it only after this method
      // has settled.
      if (this.#stopped.has(`${projectId}:${threadId}`)) {
        await threadManager.setStatus(projectId, threadId, 'interrupted', { read: true });
      } else {
        const { engineeringLifecycle: lifecycle } = this.host;
        // Threads can be written without a lifecycle run, and then only the status tells of the
        // failure.
        if (lifecycle.get(projectId, threadId)) lifecycle.fail(projectId, threadId, text);
        await threadManager.setStatus(projectId, threadId, 'failed', { read: false, error: text });
      }
      throw error;
    }
  }

  /** The sessions that wrote them ended with the app. */
  async recoverInterruptedPrds(): Promise<void> {
    const { threadManager, engineeringLifecycle: lifecycle, log } = this.host;
    const { engine } = this.#services;
    try {
      // When this holds, no thread is marked as failed and none is queued for a retry.
      if (deferAutomaticResumeToLiveInstance(this.host, 'interrupted PRDs')) return;
      for (const thread of await threadManager.listAllThreads(HAS_STATUS('planning'))) {
        const { projectId, id } = thread;
        const run = lifecycle.get(projectId, id);
        // Other work can also leave a thread in planning. One counts as a cut short document only
        // if its run, when it has one, is in the PRD stage or in none, its workflow is drafting,
        // and no document is active yet.
        const isStage = !run?.activeStage || run.activeStage === 'prd';
        const isDrafting = engine.getWorkflowState(projectId, id)?.stage === 'drafting';
        if (!isStage || !isDrafting || engine.getActive(projectId, id)) continue;
        // resumeInterruptedPrds later looks for a run that stands at its terminal failure, so the
        // run has to fail before the thread is queued.
        if (run) lifecycle.fail(projectId, id, CUT_SHORT);
        await threadManager.setStatus(projectId, id, 'failed', { read: false, notify: false, error: CUT_SHORT });
        // Without a granted try the thread stays failed and is not queued.
        if (await takeTry(this.host, thread)) this.#cutShort.push({ projectId, threadId: id });
      }
    } catch (error) {
      // An error ends the loop but does not reject. Threads handled before it stay failed, and
      // those already queued are still retried.
      log.error('Interrupted PRD recovery failed:', error);
    }
  }

  /** Otherwise their users can have them written anew. */
  resumeInterruptedPrds(): void {
    const { engineeringLifecycle: lifecycle } = this.host;
    // Taking the entries out while reading them means that a second call retries nothing.
    for (const { projectId, threadId } of this.#cutShort.splice(0)) {
      // The run is read anew, since it may have moved on after the recovery; a thread without a
      // run yields undefined fields and is skipped.
      const { activeStage, humanGate, resumeToken } = lifecycle.get(projectId, threadId) ?? {};
      if (activeStage === 'prd' && humanGate === 'terminal_failure' && resumeToken)
        lifecycle.retry(projectId, threadId, resumeToken);
    }
  }

  /** Remembers that the session's turn may end with a document. */
  async beginPrdTurn(turn: PendingPrdTurn): Promise<void> {
    // Memory comes first, so submitPrd knows the turn while the file is still being written.
    this.#pending.set(turn.sessionId, turn);
    await this.#writePendingPrdTurn(turn);
  }

  /** The session has another turn now. */
  forgetPrdTurn(sessionId: string): void {
    // Only memory is cleared. The file stays until the turn's end is handled or the thread's next
    // turn overwrites it.
    this.#pending.delete(sessionId);
    this.#submitted.delete(sessionId);
  }

  /** A version at once: the turn may break off before its end. Throws what is wrong with it. */
  async submitPrd(sessionId: string, document: unknown): Promise<void> {
    // The file is not consulted, so a submission is taken only between beginPrdTurn and
    // forgetPrdTurn of this run of the app.
    const pending = this.#pending.get(sessionId);
    if (!pending) throw new Error('This turn takes no product requirements any more');
    const content = parseGeneratedPrdContent(document);
    // Content that fails to parse has thrown by now and leaves the versions untouched. Two
    // accepted submissions in one turn make two versions, say v1 and v2, and only v2 is announced
    // when the turn ends.
    this.#submitted.set(sessionId, await this.createPrdDraftFromContent({ ...pending, content }));
  }

  /** What the ended turn submitted, as a version. Null when its agent asked or told something instead. */
  runPendingPrdTurn(sessionId: string, messages: readonly AgentMessage[], scope: Scope): Promise<PrdDocument | null> {
    // Calls for the same session share one run. A call after that run finds the turn cleared and
    // gets null, unless a new turn has begun.
    return this.#captures.run(sessionId, () => this.#persistPendingPrdTurn(sessionId, messages, scope));
  }

  /**
   * Clears the pending turn first and then looks for a document: a submission made during the turn
   * wins, and the last assistant message is read only without one.
   */
  async #persistPendingPrdTurn(
    sessionId: string,
    messages: readonly AgentMessage[],
    scope: Scope,
  ): Promise<PrdDocument | null> {
    const pending = this.#pending.get(sessionId) ?? (await this.#readPendingPrdTurn(scope.projectId, scope.threadId));
    // The file holds one turn for the whole thread, so it may belong to another session. That turn
    // must stay pending, hence the return before anything is cleared.
    if (pending?.sessionId !== sessionId) return null;
    const { projectId, threadId } = pending;
    // Read before forgetPrdTurn, which deletes this entry too.
    const submitted = this.#submitted.get(sessionId);
    this.forgetPrdTurn(sessionId);
    // Cleared before the answer is read, so an answer that cannot be parsed throws once and is not
    // taken up again.
    await this.#clearPendingPrdTurn(projectId, threadId);
    if (submitted) {
      // The version exists since submitPrd; only its announcement was held back until the turn's
      // end.
      await this.#announce(submitted, sessionId);
      return submitted;
    }
    const { activeStage, humanGate } = this.host.engineeringLifecycle.get(projectId, threadId) ?? {};
    // The answer of a turn counts while the run is in the PRD stage or waits for the finalization
    // of the PRD. Without a run both values are undefined and the answer stays plain talk.
    if (activeStage !== 'prd' && humanGate !== 'prd_finalization') return null;
    if (this.#services.engine.getWorkflowState(projectId, threadId)?.stage !== 'drafting') return null;

    const answer = messages.findLast(({ role }) => role === 'assistant');
    if (!answer) return null;
    // A failed answer rejects instead of yielding null, which would look like an agent that merely
    // asked something.
    if (answer.error) throw new Error(answer.error);
    const written = submissionOf(answer);
    if (written === undefined) return null;
    const content = parseGeneratedPrdContent(written);
    const document = await this.createPrdDraftFromContent({ ...pending, content });
    // The answer is the raw document here, so its message is stored again with a short readable
    // text.
    const readable = withReadableAnswer(answer, readyText(document));
    await this.host.threadManager.upsertMessages(projectId, threadId, [readable], sessionId);
    await this.#announce(document, sessionId);
    return document;
  }

  /**
   * A stored value without the required fields counts as no pending turn.
   */
  async #readPendingPrdTurn(projectId: string, threadId: string): Promise<PendingPrdTurn | null> {
    const stored = await this.host.storage.read(pendingPath(projectId, threadId));
    return isPendingPrdTurn(stored) ? stored : null;
  }

  #writePendingPrdTurn(turn: PendingPrdTurn): Promise<void> {
    return this.host.storage.write(pendingPath(turn.projectId, turn.threadId), turn);
  }

  #clearPendingPrdTurn(projectId: string, threadId: string): Promise<void> {
    return this.host.storage.remove(pendingPath(projectId, threadId));
  }

  /** The documents that a writer of the next version reads. */
  documentContext(projectId: string, threadId: string): string {
    const { engine, brainstorms, files } = this.#services;
    const brainstorm = brainstorms.getActive(projectId, threadId);
    const prd = engine.getActive(projectId, threadId);
    const { project, slug } = files.place(projectId, threadId);
    // Slug `lists` and file `versions/a-v1-prd.md` give `.tdl/specs/lists/versions/a-v1-prd.md`.
    // The posix join keeps forward slashes on each platform.
    const pathOf = (file: string) => posix.join('.tdl/specs', slug, file);
    // Blocks whose document is absent, or whose Brainstorm is not finalized, evaluate to a falsy
    // value and are filtered out, so at least the line about paths remains.
    return [
      `Paths of documents are relative to ${project.path}.`,
      brainstorm?.status === 'finalized' &&
        `Finalized Brainstorm (read it first): ${pathOf(brainstormFile(brainstorm.id, brainstorm.version))}\n\n${partingRemarks(brainstorm)}`,
      prd &&
        `Current PRD v${prd.version} (a submission replaces it whole, so keep what does not change): ${pathOf(prdFile(prd.id, prd.version))}\n\nOpen annotations:\n${formatOpenAnnotations(prd.annotations)}`,
    ]
      .filter(Boolean)
      .join('\n\n');
  }

  /**
   * Builds one prompt from the instructions, the documents and the talk, then lets
   * generateDocument work in a fresh session. That session is disposed of on success, failure and
   * stop alike.
   */
  async #write(projectId: string, threadId: string, settings: ThreadSettings, instructions: string) {
    const key = `${projectId}:${threadId}`;
    const messages = await this.host.threadManager.loadMessageRecords(projectId, threadId);
    // Empty blocks drop out, such as the instructions when generatePrd is called without any.
    const text = [
      PRD_INSTRUCTIONS,
      instructions,
      this.documentContext(projectId, threadId),
      decisionsBlock(messages),
      transcriptBlock(messages),
    ]
      .filter(Boolean)
      .join('\n\n');
    const session = await GenerationSession.open(this.host, { projectId, threadId, settings, title: 'PRD generation' });
    // The session is registered before the check for a stop. An earlier stop has left its mark,
    // and a later one finds the session and aborts it, so neither is lost.
    this.#sessions.set(key, session);
    try {
      if (this.#stopped.has(key)) throw new Error('The product requirements were stopped by the user.');
      return await generateDocument(session, {
        prompt: { text, systemPrompt: PRD_GENERATION_SYSTEM_PROMPT, schema: PRD_DOCUMENT_JSON_SCHEMA },
        attempts: ATTEMPTS,
        // A structured reply is already a value, while a text reply has to be parsed as JSON
        // first.
        read: ({ format, value, text: reply }) =>
          parsePrdGeneratedOutput(format === 'structured' ? value : jsonOf(reply)),
        repair: async (error) => prdRepairInstruction(error),
      });
    } finally {
      // Removed before the disposal, so that a stop from now on does not abort a session that is
      // closing.
      this.#sessions.delete(key);
      await session.dispose();
    }
  }

  async #announce({ id: prdId, version, projectId, threadId }: PrdDocument, sessionId: string): Promise<void> {
    // The status is stored before the broadcast, so a listener that loads the thread in response
    // finds it in spec and unread.
    const thread = await this.host.threadManager.setStatus(projectId, threadId, 'spec', { read: false });
    this.host.broadcast({ type: 'prd.ready', sessionId, projectId, threadId, prdId, version });
    // Not awaited, so the announcement is complete without the waiting turns being settled.
    void this.host.units['turns-steer'].settleWaiting(thread);
  }
}

/** Undefined when the answer is part of the conversation, where an agent may quote other JSON. */
function submissionOf({ structuredOutput, parts }: AgentMessage): unknown {
  if (structuredOutput !== undefined && structuredOutput !== null) return structuredOutput;
  const text = parts.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('\n');
  try {
    const value = parseGeneratedJson(text, INVALID_JSON);
    // A JSON array or a bare value cannot be a document, so it is treated as talk.
    if (!isRecord(value)) return undefined;
    // Much has a title that is quoted in a sentence.
    return 'sections' in value || ('title' in value && text.trimStart().startsWith('{')) ? value : undefined;
  } catch (error) {
    // Text without valid JSON is the normal case of a conversation; any other error is passed on.
    if (error instanceof GeneratedJsonParseError) return undefined;
    throw error;
  }
}

/**
 * Stricter than submissionOf: a generation session has to answer with the document, so text that
 * is not JSON is an error, and the reply travels with it.
 */
function jsonOf(text: string): unknown {
  try {
    return parseGeneratedJson(text, INVALID_JSON);
  } catch (error) {
    throw new GeneratedPrdOutputError(errorText(error), text);
  }
}

function readyText({ content, version }: PrdDocument): string {
  return `${content.title}: product requirements v${version} are ready for review.\n\n${content.summary}`;
}

/**
 * Picks out the model fields, so that spreading the result adds no other thread settings to the
 * draft input.
 */
function modelOf({ harnessId, providerId, modelId }: ThreadSettings) {
  return { harnessId, providerId, modelId };
}

/**
 * The name is fixed for each thread, so a thread has at most one stored pending turn and a newer
 * one replaces it.
 */
function pendingPath(projectId: string, threadId: string): string {
  return `projects/${projectId}/threads/${threadId}/pending-prd-turn.json`;
}

/**
 * Only these four fields are checked; the others are taken as they were stored.
 */
function isPendingPrdTurn(value: unknown): value is PendingPrdTurn {
  return (
    isRecord(value) &&
    ['sessionId', 'projectId', 'threadId', 'harnessId'].every((field) => typeof value[field] === 'string')
  );
}
