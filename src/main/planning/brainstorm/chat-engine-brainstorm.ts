/*
 * Takes one thread from the picked planning path to a finalized document, and on to a PRD or a
 * specification. Entries, agreed writes and finalizing pass through one runner, which holds a key
 * per thread, loads the settings and turns a failure into thread status. An entry has the
 * specification written or sends the opening interview prompt; once the alignment notes are
 * approved, a version is generated, stored and published, and waits at a gate until finalizing
 * resumes the lifecycle. A stop is noted beside the key, so that the failure it causes counts as
 * an interruption.
 */
import { succeeds } from '../../../lib/async/succeeds.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { BrainstormDocument, BrainstormEntryChoice } from '../../../lib/types/planning/brainstorm.ts';
import { BRAINSTORM_ENTRY_CHOICES } from '../../../lib/types/planning/brainstorm.ts';
import type { EngineeringSpec } from '../../../lib/types/planning/spec.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import { validateBoundedString, validateEntityId } from '../../../lib/validation.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { EngineUnit } from '../../chat/chat-engine/engine-unit.ts';
import type { SpecRequest } from '../../chat/chat-engine/workflows/spec-units.ts';
import { HAS_STATUS } from '../../database/repositories/thread-repo-queries.ts';
import { AppToasts } from '../../system/app-toasts.ts';
import { partingRemarks } from '../documents/annotations.ts';
import { agentAuthor, brainstormInput } from '../documents/authorship.ts';
import type { FeatureFiles } from '../documents/feature-files.ts';
import { withUsersChanges } from '../documents/revisions.ts';
import type { ChatEnginePrd } from '../prd/chat-engine-prd.ts';
import type { PrdEngine } from '../prd/prd-engine.ts';
import type { BrainstormAlignmentNotes } from './alignment-notes.ts';
import { requestedPrototypes } from './brainstorm-prototypes.ts';
import { brainstormFile } from './brainstorm-engine.ts';
import type { BrainstormEngine } from './brainstorm-engine.ts';
import type { BrainstormGenerationOptions, ChatEngineBrainstormGenerate } from './chat-engine-brainstorm-generate.ts';
import type { ChatEngineBrainstormReview } from './chat-engine-brainstorm-review.ts';
import { REVISION_OPENING } from './research-conversation.ts';
import type { ResearchConversations } from './research-conversation.ts';
import { deferAutomaticResumeToLiveInstance } from '../../chat/chat-engine/workflows/workflow-drive.ts';

/**
 * Upper bound of the finalize note. The lower bound passed with it is 0, so an empty note is
 * accepted.
 */
const MAX_NOTE = 20_000;
const BUSY = 'The Sr. Engineer is already updating this Brainstorm';
const SETTINGS_MISSING = 'Sr. Engineer settings are missing';

const INTERVIEW_OPENING = [
  'The user wants to brainstorm before anything is specified. Begin the interview now.',
  'Do one bounded, read-only research pass over what the request touches. Share at most one concise paragraph of findings that matter for the decisions, and then at once ask the first focused alignment questions with the question tool.',
  'Save no alignment notes and call no other tool before that first question.',
].join(' ');

/**
 * Goes on both the failed stage and the thread, so that the two give the same reason.
 */
const CUT_SHORT = 'The app ended while the Brainstorm was under way.';

const SPEC_REQUEST = 'Generate the engineering specification from the user request and the conversation.';

const FIRST_REPORT = [
  'Create the first concise Brainstorm session report from the conversation and verified research.',
  'Keep unresolved material choices in Still to Decide rather than inventing answers.',
];

/**
 * First of three blocks in the source that #specify builds; the path it refers to stands in the
 * second.
 */
const SPEC_FROM_BRAINSTORM =
  'Generate the engineering specification from this finalized Brainstorm. Read the document at the referenced path, and take in every open annotation and finalize note.';

export interface BrainstormTurnServices {
  engine: BrainstormEngine;
  prds: PrdEngine;
  notes: BrainstormAlignmentNotes;
  files: FeatureFiles;
  research: ResearchConversations;
  review: ChatEngineBrainstormReview;
  generator: ChatEngineBrainstormGenerate;
  prd: Pick<ChatEnginePrd, 'draftPrd'>;
}

/**
 * Tells a stop from a failure after #run has rethrown. An entry answers it with null, an agreed
 * write keeps it out of the log, and finalizing passes it on.
 */
class StoppedByUserError extends Error {}

/**
 * Null stands for an opened interview, a stop by the user, or a specification run that gave
 * nothing.
 */
type EntryResult = BrainstormDocument | EngineeringSpec | null;

/**
 * The choice is kept beside the promise to tell a repeated call, which joins, from a different
 * one, which is refused.
 */
interface RunningEntry {
  choice: BrainstormEntryChoice;
  result: Promise<EntryResult>;
}

/** Leads a thread from the choice of its planning path to a finalized Brainstorm and what comes after it. */
export class ChatEngineBrainstorm extends EngineUnit {
  readonly #services: BrainstormTurnServices;
  /** Threads, by `projectId:threadId`, whose Brainstorm is being changed. */
  readonly #busy = new Set<string>();
  readonly #entries = new Map<string, RunningEntry>();
  /**
   * Keyed by thread alone: a call that joins gets the running result, whatever Brainstorm, version
   * or note it brought.
   */
  readonly #finalizes = new Map<string, Promise<BrainstormDocument | EngineeringSpec>>();
  /** Of the busy ones, those that the user stopped. */
  readonly #stopped = new Set<string>();

  constructor(host: ChatEngine, services: BrainstormTurnServices) {
    super(host);
    this.#services = services;
    // A stop is noted only while a change holds the key. A mark left on an idle thread would make
    // its next real failure pass for an interruption.
    host.threadStopped.add((projectId, threadId) => {
      const key = keyOf(projectId, threadId);
      if (this.#busy.has(key)) this.#stopped.add(key);
    });
  }

  /**
   * A version named in the settings goes before the thread's finalized one. If that named version
   * is still a draft, the answer is null, with no fallback to another version.
   */
  async implementationBrainstormContract(projectId: string, threadId: string): Promise<BrainstormDocument | null> {
    const { engine } = this.#services;
    const thread = await this.host.threadManager.getThread(projectId, threadId);
    const chosen = thread?.settings?.implementationBrainstorm;
    const document = chosen
      ? await engine.getVersionViaWorker(projectId, threadId, chosen.id, chosen.version)
      : await engine.getFinalizedViaWorker(projectId, threadId);
    return document?.status === 'finalized' ? document : null;
  }

  /**
   * While 'spec' runs, a second 'spec' awaits the same promise and a 'brainstorm' throws. Once the
   * first has settled its entry is gone, and the same choice runs anew.
   */
  async chooseBrainstormEntry(projectId: string, threadId: string, choice: unknown): Promise<EntryResult> {
    validateEntityId(projectId, 'Project ID');
    validateEntityId(threadId, 'Thread ID');
    const chosen = BRAINSTORM_ENTRY_CHOICES.find((known) => known === choice);
    if (!chosen) throw new TypeError('Brainstorm entry choice is invalid');
    const key = keyOf(projectId, threadId);
    const running = this.#entries.get(key);
    if (running?.choice === chosen) return running.result.catch(nothingWhenStopped);
    if (running) throw new Error(`The planning path is already ${running.choice}`);
    // Not awaited yet: #run takes the busy key before its first await and the entry is stored in
    // the same tick, so no second call can come between the two.
    const result = this.#run(projectId, threadId, (settings) => this.#enter(projectId, threadId, chosen, settings));
    this.#entries.set(key, { choice: chosen, result });
    try {
      return await result;
    } catch (error) {
      return nothingWhenStopped(error);
    } finally {
      this.#entries.delete(key);
    }
  }

  /** Begins the interview. One whose document was agreed on and could not be written is not held again. */
  async beginBrainstorm(projectId: string, threadId: string): Promise<unknown> {
    // Has to be asked first. An agreed revision has an active version too, and the check below
    // would merely publish that old one again.
    if (await this.#isAgreed(projectId, threadId)) return this.#writeAgreed(projectId, threadId);
    const active = this.#services.engine.getActive(projectId, threadId);
    return active ? this.publishBrainstormReady(active) : this.chooseBrainstormEntry(projectId, threadId, 'brainstorm');
  }

  /** The user wants a version that is still to be written. */
  async #isAgreed(projectId: string, threadId: string): Promise<boolean> {
    // The drafting test stands first, so the alignment round is looked up only for a thread that
    // can still get a version.
    const { engine, notes, review } = this.#services;
    return (
      engine.isDrafting(projectId, threadId) &&
      notes.isApproved(await review.brainstormAlignmentRound(projectId, threadId))
    );
  }

  /** The thread's Brainstorm; its first version is written when there is none. */
  async createBrainstormSessionReport(projectId: string, threadId: string, note: string): Promise<BrainstormDocument> {
    // Both callers in this class, writeSessionReport and #writeNextVersion, already hold the busy
    // key, so a #run of its own would throw BUSY here.
    const { engine, research, generator } = this.#services;
    const active = engine.getActive(projectId, threadId);
    if (active) return active;
    const thread = await this.host.threadManager.getThread(projectId, threadId);
    if (!thread?.settings) throw new Error(SETTINGS_MISSING);
    const { settings, sessionId } = thread;
    // The version is fixed at 1 because this point is reached only when the thread has no active
    // version.
    const about = { phase: 'create', version: 1, harnessId: settings.harnessId } as const;
    return research.announced(projectId, threadId, about, async () => {
      await this.host.threadManager.setStatus(projectId, threadId, 'planning');
      const said = note.trim();
      // A note of mere spaces adds nothing and leaves the two fixed paragraphs; 'Keep it small'
      // adds a third, "Latest user input: Keep it small".
      const instructions = [...FIRST_REPORT, ...(said ? [`Latest user input: ${said}`] : [])].join('\n\n');
      const content = await generator.generateBrainstormContent(projectId, threadId, settings, instructions, {
        announceProgress: false,
        ...(await this.#requestedPrototypes(projectId, threadId)),
      });
      const document = await engine.createDraft({ projectId, threadId, content, provenance: agentAuthor(settings) });
      await this.publishBrainstormReady(document, sessionId);
      return document;
    });
  }

  /** The same for whoever does not wait: the thread shows how it went. */
  writeSessionReport(projectId: string, threadId: string, note: string): Promise<BrainstormDocument> {
    return this.#run(projectId, threadId, () => this.createBrainstormSessionReport(projectId, threadId, note));
  }

  /** An interview turn has ended. True when the user approved its document, which is written from now on. */
  async continueApprovedInterview(projectId: string, threadId: string): Promise<boolean> {
    // While another change holds the key the answer is false at once, since a write begun now
    // would be refused as busy.
    if (this.#busy.has(keyOf(projectId, threadId)) || !(await this.#isAgreed(projectId, threadId))) return false;
    await this.host.threadManager.setStatus(projectId, threadId, 'planning');
    // Not awaited, so that the ended turn need not wait for the writing. The catch is needed
    // because nobody else holds this promise; by then #run has already put a failure on the
    // thread.
    this.#writeAgreed(projectId, threadId).catch((error: unknown) => {
      if (!(error instanceof StoppedByUserError))
        this.host.log.error('An approved Brainstorm could not be written:', { threadId }, error);
    });
    return true;
  }

  #writeAgreed(projectId: string, threadId: string): Promise<void> {
    return this.#run(projectId, threadId, async (settings) => {
      // Set here as well, because beginBrainstorm gets here without the status change that
      // continueApprovedInterview makes.
      await this.host.threadManager.setStatus(projectId, threadId, 'planning');
      await this.#writeNextVersion(projectId, threadId, settings);
    });
  }

  async finalizeBrainstorm(
    projectId: string,
    threadId: string,
    brainstormId: string,
    version: number,
    note = '',
  ): Promise<BrainstormDocument | EngineeringSpec> {
    validateEntityId(projectId, 'Project ID');
    validateEntityId(threadId, 'Thread ID');
    validateEntityId(brainstormId, 'Brainstorm ID');
    const trimmed = validateBoundedString(note, 'Brainstorm finalize note', 0, MAX_NOTE);
    const key = keyOf(projectId, threadId);
    const running = this.#finalizes.get(key);
    if (running) return running;
    const result = this.#run(projectId, threadId, (settings) =>
      this.#finalize(projectId, threadId, settings, () =>
        this.#services.engine.finalize(projectId, threadId, brainstormId, version, trimmed),
      ),
    );
    this.#finalizes.set(key, result);
    try {
      // A stop is not turned into null as it is for an entry: the caller gets the rejection.
      return await result;
    } finally {
      this.#finalizes.delete(key);
    }
  }

  /** The version waits for the user from now on. */
  async publishBrainstormReady(document: BrainstormDocument, sessionId?: string): Promise<void> {
    const { projectId, threadId, id: brainstormId, version, content } = document;
    const { engineeringLifecycle: lifecycle, threadManager } = this.host;
    // Without a lifecycle run both values are undefined, so no gate is advanced; the status and
    // the broadcast follow all the same.
    const { activeStage, humanGate } = lifecycle.get(projectId, threadId) ?? {};
    const precedesPrd = this.#services.prds.getWorkflowState(projectId, threadId)?.stage === 'brainstorming';
    const has = (fidelity: string) => content.prototypes?.some((prototype) => prototype.fidelity === fidelity) ?? false;
    // Lofi prototypes without hifi ask for a selection. No prototypes, hifi alone or both kinds
    // ask for finalization, and so does any Brainstorm that precedes a PRD.
    const gate = !precedesPrd && has('lofi') && !has('hifi') ? 'prototype_selection' : 'brainstorm_finalization';
    // A revision may bring the finished look that its user was asked to choose.
    const isRevised = humanGate === 'prototype_selection' || humanGate === 'brainstorm_finalization';
    // If a thread waits at 'prototype_selection' and its revision adds hifi to lofi, the gate
    // becomes 'brainstorm_finalization', differs from the old one and is advanced. A revision that
    // arrives at the same gate, with no stage active, leaves the lifecycle alone.
    if (activeStage === 'brainstorm' || (activeStage === 'prd' && precedesPrd) || (isRevised && gate !== humanGate))
      lifecycle.advance(projectId, threadId, { gate });
    // Awaited before the broadcast, so that a window that reacts to the event finds the thread
    // already in its new status.
    const thread = await threadManager.setStatus(projectId, threadId, 'spec', { read: false });
    this.host.broadcast({
      type: 'brainstorm.ready',
      sessionId: sessionId ?? `brainstorm-${brainstormId}`,
      projectId,
      threadId,
      brainstormId,
      version,
    });
    void this.host.units['turns-steer'].settleWaiting(thread);
  }

  /** The sessions that wrote them ended with the app. */
  async recoverInterruptedBrainstormEntries(): Promise<void> {
    const { host } = this;
    try {
      if (deferAutomaticResumeToLiveInstance(host, 'interrupted Brainstorm entries')) return;
      for (const { projectId, id } of await host.threadManager.listAllThreads(HAS_STATUS('planning'))) {
        const { engine } = this.#services;
        if (!engine.isDrafting(projectId, id)) continue;
        // A turn about a version that is there goes on by itself.
        if (engine.getActive(projectId, id) && !(await this.#isAgreed(projectId, id))) continue;
        // Two kinds of thread get this far: those without any version yet, and those whose agreed
        // next version was still being written.
        const { engineeringLifecycle: lifecycle, threadManager } = host;
        if (lifecycle.get(projectId, id)?.activeStage === 'brainstorm') lifecycle.fail(projectId, id, CUT_SHORT);
        await threadManager.setStatus(projectId, id, 'failed', { read: false, error: CUT_SHORT });
      }
    } catch (error) {
      host.log.error('Interrupted Brainstorm recovery failed:', error);
    }
  }

  /** One change of a thread's Brainstorm at a time. A failure is shown on the thread; a stop by the user is none. */
  async #run<T>(
    projectId: string,
    threadId: string,
    change: (settings: ThreadSettings | undefined) => Promise<T>,
  ): Promise<T> {
    // The busy test stands outside the try. A refused call must neither mark the thread as failed
    // nor, through the finally, release the key that another change holds.
    const key = keyOf(projectId, threadId);
    if (this.#busy.has(key)) throw new Error(BUSY);
    // No await lies between the test and this line, so two calls for one thread cannot both pass.
    this.#busy.add(key);
    const { threadManager, engineeringLifecycle: lifecycle } = this.host;
    try {
      const thread = await threadManager.getThread(projectId, threadId);
      return await change(thread?.settings);
    } catch (error) {
      // The mark is read only after a failure. A change that completes in spite of a stop is
      // returned as usual.
      if (this.#stopped.has(key)) {
        await threadManager.setStatus(projectId, threadId, 'interrupted', { read: true });
        throw new StoppedByUserError('The user stopped the Brainstorm.');
      }
      const text = errorText(error);
      if (lifecycle.get(projectId, threadId)) lifecycle.fail(projectId, threadId, text);
      // The cause goes into a field of its own, so the short error text stays as it is.
      const errorDetail = error instanceof Error && error.cause !== undefined ? errorText(error.cause) : undefined;
      await threadManager.setStatus(projectId, threadId, 'failed', { read: false, error: text, errorDetail });
      throw error;
    } finally {
      // Released only after the outcome is on the thread, so that no new change starts while the
      // old one is still being recorded.
      this.#busy.delete(key);
      this.#stopped.delete(key);
    }
  }

  async #enter(
    projectId: string,
    threadId: string,
    choice: BrainstormEntryChoice,
    settings: ThreadSettings | undefined,
  ): Promise<EntryResult> {
    const { engine } = this.#services;
    if (!settings) throw new Error(SETTINGS_MISSING);
    // Comes after the settings check, so that a thread without settings does not get its choice
    // recorded.
    engine.chooseEntry(projectId, threadId, choice);
    // False for 'spec', so an existing draft does not keep the specification from being written.
    // For 'brainstorm' the draft is returned with the status untouched.
    const active = choice === 'brainstorm' && engine.getActive(projectId, threadId);
    if (active) return active;
    await this.host.threadManager.setStatus(projectId, threadId, 'planning');
    if (choice === 'spec') {
      const spec = await this.#writeSpec({ projectId, threadId, settings, source: SPEC_REQUEST });
      return spec ?? null;
    }
    // The prompt yields no document here. That is written once a turn ends with approved notes,
    // through continueApprovedInterview.
    await this.host.sendInternalPrompt(projectId, threadId, settings, INTERVIEW_OPENING);
    return null;
  }

  async #writeNextVersion(projectId: string, threadId: string, settings: ThreadSettings | undefined): Promise<void> {
    const { engine, generator } = this.#services;
    const active = engine.getActive(projectId, threadId);
    if (!active) {
      await this.createBrainstormSessionReport(projectId, threadId, '');
      return;
    }
    if (!settings) throw new Error(SETTINGS_MISSING);
    // Gets a function rather than the version read above, so that it can look up the Brainstorm as
    // it stands at the time.
    const revise = withUsersChanges(() => engine.getActive(projectId, threadId));
    const content = await generator.generateBrainstormContent(
      projectId,
      threadId,
      settings,
      `${REVISION_OPENING} v${active.version} as its next version. Take in every open annotation and what was agreed since.`,
      { ...(await this.#requestedPrototypes(projectId, threadId)), revise },
    );
    // An empty step, run through revise for its outcome alone. It has to come before
    // createVersion, because revise looks at the active version. A failure does not hold the new
    // version back; it only leads to the message below.
    const isWhole = await succeeds(revise(async () => undefined));
    // The base is the version read before the generation: with v3 active at the start, the result
    // is stored on top of v3, and the message names v3.
    const document = await engine.createVersion({
      projectId,
      threadId,
      brainstormId: active.id,
      baseVersion: active.version,
      content,
      provenance: agentAuthor(settings),
    });
    // #sessionOf gives '' when there is no session. Without the `|| undefined`, the `??` in
    // publishBrainstormReady would keep that '' instead of falling back to `brainstorm-` and the
    // id.
    await this.publishBrainstormReady(document, (await this.#sessionOf(projectId, threadId)) || undefined);
    if (!isWhole)
      this.#tell(
        document,
        `What you saved in version ${active.version} at the last moment is not in version ${document.version} of the Brainstorm.`,
      );
  }

  #tell({ projectId, threadId }: { projectId: string; threadId: string }, message: string): void {
    const action = { label: 'Open', projectId, threadId };
    new AppToasts(this.host.state.windows).broadcastAppToast({ type: 'info', message, action });
  }

  /** Those that the notes ask for. The report is worth having without them, too. */
  async #requestedPrototypes(projectId: string, threadId: string): Promise<BrainstormGenerationOptions> {
    const { review, notes } = this.#services;
    const saved = await notes.read(await review.brainstormAlignmentRound(projectId, threadId));
    // Without saved notes the list stays undefined, while the callback is handed over in both
    // cases.
    return {
      prototypes: saved === null ? undefined : requestedPrototypes(saved),
      onPrototypesSkipped: (reason, missing) =>
        this.#tell({ projectId, threadId }, `The Brainstorm has ${missing}. ${reason}.`),
    };
  }

  async #finalize(
    projectId: string,
    threadId: string,
    settings: ThreadSettings | undefined,
    finalize: () => Promise<BrainstormDocument>,
  ): Promise<BrainstormDocument | EngineeringSpec> {
    const { prds, prd } = this.#services;
    const { engineeringLifecycle: lifecycle, threadManager } = this.host;
    // Comes first: if it throws, no gate has been resumed and nothing that follows has begun.
    const document = await finalize();
    const { humanGate, resumeToken } = lifecycle.get(projectId, threadId) ?? {};
    if (prds.getWorkflowState(projectId, threadId)?.stage === 'brainstorming') {
      if (humanGate === 'brainstorm_finalization' && resumeToken)
        lifecycle.resume(projectId, threadId, resumeToken, 'continue', 'prd');
      // The workflow and the status move on before the draft starts. Nothing here waits for the
      // draft, so the finalized document is returned at once.
      prds.beginDrafting(projectId, threadId);
      await threadManager.setStatus(projectId, threadId, 'planning', { read: false });
      prd.draftPrd(projectId, threadId);
      return document;
    }
    if (resumeToken && (humanGate === 'prototype_selection' || humanGate === 'brainstorm_finalization')) {
      // Finalizing at the prototype gate is itself the decision to go on without hifi; at the
      // other gate it is a plain 'continue'.
      const decision = humanGate === 'prototype_selection' ? 'continue_without_hifi' : 'continue';
      lifecycle.resume(projectId, threadId, resumeToken, decision, 'brainstorm');
    }
    // Read afresh, because the resume above may have changed the active stage.
    if (lifecycle.get(projectId, threadId)?.activeStage === 'brainstorm') {
      lifecycle.completeStage(projectId, threadId, 'brainstorm');
      await threadManager.setStatus(projectId, threadId, 'spec', { read: false });
      return document;
    }
    // A run with other stages goes on by itself, also when this is said twice.
    return lifecycle.isActive(projectId, threadId) ? document : this.#specify(document, settings);
  }

  /** Without stages, the specification follows at once. */
  async #specify(document: BrainstormDocument, settings: ThreadSettings | undefined): Promise<EngineeringSpec> {
    const { files } = this.#services;
    const { projectId, threadId, id, version, finalizedInputHash } = document;
    const brainstorm = brainstormInput(document);
    // Finalizing twice must not write twice: a specification whose Brainstorm id, version and
    // input hash all match is returned as it is. The same version with a different hash gets a new
    // one.
    const active = await this.host.units.spec?.getActiveSpec(projectId, threadId);
    if (
      active?.provenance.brainstormId === id &&
      active.provenance.brainstormVersion === version &&
      active.provenance.brainstormInputHash === finalizedInputHash
    )
      return active;
    // Checked only now, since returning an existing specification needs no settings.
    if (!settings) throw new Error(SETTINGS_MISSING);
    const spec = await this.#writeSpec({
      projectId,
      threadId,
      source: [
        SPEC_FROM_BRAINSTORM,
        `Brainstorm document: ${files.relativePath(projectId, threadId, brainstormFile(id, version))}`,
        partingRemarks(document),
      ].join('\n\n'),
      settings,
      ...(brainstorm && { brainstorm }),
    });
    // An error here, where an entry answers null, because finalizing has to return a document or a
    // specification.
    if (!spec) throw new Error('The engineering specification could not be generated.');
    return spec;
  }

  async #writeSpec(request: Omit<SpecRequest, 'sessionId'>): Promise<EngineeringSpec | undefined> {
    const { projectId, threadId } = request;
    const specs = this.host.units['spec-lifecycle'];
    if (!specs) throw new Error('Specifications cannot be written in this installation.');
    const sessionId = await this.#sessionOf(projectId, threadId);
    // Queued before it is run: the run gets only the two ids, so the request must already be
    // waiting for that thread.
    await specs.queuePendingInitialSpec({ ...request, sessionId, skipSubmittedRead: true });
    return specs.runPendingInitialSpec(projectId, threadId);
  }

  async #sessionOf(projectId: string, threadId: string): Promise<string> {
    return (await this.host.threadManager.getThread(projectId, threadId))?.sessionId ?? '';
  }
}

/**
 * Used on entries only. Anything but a stop is thrown on, so a real failure still reaches the
 * caller.
 */
function nothingWhenStopped(error: unknown): null {
  if (error instanceof StoppedByUserError) return null;
  throw error;
}

/**
 * The maps and sets share this form, so a stop noted by the listener meets the key that #run took.
 */
function keyOf(projectId: string, threadId: string): string {
  return `${projectId}:${threadId}`;
}
