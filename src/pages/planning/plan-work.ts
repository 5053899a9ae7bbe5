/*
 * Carries out what the person does with a thread's planning: it calls the engine, prompts the
 * agent, and puts a question first where work would be stopped or left behind. Engine calls mostly
 * go through `do`, which leaves failures to the notices and answers undefined, or through `send`,
 * which throws them for a form to show. Both read the thread's planning records again afterwards,
 * so views follow what the engine holds. A question is set in the workspace's `asked` store with
 * the work in its `run`, so the method itself returns before anything is done. An instance keeps
 * only its workspace and thread; records, marks and the queue of changes are shared through
 * plannedThreadsOf.
 */
import { isAssignmentUnderWay } from '../../lib/assignment/assignment-status.ts';
import { hasWorkerTrees } from '../../lib/assignment/worker-scope.ts';
import { messageId } from '../../lib/ids.ts';
import type { PromptAttachment } from '../../lib/types/driver.ts';
import type { AssignmentPlan, AssignmentPlanContent } from '../../lib/types/planning/assignment.ts';
import type { AuditReport } from '../../lib/types/planning/audit-report.ts';
import type { BrainstormDocument, PrototypeArtifact } from '../../lib/types/planning/brainstorm.ts';
import type { DocumentAnnotation } from '../../lib/types/planning/document.ts';
import type { EngineeringLifecycleStage } from '../../lib/types/planning/lifecycle.ts';
import type { PrdDocument } from '../../lib/types/planning/prd.ts';
import type { EngineeringSpec } from '../../lib/types/planning/spec.ts';
import { DEFAULT_SCOPE_BUCKET_ID, isManagedScopeRoot } from '../../lib/types/scope.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { isRecord } from '../../lib/validation.ts';
import { notCommittedIn, someOf } from '../scopes/scope-facts.ts';
import { count } from '../ui/count.ts';
import { unsavedWorkOf, versionOf } from '../state/unsaved.ts';
import type { Workspace } from '../state/workspace.ts';
import { tasksUnderWay } from './crew.ts';
import { openPlan, PLAN_PAGE } from './open-plan.ts';
import { plannedThreadsOf } from './planned.ts';
import { remarking } from './remarking.ts';
import { sendingBack } from './sending-back.ts';
import { isWriting, STAGES } from './stages.ts';

/**
 * Spread right after the channel in the engine calls, so the order counts: project first, then
 * thread.
 */
type Ids = [projectId: string, threadId: string];

/** The documents that take notes in their margin. */
export type NotedKind = 'brainstorm' | 'prd' | 'spec' | 'assignment' | 'audit';
interface NotedVersion {
  id: string;
  version: number;
}

/**
 * Id d at version 2 gives “d 2”. Version 3 gives another key, so a mark that was set for one
 * version does not fit the next.
 */
export const versionKey = ({ id, version }: NotedVersion): string => `${id} ${version}`;

/** The title in what is typed into the form of a task. */
const taskIn = (written: unknown): string =>
  isRecord(written) && isRecord(written['task']) ? String(written['task']['title']) : '';

/** What the person does with the engineering work of one thread. Each tells its failures, and shows what came of it. */
export class PlanWork {
  readonly #workspace: Workspace;
  /**
   * The thread as it was when this was built. Its ids stay right, but settings and state may have
   * moved on, and those are taken from #now.
   */
  readonly #thread: Thread;
  readonly #ids: Ids;

  constructor(workspace: Workspace, thread: Thread) {
    this.#workspace = workspace;
    this.#thread = thread;
    this.#ids = [thread.projectId, thread.id];
  }

  /** Names what is typed about a document until it is kept. */
  typedFor({ id }: Pick<NotedVersion, 'id'>): string {
    // Leaves the version out, so a text that is begun on one version keeps its name on the next.
    // afterUnsaved finds texts by this name, bare or behind “task ” and “remark ”; change them
    // together.
    return `${this.#thread.id} ${id}`;
  }

  /** What is begun and not saved reaches nobody, so the person says whether to go on without it. */
  afterUnsaved(document: Pick<NotedVersion, 'id'> | null, goOn: () => unknown): unknown {
    // Without a document nothing below can match, and goOn runs at once.
    const of = document && this.typedFor(document);
    const notes: string[] = [];
    const changes: string[] = [];
    for (const [id, { content, from }] of unsavedWorkOf(this.#workspace).all.get()) {
      // Text that still equals what it was begun from is no loss, so it raises no question.
      if (!of || versionOf(content) === from) continue;
      if (id === of) changes.push('your changes to its text');
      else if (id.startsWith(`task ${of} `)) changes.push(`your changes to “${taskIn(content)}”`);
      else if (id.startsWith(`remark ${of} `) && typeof content === 'string' && content.trim())
        notes.push(`“${content.trim()}”`);
    }
    // Only here does the caller get goOn's own result. When a question is put, undefined comes
    // back at once and goOn waits for the confirmation.
    if (notes.length + changes.length === 0) return goOn();
    // Changes outrank notes in the title: with one change and two notes it says “your changes”,
    // while the text lists all three, the change first.
    const left = changes.length ? 'your changes' : notes.length === 1 ? 'your note' : 'your notes';
    this.#workspace.asked.set({
      title: `Go on without ${left}?`,
      text: `You have not saved ${[...changes, ...notes].join(' and ')}.`,
      confirm: 'Go on without',
      run: () => void goOn(),
    });
    return undefined;
  }

  /** Undefined when it failed. With a name, the notice of that goes once the same work succeeds. */
  do<T>(work: (...ids: Ids) => Promise<T>, name?: string): Promise<T | undefined> {
    // The thread's id is part of the name, so a success in one thread does not clear the notice of
    // another. Undefined stands for failure, so work whose outcome a caller tests should resolve
    // to something else; say returns true for that reason.
    return this.#workspace.notices.attempt(() => this.send(work), name && `${name} ${this.#thread.id}`);
  }

  /** For forms: fails with the reason. */
  async send<T>(work: (...ids: Ids) => Promise<T>): Promise<T> {
    try {
      return await work(...this.#ids);
    } finally {
      // Also after a failure, since work of several calls may have gone through in part. It is
      // awaited, so whoever waits for `send` finds the new records in the store; changeDraft
      // depends on that.
      await plannedThreadsOf(this.#workspace).read(this.#thread.id);
    }
  }

  /** Says something to the thread's agent. Undefined when that failed. */
  say(text: string, specAction?: 'implement', attachments: PromptAttachment[] = []): Promise<boolean | undefined> {
    const { api } = this.#workspace;
    return this.do(async (...ids) => {
      // Comes before the prompt, so if no model can be had this throws and nothing is sent.
      const { settings = {} } = await this.#workspace.requireModel(this.#now());
      await api.invoke('agent:sendPrompt', ...ids, settings, text, attachments, {
        specAction,
        userMessageId: messageId(),
      });
      return true;
    }, 'say');
  }

  #now(): Thread {
    // The current state from the store, or the thread from the constructor if the store does not
    // have it.
    return this.#workspace.threads.get(this.#thread.id) ?? this.#thread;
  }

  /**
   * Sends a whole list rather than one more stage: begin passes the chosen ones along with its
   * own.
   */
  async select(stages: EngineeringLifecycleStage[]): Promise<void> {
    await this.do((...ids) => this.#workspace.api.invoke('engineeringLifecycle:select', ...ids, { stages }));
  }

  /** Adds the stage to those that are chosen, unless it is among them, and sets an agent to work on it. */
  async begin(stage: EngineeringLifecycleStage, chosen: readonly EngineeringLifecycleStage[]): Promise<void> {
    const { api, navigation } = this.#workspace;
    // Taken before the first call, so that going elsewhere during the wait is noticed.
    const hasGoneOn = navigation.watch();
    await this.do(async (...ids) => {
      // Selecting comes first, and if it fails the stage is not started. Both sit in one `do`,
      // which makes for one notice and one reading of the records.
      if (!chosen.includes(stage))
        await api.invoke('engineeringLifecycle:select', ...ids, { stages: [...chosen, stage] });
      await api.invoke('engineeringLifecycle:start', ...ids, stage);
    });
    const { sheet } = navigation.place.get();
    const isOnPage = sheet?.kind === 'page' && sheet.page === PLAN_PAGE;
    // The document comes up only if the plan page is still open, the stage has a document, and the
    // person has not gone elsewhere meanwhile.
    if (isOnPage && stage !== 'achievement' && !hasGoneOn()) openPlan(this.#workspace, this.#thread.id, stage);
  }

  /**
   * The token is the lifecycle's resumeToken, which the panel passes on at a terminal failure.
   */
  async retry(token: string): Promise<void> {
    await this.do((...ids) => this.#workspace.api.invoke('engineeringLifecycle:retry', ...ids, token));
  }

  cancel(): void {
    // Taken from the last reading without asking the engine, as it decides only the wording: while
    // an Assignment is under way its workers are not ended by this.
    const plan = plannedThreadsOf(this.#workspace).of(this.#thread.id).answer.get()?.value?.assignment;
    const isShared = plan && isAssignmentUnderWay(plan);
    this.#workspace.asked.set({
      title: 'End the stages?',
      text: isShared
        ? 'The agent stops, and no audit follows by itself. Workers go on with the Assignment until you stop it.'
        : 'The agent stops, and nothing follows by itself any more. Documents that are written stay.',
      confirm: 'End them',
      run: () => void this.do((...ids) => this.#workspace.api.invoke('engineeringLifecycle:cancel', ...ids, true)),
    });
  }

  /** Asks the agent for the next version, with what is still open in the margin. */
  async revise(
    stage: 'brainstorm' | 'prd' | 'spec' | 'assignment',
    notes: readonly DocumentAnnotation[],
  ): Promise<void> {
    // Notes that are settled already are not put to the agent again.
    const open = notes.filter(({ status }) => status === 'open');
    const points = open.map(({ quote, body }) => (quote ? `- On “${quote}”: ${body}` : `- ${body}`));
    const { answer, asked } = plannedThreadsOf(this.#workspace).of(this.#thread.id);
    const planned = answer.get()?.value;
    // Held on to before the prompt goes out. The records are read again at the end of say, and the
    // mark has to name the version that was to be revised.
    const document = planned?.[stage];
    // An agent can only hand in the document of the stage that it is at.
    const { activeStage, humanGate, selection } = planned?.lifecycle ?? {};
    // A stage is selected only when none is active, no gate is open and this one is not the
    // selection already. While the records are unread all three are undefined, so it is selected
    // then too.
    if (!activeStage && !humanGate && selection !== stage) await this.select([stage]);
    const wishes = open.length
      ? `Take in ${count(open.length, 'note')}:\n${points.join('\n')}`
      : 'Take in what has changed since it was written.';
    // Marked only when say answers true. After a failure the earlier mark stays, so the person can
    // ask again.
    if (await this.say(`Revise ${STAGES[stage].result}. ${wishes}`)) asked.set(document ? versionKey(document) : null);
  }

  /** Answers whether it is kept. */
  async changeNote(kind: NotedKind, { id, version }: NotedVersion, note: string, body: string): Promise<boolean> {
    const { api } = this.#workspace;
    const changed = await this.do<unknown>((...ids) =>
      api.invoke(`${kind}:updateAnnotation`, ...ids, id, version, note, body),
    );
    // Only undefined means failure. Any other answer counts as kept, even null.
    return changed !== undefined;
  }

  async resolveNote(kind: NotedKind, { id, version }: NotedVersion, note: string): Promise<void> {
    const { api } = this.#workspace;
    await this.do<unknown>((...ids) => api.invoke(`${kind}:resolveAnnotation`, ...ids, id, version, note));
  }

  async finalizeBrainstorm({ id, version }: BrainstormDocument): Promise<void> {
    await this.do((...ids) => this.#workspace.api.invoke('brainstorm:finalize', ...ids, id, version));
  }

  finalizeWithRemark(document: BrainstormDocument): void {
    const { api } = this.#workspace;
    const { id, version } = document;
    // The id begins with “finalize” where remarkOn begins with the kind, which keeps the two
    // remarks on one document apart.
    remarking(this.#workspace).set({
      id: `finalize ${this.typedFor(document)}`,
      title: `Finalize version ${version}?`,
      why: 'Your remark goes along to whoever writes the specification.',
      confirm: 'Finalize',
      send: async (text) => {
        // Uses `send`, so a refusal goes back to the form and the finalizing below is not reached:
        // a Brainstorm is not finalized without the remark that was meant for it.
        await this.send((...ids) => api.invoke('brainstorm:addDecisionComment', ...ids, id, version, 'finalize', text));
        // The specification may follow at once, which takes minutes.
        void this.finalizeBrainstorm(document);
      },
    });
  }

  /** On the whole document, where a note in the margin is on one passage. */
  remarkOn(kind: 'brainstorm' | 'spec', document: NotedVersion): void {
    const { api } = this.#workspace;
    const { id, version } = document;
    remarking(this.#workspace).set({
      id: `${kind} ${this.typedFor(document)}`,
      title: `Remark on version ${version}`,
      why: 'The Sr. Engineer reads it before the next version is discussed.',
      confirm: 'Keep it',
      // Differs from the remark at finalizing in the word “review”, and nothing follows once it is
      // kept.
      send: (text) =>
        this.send<unknown>((...ids) => api.invoke(`${kind}:addDecisionComment`, ...ids, id, version, 'review', text)),
    });
  }

  /** Without further documents. */
  async implementBrainstorm({ id, version }: BrainstormDocument): Promise<void> {
    // The agent is told to implement only after the engine has answered; a failure leaves
    // undefined here and ends it.
    const done = await this.do((...ids) => this.#workspace.api.invoke('brainstorm:implement', ...ids, id, version));
    if (done) await this.say('Implement the Brainstorm as it was finalized.', 'implement');
  }

  /** The thread's next words begin another interview. */
  brainstormAnew(): void {
    const { api, asked } = this.#workspace;
    asked.set({
      title: 'Begin a new Brainstorm?',
      text: 'The next message begins another interview. The files of this one stay in the project.',
      confirm: 'Begin anew',
      run: () =>
        void this.do(async (...ids) => {
          // Reset before select: if the reset fails, the selection is left as it was.
          await api.invoke('brainstorm:resetWorkflow', ...ids);
          await api.invoke('engineeringLifecycle:select', ...ids, { stages: ['brainstorm'] });
        }),
    });
  }

  async finalizePrd({ id, version }: PrdDocument): Promise<void> {
    await this.do((...ids) => this.#workspace.api.invoke('prd:finalize', ...ids, id, version));
  }

  async approveSpec({ id, version, status }: EngineeringSpec): Promise<void> {
    const { api } = this.#workspace;
    await this.do(async (...ids) => {
      // A draft is put into review first and then approved, so one press does both. In any other
      // status it is approved directly.
      if (status === 'draft') await api.invoke('spec:setReview', ...ids, id, version);
      await api.invoke('spec:approve', ...ids, id, version);
    });
  }

  /** The conversation alone is what they are made from. */
  tasksWithoutSpec({ id, version }: EngineeringSpec): void {
    const { api, asked } = this.#workspace;
    asked.set({
      title: 'Go on without the specification?',
      text: 'It stays unapproved, and tasks are made from the conversation alone.',
      confirm: 'Make the tasks',
      run: () =>
        void this.do(async (...ids) => {
          // Three steps in order: dismiss the specification, cancel the lifecycle if one has a
          // selection, and then begin the Assignment. The `true` at the end tells success from the
          // undefined of a failure, after which begin is not called.
          await api.invoke('thread:dismissSpecReview', ...ids, id, version);
          const run = await api.invoke('engineeringLifecycle:get', ...ids);
          if (run && run.selection !== 'none') await api.invoke('engineeringLifecycle:cancel', ...ids, true);
          // Nothing counts as chosen any more, so begin selects the Assignment alone.
          return true;
        }).then((done) => (done ? this.begin('assignment', []) : undefined)),
    });
  }

  /** With the files that it was written from. */
  async implementSpec({ id, version }: EngineeringSpec): Promise<void> {
    const { api } = this.#workspace;
    // An empty list is truthy, so a specification without files is still implemented. Only a
    // failure to get them stops here.
    const files = await this.do((...ids) => api.invoke('spec:getContextAttachments', ...ids, id, version));
    if (files) await this.say('Implement the approved specification.', 'implement', files);
  }

  /** For forms. What is changed before the last change is stored builds on that. */
  changeDraft(
    plan: AssignmentPlan,
    change: (content: AssignmentPlanContent) => Partial<AssignmentPlanContent>,
  ): Promise<AssignmentPlan> {
    const planned = plannedThreadsOf(this.#workspace);
    // Changes to one plan run one after the other, and each stays in the queue until `send` has
    // read the records again, so the next one finds its result. Different plans do not wait for
    // each other.
    return planned.changes.run(plan.id, () =>
      this.send((...ids) => {
        // Read inside the queued work and not before it. If two phases are renamed at once, the
        // second takes the content with the first new title; the plan that was passed in serves
        // only when the records hold no plan of that id.
        const { assignment } = planned.of(this.#thread.id).answer.get()?.value ?? {};
        const content = assignment?.id === plan.id ? assignment.content : plan.content;
        const author = { source: 'manual', actor: 'user' } as const;
        // The merge is shallow: a change that returns `phases` replaces the whole list, and what
        // it leaves out stays.
        return this.#workspace.api.invoke('assignment:saveDraft', ...ids, { ...content, ...change(content) }, author);
      }),
    );
  }

  async signOff(plan: AssignmentPlan): Promise<void> {
    const { api } = this.#workspace;
    // The name lets a later sign-off that succeeds clear the notice of one that failed.
    const start = () => this.do((...ids) => api.invoke('agent:startAssignment', ...ids, plan.version), 'sign-off');
    // Looked up before anything starts; with nothing left behind the work begins without a
    // question.
    const left = await this.#leftBehind(plan);
    if (left.length === 0) await start();
    else
      this.#workspace.asked.set({
        title: 'Begin without what is not committed?',
        text: `The workers’ own work trees hold only what is committed. What is new in ${count(left.length, 'file')} will be missing there: ${someOf(left)}.`,
        confirm: 'Sign off',
        run: () => void start(),
      });
  }

  /** What is not committed in the project's folder, if that is where the plan's work trees begin. */
  async #leftBehind({ projectId, scopeBucketId, content }: AssignmentPlan): Promise<readonly string[]> {
    const { scopes } = this.#workspace;
    // Without work trees of their own the workers miss nothing, and no scopes have to be loaded.
    if (!hasWorkerTrees(content)) return [];
    if (!scopes.boards.get().has(projectId)) await scopes.load(projectId);
    // Taken after the board is loaded, so a thread that was moved meanwhile counts where it is
    // now.
    const { scopeBucketId: current = DEFAULT_SCOPE_BUCKET_ID } = this.#now();
    // Without a board the list is empty, and the project's folder is checked as if no bucket
    // fitted.
    const buckets = scopes.boards.get().get(projectId)?.buckets ?? [];
    // A plan that was signed off before goes on where it was.
    if (buckets.some(({ id, root }) => id === scopeBucketId || (id === current && isManagedScopeRoot(root)))) return [];
    // Has to finish before the next line, which takes its answer from the store that this fills.
    await scopes.readSource(projectId);
    return notCommittedIn(scopes.sources.get().get(projectId));
  }

  stopAssignment(plan: AssignmentPlan): void {
    const running = tasksUnderWay(plan, this.#workspace.threads.all.get());
    // Names who is halted. Three tasks and a writing agent give “3 tasks under way and the Sr.
    // Engineer stop at once.”; with neither, only the sentence about resuming is left.
    const at = [
      ...(running ? [`${count(running, 'task')} under way`] : []),
      ...(isWriting(this.#now()) ? [`${running ? 'the' : 'The'} Sr. Engineer`] : []),
    ];
    // Plural for two parties or for several tasks: one task alone “stops”, and so does the Sr.
    // Engineer alone.
    const stops = at.length > 1 || running > 1 ? 'stop' : 'stops';
    this.#workspace.asked.set({
      title: 'Stop the Assignment?',
      text: `${at.length ? `${at.join(' and ')} ${stops} at once. ` : ''}You can resume it later.`,
      confirm: 'Stop all',
      run: () => void this.do((...ids) => this.#workspace.api.invoke('agent:stopAssignment', ...ids)),
    });
  }

  async resumeAssignment(status: AssignmentPlan['status']): Promise<void> {
    // An Assignment that was stopped and one that is held up for another reason are resumed over
    // different channels.
    const channel = status === 'stopped' ? 'agent:resumeAssignment' : 'agent:resumeAssignmentAttention';
    await this.do((...ids) => this.#workspace.api.invoke(channel, ...ids));
  }

  /** With the work that the thread was stopped at. */
  async goOn(): Promise<void> {
    await this.do((...ids) => this.#workspace.api.invoke('agent:retry', ...ids));
  }

  /** The worker is to report what there is, whatever became of its task. */
  async handBack(worker: Thread): Promise<void> {
    // The ids are those of the coordinator, so this has to be called on its PlanWork and not on
    // the worker's.
    await this.do((...ids) => this.#workspace.api.invoke('agent:reportWorkerToCoordinator', ...ids, worker.id));
  }

  /** Answers when the report is written, which takes long. */
  async audit(): Promise<void> {
    // The settings as they are now, so a change made since this object was built counts for the
    // audit.
    const { settings = {} } = this.#now();
    await this.do((...ids) => this.#workspace.api.invoke('agent:generateAudit', ...ids, { settings }));
  }

  /** By an auditor that knows nothing of earlier reports. */
  async auditAfresh(): Promise<void> {
    const { settings = {} } = this.#now();
    await this.do((...ids) => this.#workspace.api.invoke('agent:startFreshIndependentAudit', ...ids, { settings }));
  }

  async acceptAudit(): Promise<void> {
    await this.do((...ids) => this.#workspace.api.invoke('audit:complete', ...ids));
  }

  async dismissAudit(): Promise<void> {
    await this.do((...ids) => this.#workspace.api.invoke('audit:dismiss', ...ids));
  }

  /** The audit is offered again, whatever the report says. */
  async returnToOffer({ assignmentId }: AuditReport): Promise<void> {
    // A report with an assignmentId is on an Assignment, one without is on an achievement.
    // sendBack tells them apart in the same way.
    const channel = assignmentId ? 'audit:returnToOffer' : 'agent:returnAchievementAuditToOffer';
    await this.do<unknown>((...ids) => this.#workspace.api.invoke(channel, ...ids));
  }

  async retractAudit(): Promise<void> {
    await this.do((...ids) => this.#workspace.api.invoke('audit:retract', ...ids));
  }

  askForFeedback(report: AuditReport): void {
    // Only opens the form, with the thread as it is now; nothing is sent before sendBack.
    sendingBack(this.#workspace).set({ thread: this.#now(), report });
  }

  /** Sends the work back with what the report found and what the person says to it. Answers once an agent is at it, or false. */
  async sendBack({ id, version, assignmentId }: AuditReport, feedback: string): Promise<boolean> {
    const channel = assignmentId ? 'agent:submitAssignmentAuditFeedback' : 'agent:submitAchievementAuditFeedback';
    const sent = await this.do<unknown>((...ids) => this.#workspace.api.invoke(channel, ...ids, id, version, feedback));
    // The engine's answer itself does not matter here; undefined is the failure that `do` has
    // already put into the notices.
    return sent !== undefined;
  }

  /** In the thread's browser beside the conversation. */
  async showPrototype({ previewPath }: PrototypeArtifact): Promise<void> {
    const { api, navigation, notices } = this.#workspace;
    // Taken before the wait for the origin and the import, so that going elsewhere during either
    // is noticed below.
    const hasGoneOn = navigation.watch();
    const origin = await notices.attempt(() => api.invoke('prototypePreview:getOrigin'));
    // Null and undefined differ: undefined is a call that failed and has its notice already, while
    // null is an answer that there is no origin, which has to be told here. Both end at the next
    // check.
    if (origin === null)
      notices.fail(
        'An installed app serves no prototypes itself. Name a public HTTPS address that does in RERORUV_PUBLIC_PROTOTYPE_PREVIEW_ORIGIN.',
      );
    if (!origin) return;
    // Loaded at the first use, so the browser's code is not pulled in with the planning pages.
    const { dockTabsOf } = await import('../browser/dock-tabs.ts');
    const [projectId, threadId] = this.#ids;
    dockTabsOf(this.#workspace).open({ projectId, threadId, url: new URL(previewPath, origin).href });
    // The tab is open by now either way. Whoever has gone elsewhere is not taken away from there.
    if (hasGoneOn()) return;
    navigation.openThread(threadId);
    navigation.openDock('browser');
  }
}
