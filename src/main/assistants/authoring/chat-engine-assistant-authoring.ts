/*
 * Decides what the agent is told and may do on the threads of an assistant, and stores what those
 * turns produce. A thread is first sorted into `authoring`, `update` or `run` by the assistant's
 * knowledge and the role of the thread, and both the prompt and the tools follow from that. What
 * an interview settles is saved after a check that the assistant still exists, and is then
 * broadcast. A run declares its report into storage; `captureAssistantReport` turns that into a
 * file once the run ends and removes the declaration. `undoneByRun` tells whether the result
 * reached the channel that the user chose.
 */
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import { formatInterviewDecisions } from '../../../lib/conversation/history-recap.ts';
import { assistantKnowledgeComplete } from '../../../lib/assistants/assistant.ts';
import { isExternalDeliveryChannel } from '../../../lib/assistants/reporting.ts';
import { isOrvoConversation } from '../../../lib/assistants/orvo.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { ProviderIssue } from '../../../lib/providers/provider-issue.ts';
import type { Assistant } from '../../../lib/types/assistant.ts';
import type { SessionRecord } from '../../../lib/types/session.ts';
import { ASSISTANT_SPACE_ID, type Thread } from '../../../lib/types/thread.ts';
import { isRecord } from '../../../lib/validation.ts';
import { isAssistantRunThread, isAssistantSetupThread, isGroupThread } from '../../../lib/workspace/thread-roles.ts';
import type { ThreadStatus } from '../../../lib/workspace/thread-status.ts';
import type { Utility } from '../../../lib/types/utility.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { EngineUnit } from '../../chat/chat-engine/engine-unit.ts';
import type {
  AssistantTurnPrompt,
  AssistantTurnTools,
  FiledReport,
} from '../../chat/chat-engine/workflows/assistant-units.ts';
import { AssistantRepo } from '../../database/repositories/assistant-repo.ts';
import { noticeOnce } from '../../storage/unheard-notices.ts';
import { assistantThreadWorkspaceDirectory } from '../../threads/thread-workspaces.ts';
import type { AssistantManager } from '../assistant-manager.ts';
import { assistantReportIsTerminal, writeAssistantReport } from '../runs/assistant-report-service.ts';
import { AssistantModelFallback } from '../runs/model-fallback.ts';
import { isDeliveredByScript, undelivered } from '../runs/delivery.ts';
import { type AssistantReportDeclaration, assistantReportUtility } from '../runs/report-utility.ts';
import { assistantRunContext } from '../runs/run-contract.ts';
import { AssistantAuthoringCheckpoints } from './assistant-authoring-checkpoints.ts';
import {
  assistantAuthoringContext,
  assistantAuthoringProgressContext,
  assistantKnowledgeUpdateContext,
  assistantPersonaContext,
} from './authoring-prompts.ts';
import { type AssistantReporting, assistantAuthoringUtility } from './authoring-utility.ts';

/**
 * Bounds the answers that are carried over from the conversation into the prompt, apart from the
 * checkpoint, which has a limit of its own.
 */
const ASSISTANT_AUTHORING_DECISION_LIMIT = 24_000;

/** `authoring` leads to an assistant's instructions, `update` changes them, and `run` follows them. */
export type AssistantConversation = 'authoring' | 'update' | 'run';

interface AuthoringOptions {
  /** To every window. */
  broadcastChanged: () => void;
  /** To every window. */
  broadcastCheckpoint: (assistantId: string) => void;
  /**
   * Supplies the names of connections for the delivery check. Without it, that check works with an
   * empty map of names.
   */
  listUtilities?: () => Promise<readonly Pick<Utility, 'id' | 'name'>[]>;
}

/** Makes the turns on an assistant's threads what they are: its interview, or its work. */
export class ChatEngineAssistantAuthoring extends EngineUnit {
  readonly assistantAuthoringCheckpoints: AssistantAuthoringCheckpoints;
  /**
   * Needed for the name alone; schedule and reporting are written through the repository.
   */
  readonly #manager: Pick<AssistantManager, 'updateAssistant'>;
  readonly #assistantRepo: AssistantRepo;
  readonly #with: AuthoringOptions;
  readonly #fallback: AssistantModelFallback;
  /** By thread: the end of a turn may be told twice. */
  readonly #reports = new KeyedQueue();

  constructor(host: ChatEngine, manager: Pick<AssistantManager, 'updateAssistant'>, options: AuthoringOptions) {
    super(host);
    this.#manager = manager;
    this.#with = options;
    this.#assistantRepo = new AssistantRepo(host.database);
    this.assistantAuthoringCheckpoints = new AssistantAuthoringCheckpoints(host.storage);
    // The agents are looked up when the fallback asks for them, not copied here, so it sees what
    // the assistant has stored at that moment.
    this.#fallback = new AssistantModelFallback(host, (thread) => this.#assistantOf(thread)?.agents);
  }

  /** Undefined for a thread of no assistant. */
  #assistantConversation(thread: Thread | undefined): AssistantConversation | undefined {
    const assistant = thread && this.#assistantOf(thread);
    if (!assistant) return undefined;
    // Has to come before the test for a setup thread: an assistant without complete knowledge is
    // interviewed on whichever of its threads a turn runs, since there are no instructions yet to
    // follow or change.
    if (!assistantKnowledgeComplete(assistant)) return 'authoring';
    return isAssistantSetupThread(thread) ? 'update' : 'run';
  }

  // Turns

  async assistantTurnPrompt(thread: Thread): Promise<AssistantTurnPrompt | undefined> {
    const assistant = this.#assistantOf(thread);
    if (!assistant) return undefined;
    // A run implies complete knowledge, so the persona layers exist here and the fallback merely
    // satisfies the type.
    if (this.#assistantConversation(thread) === 'run')
      return {
        assistantInstruction: this.#assistantPersonaLayers(thread) ?? '',
        hiddenContext: assistantRunContext(assistant),
      };
    // An interview or an update has no hidden context: its whole contract is in the instruction.
    // It is built anew for each turn, so a checkpoint saved in one turn is there in the next,
    // whichever model takes it.
    return {
      assistantInstruction: (await this.#assistantAuthoringInstruction(thread.projectId, thread.id, thread)) ?? '',
    };
  }

  /** The contract of a turn that writes or changes the assistant's instructions. */
  async #assistantAuthoringInstruction(
    projectId: string,
    threadId: string,
    thread: Thread,
  ): Promise<string | undefined> {
    const kind = this.#assistantConversation(thread);
    const assistant = this.#assistantOf(thread);
    if (!assistant || kind === undefined || kind === 'run') return undefined;
    const persona = assistantPersonaContext(assistant);
    // An update starts from the finished knowledge and needs neither checkpoint nor messages, so
    // it returns before either is loaded.
    if (kind === 'update') return joined(persona, assistantKnowledgeUpdateContext(assistant));
    // The two reads don't depend on each other and run side by side. They fail differently: an
    // unreadable checkpoint is logged and treated as none, while a failure to load the messages
    // rejects the prompt.
    const [checkpoint, messages] = await Promise.all([
      this.assistantAuthoringCheckpoints.read(assistant.id).catch((error: unknown) => {
        this.host.log.error('Getting started checkpoint could not be read:', error);
        return null;
      }),
      this.host.threadManager.loadMessageRecords(projectId, threadId),
    ]);
    // Taken from the messages themselves, so an answer that the agent never put into a checkpoint
    // still reaches the next turn.
    const decisions = formatInterviewDecisions(messages, ASSISTANT_AUTHORING_DECISION_LIMIT);
    return joined(
      persona,
      assistantAuthoringContext(assistant),
      assistantAuthoringProgressContext(checkpoint, decisions),
    );
  }

  /** Who works on the assistant's tasks, and by which instructions. */
  #assistantPersonaLayers(thread: Thread): string | undefined {
    const assistant = this.#assistantOf(thread);
    if (!assistant || !assistantKnowledgeComplete(assistant)) return undefined;
    // The persona comes first and the user's knowledge after it. The knowledge is trimmed, so that
    // exactly one blank line separates them.
    return joined(assistantPersonaContext(assistant), assistant.knowledge.trim());
  }

  async assistantTurnTools(thread: Thread, harnessId: string): Promise<AssistantTurnTools | undefined> {
    // The default for `assistantId` just satisfies the type: a thread without an id has no kind
    // and returns two lines further down.
    const { projectId, id: threadId, assistantId = '' } = thread;
    const kind = this.#assistantConversation(thread);
    if (!kind) return undefined;
    // Declaring writes no report yet. It leaves a record under the thread's path, where it
    // outlasts a restart until `captureAssistantReport` takes it up.
    const report = () =>
      assistantReportUtility(harnessId, projectId, threadId, (declared) =>
        this.host.storage.write(declaredReportPath(thread), declared),
      );
    // Binds the actions to the assistant of this thread. The agent never names an assistant, so it
    // can't save to another one by mistake.
    const authoring = () =>
      assistantAuthoringUtility(harnessId, projectId, threadId, {
        saveAssistantSchedule: (scheduled) => this.saveAssistantSchedule(assistantId, scheduled),
        saveAssistantReporting: (reporting) => this.saveAssistantReporting(assistantId, reporting),
        saveAssistantCheckpoint: (markdown) => this.saveAssistantCheckpoint(assistantId, markdown),
        saveAssistantIdentity: (identity) => this.saveAssistantIdentity(assistantId, identity),
      });
    // Both parts follow from `kind`. A run may delegate, gets its connections and can declare a
    // report; an interview gets the authoring utility; an update gets neither utility, and like
    // the interview no `connections` key at all.
    return {
      grants: {
        allowManagement: true,
        delegationReach: kind === 'run',
        orvoTurn: isOrvoConversation(thread),
        groupChatTurn: this.#hasGroupChat(thread),
        ...(kind === 'run' && {
          connections: this.#assistantRepo.get(assistantId)?.connections.map(({ utilityId }) => utilityId) ?? [],
        }),
      },
      utilities: kind === 'run' ? [report()] : kind === 'authoring' ? [authoring()] : [],
    };
  }

  tryAssistantModelFallback(record: SessionRecord, sessionId: string, issue: ProviderIssue): Promise<boolean> {
    return this.#fallback.tryNext(record, sessionId, issue);
  }

  // What an interview settles

  async saveAssistantSchedule(assistantId: string, scheduled: boolean): Promise<void> {
    // The saves below keep this order too: check, write, then broadcast. A failure in the first
    // two throws, so no window is told of a change that did not happen.
    await this.#requireAssistant(assistantId);
    this.#assistantRepo.updateScheduled(assistantId, scheduled, Date.now());
    this.#with.broadcastChanged();
  }

  async saveAssistantReporting(assistantId: string, reporting: AssistantReporting): Promise<void> {
    await this.#requireAssistant(assistantId);
    // May hold just one of the two fields; the other has to keep its stored value, as the
    // operation promises to the agent.
    this.#assistantRepo.updateReporting(assistantId, reporting, Date.now());
    this.#with.broadcastChanged();
  }

  async saveAssistantCheckpoint(assistantId: string, markdown: string): Promise<{ path: string }> {
    await this.#requireAssistant(assistantId);
    // Awaited before the broadcast, so that a window which reads the checkpoint on hearing of it
    // finds the new text.
    const saved = await this.assistantAuthoringCheckpoints.save(assistantId, markdown);
    this.#with.broadcastCheckpoint(assistantId);
    return saved;
  }

  async saveAssistantIdentity(assistantId: string, { name }: { name: string }): Promise<void> {
    await this.#requireAssistant(assistantId);
    // Goes through the manager, not straight to the repository like the two settings above.
    await this.#manager.updateAssistant(assistantId, { name });
    this.#with.broadcastChanged();
  }

  // What a run leaves behind

  /** A run that asks, or waits for its provider, still owes the report that it declared before, also after a restart. */
  async captureAssistantReport(thread: Thread, answer: string, status: ThreadStatus): Promise<FiledReport | null> {
    // Returns before the declaration is read, so a run that merely waits keeps it untouched.
    if (!assistantReportIsTerminal(status)) return null;
    // Reading, writing and removing must not interleave for one thread. With two calls at once,
    // the second starts after the first has removed the declaration and returns `null`. The queue
    // is keyed by thread, so other runs don't wait.
    return this.#reports.run(thread.id, () => this.#fileDeclaredReport(thread, answer, status));
  }

  /** One that can't be written, as on a full disk, is owed still. Never rejects. */
  async #fileDeclaredReport(thread: Thread, answer: string, status: ThreadStatus): Promise<FiledReport | null> {
    const { storage, log } = this.host;
    const path = declaredReportPath(thread);
    // Declared outside the `try`, so a report that was written is still returned when removing its
    // declaration fails.
    let filed: FiledReport | null = null;
    try {
      const declared = await storage.read(path);
      // Covers both a run that declared nothing and a record of another shape.
      if (!isDeclaredReport(declared)) return null;
      // Text that came with the declaration wins over the answer of the turn. It is either the
      // agent's own or was kept by an earlier attempt that failed.
      const { title, markdown = answer } = declared;
      filed = await this.#writeAssistantReportFor(thread, title, markdown, status);
      // Removed only after the report is on disk, so until then it is still owed. If writing
      // failed and the declaration had no text, the current answer is stored with it: `{ title }`
      // becomes `{ title, markdown }`, and the next attempt files that text even though another
      // answer has come since. If that can't be stored either, the declaration is dropped.
      if (filed) await storage.remove(path);
      // The next answer is not the report. Where not even this can be kept, the conversation has it.
      else if (markdown && !declared.markdown)
        await storage.write(path, { title, markdown }).catch(() => storage.remove(path));
    } catch (error) {
      log.error('A declared report could not be taken up', { threadId: thread.id }, error);
    }
    return filed;
  }

  async undoneByRun(thread: Thread): Promise<string | undefined> {
    // A missing delivery, or one without a channel, is treated as `in-app`.
    const { channel = 'in-app', target } = this.#assistantOf(thread)?.delivery ?? {};
    // Just a run with an external channel can owe a delivery; setup threads are left out here.
    if (!isAssistantRunThread(thread) || !isExternalDeliveryChannel(channel)) return undefined;
    try {
      const [messages, utilities = []] = await Promise.all([
        this.host.threadManager.loadMessageRecords(thread.projectId, thread.id),
        this.#with.listUtilities?.(),
      ]);
      const place = { channel, target };
      // The names are keyed by id so that `undelivered` can match a connection with the channel.
      // It yields a text such as `Not delivered to Slack`, or nothing when the messages already
      // show the delivery.
      const undone = undelivered(place, messages, new Map(utilities.map(({ id, name }) => [id, name])));
      const own = assistantThreadWorkspaceDirectory(thread.id, thread.assistantId);
      // A working directory set on the thread takes precedence over the workspace derived from
      // thread and assistant. Scripts are looked for there, so it must be the folder that the run
      // worked in.
      const folder = thread.workingDirectory || this.host.storage.resolve(own);
      // The scripts are examined only if the messages show no delivery. With `Not delivered to
      // Slack` and a script that posted there, the result is `undefined`; without such a script
      // the text is returned.
      return undone && (await isDeliveredByScript(place, messages, folder)) ? undefined : undone;
    } catch (error) {
      this.host.log.error('Whether a run delivered its result could not be told', { threadId: thread.id }, error);
      // A check that fails gives the same result as a delivery that was made, so a run is not
      // marked as undelivered on a mere suspicion.
      return undefined;
    }
  }

  /** Never rejects. */
  async #writeAssistantReportFor(
    thread: Thread,
    title: string,
    report: string,
    status: ThreadStatus,
  ): Promise<FiledReport | null> {
    const { storage, log, threadManager } = this.host;
    try {
      const assistant = this.#assistantOf(thread);
      // A run is a thread of its own, so the title comes from the task it belongs to. If there is
      // no task, or it is gone, the thread's own title serves.
      const task = thread.assistantTaskId ? threadManager.findThread(thread.assistantTaskId) : undefined;
      return await writeAssistantReport(storage, {
        thread,
        title,
        taskTitle: (task ?? thread).title,
        assistantName: assistant?.name,
        priority: assistant?.priority,
        report,
        status,
        at: Date.now(),
      });
    } catch (error) {
      log.error('Assistant report could not be written to disk', { threadId: thread.id, error: errorText(error) });
      // The id is made from the thread, so repeated failures of one run share a single notice,
      // while another run gets its own.
      noticeOnce({
        id: `unwritten-report:${thread.id}`,
        type: 'error',
        message: `The report “${title}” could not be written. ${errorText(error)}`,
        action: { label: 'Open', projectId: thread.projectId, threadId: thread.id },
      });
      // `null` tells `#fileDeclaredReport` to keep the declaration for another attempt.
      return null;
    }
  }

  /** Whether there is a group conversation that the thread's assistant can speak in while it works. */
  #hasGroupChat(thread: Thread): boolean {
    // A thread that is itself a group conversation counts directly. Otherwise the thread that
    // dispatched it is looked up and counts if it is a group. When there was no dispatch, the
    // thread stands for itself and the result is false; so it is when the initiator can't be
    // found.
    const { initiatorThreadId } = thread.dispatchOrigin ?? {};
    const group =
      isGroupThread(thread) || !initiatorThreadId ? thread : this.host.threadManager.findThread(initiatorThreadId);
    return group !== undefined && isGroupThread(group);
  }

  #assistantOf({ projectId, assistantId }: Thread): Assistant | undefined {
    // Both conditions are needed: an assistant id on a thread of another project is ignored, and
    // the thread is treated as an ordinary one.
    return projectId === ASSISTANT_SPACE_ID && assistantId ? this.#assistantRepo.get(assistantId) : undefined;
  }

  async #requireAssistant(assistantId: string): Promise<void> {
    // Throws before anything is written, which covers a save that arrives after the assistant was
    // deleted.
    if (!(await this.#assistantRepo.getViaWorker(assistantId))) throw new Error('The assistant no longer exists');
  }
}

/** Until the thread's work ends. */
const declaredReportPath = ({ projectId, id }: Thread): string =>
  `projects/${projectId}/threads/${id}/declared-report.json`;

function isDeclaredReport(value: unknown): value is AssistantReportDeclaration {
  // The title alone decides, and a blank string passes. The text may be missing, in which case the
  // answer of the turn takes its place.
  return isRecord(value) && typeof value['title'] === 'string';
}

function joined(...texts: string[]): string {
  // Empty texts are dropped first, so they leave no extra blank lines: `a`, an empty text and `b`
  // become `a` and `b` with one blank line between them.
  return texts.filter(Boolean).join('\n\n');
}
