/*
 * Connects the channels that pages call to the engine units that do the work. Handlers receive
 * untyped arguments, check them or narrow them, and pass them on, so a refused argument ends as a
 * failed call before the unit acts. Messages to a thread go through #take, which checks them, and
 * #follow, which keeps their delivery in #arriving; agent:hasMessage waits on that map before it
 * looks in the transcript. Retries are shared per thread through #retries. Several units are read
 * from the host during registration, so they must exist before registerChannels is called.
 */
import { SingleFlight } from '../../../../lib/async/single-flight.ts';
import type { ModelContext } from '../../../../lib/types/driver.ts';
import { PERMISSION_REPLIES } from '../../../../lib/types/permission.ts';
import {
  assertRecord,
  given,
  isRecord,
  requireString,
  requireTimestamp,
  validateBoundedInteger,
  validateBoundedString,
  validateEntityId,
} from '../../../../lib/validation.ts';
import { isRemoteVantleId } from '../../../../lib/vantles/vantle.ts';
import { isThreadBusyStatus } from '../../../../lib/workspace/thread-status.ts';
import { agentRecord } from '../../../drivers/agent-records.ts';
import type { TrustedIpcMain } from '../../../ipc/trusted-ipc-main.ts';
import { optional, threadIds } from '../../../ipc/validation/fields.ts';
import { validatePromptAttachments } from '../../../ipc/validation/prompt-attachments.ts';
import { validatePromptReferences } from '../../../ipc/validation/prompt-input.ts';
import { validateThreadSettings } from '../../../ipc/validation/thread-input.ts';
import { listDelegatedAttention } from '../../delegated-attention-service.ts';
import { presentableMessages } from '../messages/chat-engine-message-merge.ts';
import { validateMessageId, type DeleteMode } from '../threads/chat-engine-threads-delete.ts';
import { callAgain, sendContinuation } from '../turns/continuation-turn.ts';
import type { PromptOptions } from '../turns/turn-preparation.ts';
import { EngineUnit } from '../engine-unit.ts';
import { discoveryWorkingDirectory } from '../providers/provider-discovery.ts';
import { dismissSessionError, moveSessionToNewHost } from '../sessions/session-status.ts';
import { compactSession } from '../sessions/session-compaction.ts';
import { warmThreadSession } from '../threads/thread-paths.ts';
import { listTaskManagerProcesses } from '../processes/task-manager.ts';
import { validateMessageDetails, validatePrompt, validateUserMessageId } from '../prompts/message-details.ts';
import { activateBankedReset } from '../providers/account-reset.ts';
import { replyImageDescriptor } from '../media/image-descriptor-cards.ts';
import { refreshAccountUsage } from '../providers/account-usage-query.ts';
import { noteUserActivity } from '../cards/card-timer.ts';
import { listArtifacts, readPlanArtifact } from '../media/chat-engine-media-artifacts.ts';

/**
 * Just the two methods used here, so a test can pass a plain object with its own handle and on.
 */
type Ipc = Pick<TrustedIpcMain, 'handle' | 'on'>;

/**
 * DeleteMode exists only as a type, so this list is what a value from a page is compared with at
 * run time.
 */
const DELETE_MODES = ['down', 'single', 'up'] as const;

/** What pages ask of the engine. */
export class ChatEngineChannels extends EngineUnit {
  /** By their ids: what pages have sent or take back, until it is known whether a conversation has it. */
  readonly #arriving = new Map<unknown, Promise<unknown>>();
  /** Whoever presses twice means one try. */
  readonly #retries = new SingleFlight<void>();

  /** Serves the pages' requests. Returns at once; every request is answered by the unit that owns it. */
  registerChannels(ipc: Ipc): void {
    this.#registerTurnChannels(ipc);
    this.#registerSessionChannels(ipc);
    this.#registerCardChannels(ipc);
    this.#registerImageCardChannels(ipc);
    this.#registerMessageChannels(ipc);
    this.#registerSideChatChannels(ipc);
    this.#registerProviderChannels(ipc);
  }

  #registerTurnChannels(ipc: Ipc): void {
    const { host } = this;

    // The rest parameter holds text, attachments and details in that order, which is how #take
    // unpacks it. Channels for thread messages share this tail after their own leading arguments.
    ipc.handle('agent:sendPrompt', (_event, project, thread, settings, ...words) =>
      this.#take([project, thread], words, (ids, text, options) =>
        host.sendPrompt(...ids, validateThreadSettings(settings), text, options),
      ),
    );
    // replaceFrom decides when the new prompt is sent by calling the function it is given. What it
    // hands over is spread last, so its options win over those the page sent.
    ipc.handle('agent:sendInstead', (_event, replaces, project, thread, settings, ...words) =>
      this.#take([project, thread], words, (ids, text, options) =>
        host.units['threads-delete'].replaceFrom(
          ...ids,
          validateMessageId(replaces),
          options.userMessageId,
          (instead) => host.sendPrompt(...ids, validateThreadSettings(settings), text, { ...options, ...instead }),
        ),
      ),
    );
    ipc.handle('agent:steerPrompt', (_event, project, thread, ...words) =>
      this.#take([project, thread], words, async (ids, text, options) => {
        // The unread list is read only after steerPrompt has settled. If the new message is still
        // among the thread's unread 'step' messages, it is reported as held; otherwise held is
        // false.
        const message = await host.steerPrompt(...ids, text, options);
        return {
          message,
          held: host.threadManager.transcripts.unread(ids[1], 'step').some(({ id }) => id === message.id),
        };
      }),
    );
    ipc.handle('agent:sendNext', (_event, project, thread, ...words) =>
      this.#take([project, thread], words, (ids, text, options) =>
        host.units['turns-steer'].sendNext(...ids, text, options),
      ),
    );
    ipc.handle('agent:sendUnread', (_event, projectId, threadId, userMessageId) =>
      host.units['turns-steer'].sendUnread(...threadIds(projectId, threadId), validateMessageId(userMessageId)),
    );

    // #follow reads userMessageId from the raw reply, so agent:hasMessage can wait for a direct
    // reply as it does for a prompt.
    ipc.handle('agent:sendDirectReply', (_event, reply) =>
      this.#follow(reply, () => host.units['direct-reply'].send(reply)),
    );
    ipc.handle('agent:hasMessage', async (_event, projectId, threadId, id) => {
      const [, thread] = threadIds(projectId, threadId);
      const message = validateMessageId(id);
      // A failed delivery is swallowed here because its own caller hears of it. This question is
      // answered by the transcript alone: a message that was stored before the failure still
      // counts as there.
      await this.#arriving.get(message)?.catch(() => {});
      return Boolean(await host.threadManager.transcripts.loadMessageRecord(thread, message));
    });
    // The id is wrapped in an object because #follow looks for a userMessageId field. A page
    // asking about the message meanwhile waits until the removal has settled, and does not see a
    // message that is about to go.
    ipc.handle('agent:discardSteer', (_event, projectId, threadId, userMessageId) =>
      this.#follow({ userMessageId }, () =>
        host.units['turns-steer'].discardSteer(...threadIds(projectId, threadId), validateMessageId(userMessageId)),
      ),
    );
    // The time of the stop may be left out, but one that is given must pass as a timestamp. Only a
    // literal true makes the stop untold.
    ipc.handle('agent:abort', (_event, project, thread, askedAt, untold) =>
      host.abort(...threadIds(project, thread), {
        askedAt: given(askedAt, (time) => requireTimestamp(time, 'Time of the stop')),
        untold: untold === true,
      }),
    );
    ipc.handle('agent:retry', (_event, project, thread) => {
      const ids = threadIds(project, thread);
      // The key is the thread id, so presses from two windows join one run while other threads can
      // be retried alongside.
      return this.#retries.run(ids[1], () => this.#retry(...ids));
    });
  }

  /** The page may be gone before it hears what became of its message. The next one asks. */
  async #follow<T>(details: unknown, deliver: () => Promise<T>): Promise<T> {
    // Details that are no object give false as the key, and an object without the field gives
    // undefined. Neither can equal a message id that agent:hasMessage looks up, so such deliveries
    // are simply not found.
    const id = isRecord(details) && details['userMessageId'];
    // No await stands between starting the delivery and storing it, so a question that arrives
    // after this request finds the entry. If deliver throws directly instead of returning a
    // promise, nothing has been stored yet.
    const delivery = deliver();
    this.#arriving.set(id, delivery);
    try {
      return await delivery;
    } finally {
      // Runs on failure as well, so refused messages do not pile up in the map. From here on the
      // transcript gives the answer.
      this.#arriving.delete(id);
    }
  }

  /** What is said to a thread, checked. */
  #take<T>(
    thread: readonly [projectId: unknown, threadId: unknown],
    [text, attachments, details]: readonly unknown[],
    send: (ids: [projectId: string, threadId: string], text: string, options: PromptOptions) => Promise<T>,
  ): Promise<T> {
    // The checks are part of the followed delivery. A page that asks about a message still being
    // checked therefore waits for the verdict instead of hearing too early that the message is
    // missing.
    return this.#follow(details, async () => {
      const ids = threadIds(...thread);
      const files = validatePromptAttachments(attachments);
      // Where the thread runs is taken from its stored settings, not from settings the page may
      // have sent along. A thread that is not found has none, and the remote check is skipped.
      const { settings } = this.host.threadManager.findThread(ids[1]) ?? {};
      // Must come before send: a refusal by the remote machine then leaves the conversation
      // without the message. Prompts without files skip the question.
      if (files.length > 0 && isRemoteVantleId(settings?.vantleId))
        await this.host.state.vantleChat?.assertTakes(settings, files);
      return send(ids, validatePrompt(text), {
        attachments: files,
        ...(await validateMessageDetails(this.host, ids, details)),
      });
    });
  }

  /** What failed is asked again, with everything that still has no answer. */
  async #retry(projectId: string, threadId: string): Promise<void> {
    const { host } = this;
    const thread = await host.threadManager.getThread(projectId, threadId);
    if (!thread?.settings) throw new Error(`Thread settings are unavailable: ${threadId}`);
    // Another window may have asked a moment ago.
    const { state } = host.sessionStatuses.get(thread.sessionId ?? '') ?? {};
    // Both must hold. A thread marked busy whose session is not working is still retried, so a
    // stale status cannot block the button.
    if (isThreadBusyStatus(thread.status) && state === 'working') return;
    // The thread was read before the error is dismissed, and its status and lastError are what the
    // catch block below puts back.
    await dismissSessionError(host, projectId, threadId);
    await host.threadManager.noteTries(projectId, threadId);
    // Taken after the two writes above, so that a status change made by them is not mistaken for
    // the start of a new turn.
    const { statusAt } = host.threadManager.findThread(threadId) ?? {};
    try {
      // Only a failed thread tries callAgain. If that reports false, or the thread had not failed,
      // a continuation is sent instead, so one press leads to one of the two.
      if (thread.status !== 'failed' || !(await callAgain(host, thread))) await sendContinuation(host, thread);
    } catch (error) {
      // No turn has begun, so the one before it is still the last.
      if (thread.status === 'failed' && host.threadManager.findThread(threadId)?.statusAt === statusAt)
        await host.threadManager.setStatus(projectId, threadId, 'failed', { read: true, error: thread.lastError });
      // The page still has to hear why the retry did not work, even though the thread shows its
      // old error again.
      throw error;
    }
  }

  #registerSessionChannels(ipc: Ipc): void {
    const { host } = this;
    const { processes } = host.units;
    // Registered with on because the page expects no answer.
    ipc.on('agent:noteUserActivity', () => noteUserActivity(host));
    // Flags from pages are compared with true, so a missing or odd value means false and raises no
    // error.
    ipc.handle('agent:warmThreadSession', (_event, projectId, threadId, isGuess) =>
      warmThreadSession(host, ...threadIds(projectId, threadId), isGuess === true),
    );
    ipc.handle('agent:getSessionStatus', (_event, ...ids) => host.getSessionStatus(...threadIds(...ids)));
    // The session id may be left out, in which case dismissSessionError gets undefined for it.
    ipc.handle('agent:dismissSessionError', (_event, projectId, threadId, sessionId) =>
      dismissSessionError(
        host,
        ...threadIds(projectId, threadId),
        given(sessionId, (id) => validateEntityId(id, 'Session ID')),
      ),
    );
    ipc.handle('agent:compactSession', (_event, ...ids) => compactSession(host, ...threadIds(...ids)));
    ipc.handle('agent:moveSessionToNewHost', (_event, ...ids) => moveSessionToNewHost(host, ...threadIds(...ids)));
    ipc.handle('agent:listProcesses', (_event, ...ids) => processes.listProcesses(...threadIds(...ids)));
    // The range starts at 1 because on POSIX systems zero and negative process ids address whole
    // groups of processes. Force applies only when it is literally true.
    ipc.handle('agent:killProcess', (_event, projectId, threadId, pid, force) =>
      processes.killProcess(
        ...threadIds(projectId, threadId),
        validateBoundedInteger(pid, 'Process ID', 1, 2 ** 31),
        force === true,
      ),
    );
    ipc.handle('taskManager:list', () => listTaskManagerProcesses(host));
    // Takes no thread ids, unlike agent:killProcess, but keeps the same range for the process id.
    ipc.handle('taskManager:killProcess', (_event, pid, force) =>
      processes.killTaskManagerProcess(validateBoundedInteger(pid, 'Process ID', 1, 2 ** 31), force === true),
    );
    ipc.handle('taskManager:stopService', (_event, id) =>
      processes.stopTaskManagerService(validateBoundedString(id, 'Service ID', 1, 256)),
    );
  }

  #registerCardChannels(ipc: Ipc): void {
    const { permissions, 'questions-ask': questions, secrets } = this.host.units;
    ipc.handle('agent:listPermissions', (_event, ...ids) => permissions.listPermissions(...threadIds(...ids)));
    ipc.handle('agent:replyPermission', (_event, projectId, requestId, value, instruction) => {
      // find returns the known reply with its narrow type, where a plain membership test would
      // leave the value unknown. A reply such as 'yes' is refused before the permissions unit is
      // called.
      const reply = PERMISSION_REPLIES.find((known) => known === value);
      if (!reply) throw new TypeError('Invalid permission reply');
      return permissions.replyPermission(
        validateEntityId(projectId, 'Project ID'),
        requireString(requestId, 'Permission request ID'),
        reply,
        given(instruction, (text) => requireString(text, 'Alternative instruction', true)),
      );
    });

    ipc.handle('agent:listQuestions', (_event, ...ids) => questions.listQuestions(...threadIds(...ids)));
    ipc.handle('agent:answerQuestion', (_event, project, thread, request, answers) =>
      questions.answerQuestion(...questionIds(project, thread, request), answers),
    );
    ipc.handle('agent:dismissQuestion', (_event, ...ids) => questions.dismissQuestion(...questionIds(...ids)));
    // However many draft arguments the page sends, they are passed on in order. A missing result
    // reaches the page as null.
    ipc.handle(
      'agent:updateQuestion',
      async (_event, project, thread, request, ...draft) =>
        (await questions.updateQuestion(...questionIds(project, thread, request), ...draft)) ?? null,
    );
    ipc.handle('agent:answerSecret', (_event, project, thread, request, submissions) =>
      secrets.answerSecret(...questionIds(project, thread, request), submissions),
    );
    // Secret drafts are kept by the questions unit, although the finished answer above goes to the
    // secrets unit.
    ipc.handle(
      'agent:updateSecretDraft',
      async (_event, project, thread, request, ...draft) =>
        (await questions.updateSecretDraft(...questionIds(project, thread, request), ...draft)) ?? null,
    );
  }

  #registerImageCardChannels(ipc: Ipc): void {
    const descriptions = this.host.units['media-visual'];
    ipc.handle('agent:listImageDescriptorErrors', (_event, ...ids) =>
      descriptions.listImageDescriptorErrors(...threadIds(...ids)),
    );
    ipc.handle('agent:replyImageDescriptor', (_event, ...[project, thread, request, action, selection, path]) => {
      const [projectId, threadId] = threadIds(project, thread);
      // A null selection is turned into undefined, so it means the same as one left out. The
      // action is passed on as received.
      return replyImageDescriptor(this.host, {
        projectId,
        threadId,
        requestId: requireString(request, 'Image descriptor request ID'),
        action,
        selection: selection ?? undefined,
        imagePath: given(path, (text) => requireString(text, 'Image path', true)),
      });
    });
  }

  #registerMessageChannels(ipc: Ipc): void {
    const { host } = this;
    ipc.handle('agent:loadMessages', async (_event, projectId, threadId, value) => {
      // Checked before loading, so a bad limit costs no read of the conversation.
      const limit = given(value, validateMessageLimit);
      const messages = await host.units['messages-load'].loadMessages(...threadIds(projectId, threadId));
      // Counts from the end: with a limit of 2, messages a, b and c give b and c, and a limit
      // above the length gives them all. Zero must stay excluded, since slice(-0) would return the
      // whole list.
      return limit === undefined ? messages : messages.slice(-limit);
    });
    // Ids of child sessions are checked for length only, up to 512 characters, not as entity ids.
    // The constant tuple lets the result be spread into methods with fixed parameters.
    const child = (projectId: unknown, threadId: unknown, sessionId: unknown) =>
      [...threadIds(projectId, threadId), validateBoundedString(sessionId, 'Session ID', 1, 512)] as const;
    const { subagents } = host.units;
    ipc.handle('agent:loadSessionMessages', (_event, ...ids) => subagents.loadSessionMessages(...child(...ids)));
    ipc.handle('agent:getChildSessionStatus', (_event, ...ids) => subagents.getChildSessionStatus(...child(...ids)));
    ipc.handle('agent:retryChildSession', (_event, ...ids) => subagents.retryChildSession(...child(...ids)));
    ipc.handle('agent:abortChildSession', (_event, ...ids) => subagents.abortChildSession(...child(...ids)));
    ipc.handle('agent:deleteMessages', (_event, projectId, threadId, messageId, mode) =>
      host.units['threads-delete'].deleteMessages(
        ...threadIds(projectId, threadId),
        validateMessageId(messageId),
        requireDeleteMode(mode),
      ),
    );
    ipc.handle('agent:listArtifacts', (_event, ...ids) => listArtifacts(host, ...threadIds(...ids)));
    ipc.handle('agent:readPlanArtifact', (_event, path) =>
      readPlanArtifact(validateBoundedString(path, 'Document path', 1, 4_096)),
    );
    ipc.handle('agent:listDelegatedAttention', async (_event, ...ids) => {
      // The ids are checked inside the try block as well, so a bad id and a failed read both end
      // in a log entry and an empty list. Pages never see this channel reject for either.
      try {
        return await listDelegatedAttention(host, ...threadIds(...ids));
      } catch (error) {
        host.log.dev('Delegated attention read failed:', error);
        return [];
      }
    });
  }

  #registerSideChatChannels(ipc: Ipc): void {
    const { host } = this;
    const { 'temporary-chats': chats } = host.units;
    // The ten arguments are positional, so their order is a contract with the page. This path does
    // not use #follow; agent:hasMessage will not wait for a side chat's message.
    ipc.handle(
      'agent:sendTemporaryPrompt',
      (_event, projectId, threadId, chatId, settings, text, attachments, references, context, messageId, shown) =>
        host.sendTemporaryPrompt({
          ...sideChatOf(projectId, threadId, chatId),
          settings: validateThreadSettings(settings),
          text: validatePrompt(text),
          attachments: validatePromptAttachments(attachments),
          references: validatePromptReferences(references ?? undefined),
          initialContext: given(context, validatePrompt),
          userMessageId: validateUserMessageId(messageId),
          displayText: given(shown, validatePrompt),
        }),
    );
    // A side chat is loaded, touched and closed by its own id alone; the other channels here also
    // need its project and thread.
    ipc.handle('agent:loadTemporaryConversation', async (_event, chatId) =>
      presentableMessages(await chats.loadTemporaryConversation(requireChatId(chatId))),
    );
    ipc.handle('agent:deleteTemporaryMessages', (_event, projectId, threadId, chatId, messageId, mode) => {
      // The three ids are checked first, then the message id and the mode, so the first complaint
      // names the earliest bad argument.
      const chat = sideChatOf(projectId, threadId, chatId);
      return chats.deleteTemporaryMessages(
        chat.projectId,
        chat.threadId,
        chat.chatId,
        validateMessageId(messageId),
        requireDeleteMode(mode),
      );
    });
    ipc.handle('agent:abortTemporaryChat', (_event, ...ids) => {
      const { projectId, threadId, chatId } = sideChatOf(...ids);
      return chats.abortTemporaryChat(projectId, threadId, chatId);
    });
    ipc.handle('agent:touchTemporaryChat', (_event, chatId) => chats.touchTemporaryChat(requireChatId(chatId)));
    ipc.handle('agent:closeTemporaryChat', (_event, chatId) => chats.closeTemporaryChat(requireChatId(chatId)));
    // Both channels run the same promotion and differ only in the mode, which is undefined for a
    // conversion and 'attached' for the other. Their names lack the agent: prefix of the rest.
    for (const [channel, mode] of [
      ['temporary-chat:convertToThread', undefined],
      ['temporary-chat:attachToThread', 'attached'],
    ] as const) {
      ipc.handle(channel, (_event, projectId, threadId, chatId, settings, title) => {
        const chat = sideChatOf(projectId, threadId, chatId);
        // The title may be left out; one that is given must be a string.
        const name = given(title, (text) => requireString(text, 'Thread title', true));
        return chats.promoteTemporaryChat(
          chat.projectId,
          chat.threadId,
          chat.chatId,
          validateThreadSettings(settings),
          name,
          mode,
        );
      });
    }
  }

  #registerProviderChannels(ipc: Ipc): void {
    const { host } = this;
    const { 'providers-catalog': catalog, 'providers-accounts': accounts } = host.units;
    ipc.handle('agent:listProviders', (_event, projectId, force) =>
      catalog.listProviders(validateEntityId(projectId, 'Project ID'), force === true),
    );
    ipc.handle('agent:listProviderSnapshot', (_event, projectId) =>
      catalog.listProviderSnapshot(validateEntityId(projectId, 'Project ID')),
    );
    ipc.handle('agent:refreshProviderCatalog', (_event, projectId, value) => {
      // Anything that is not an object counts as no options, so the refresh still runs. Boolean
      // converts the two flags, so 1 means true here, unlike the strict comparison in
      // agent:listProviders.
      const options = isRecord(value) ? value : {};
      return catalog.refreshProviderCatalog(validateEntityId(projectId, 'Project ID'), {
        ...optional(options, 'force', Boolean),
        ...optional(options, 'refreshModelCatalogs', Boolean),
      });
    });
    ipc.handle('agent:refreshAccountUsage', (_event, value) => {
      // Here the query itself has to be an object, though each of its fields may be left out.
      const query = assertRecord(value, 'Usage query');
      // Builds the check for one text field, 1 to 256 characters long, with the label that its
      // complaint will carry.
      const text = (label: string) => (field: unknown) => validateBoundedString(field, label, 1, 256);
      return refreshAccountUsage(host, {
        ...optional(query, 'harnessId', text('Harness ID')),
        ...optional(query, 'providerId', text('Provider ID')),
        ...optional(query, 'accountId', text('Account ID')),
        ...optional(query, 'vantleId', text('Vantle ID')),
        ...optional(query, 'projectId', (id) => validateEntityId(id, 'Project ID')),
        ...optional(query, 'threadId', (id) => validateEntityId(id, 'Thread ID')),
      });
    });
    ipc.handle('agent:activateBankedReset', (_event, ...ids) => activateBankedReset(host, ...threadIds(...ids)));
    // A harness without a status to report gives the page null.
    ipc.handle(
      'agent:getHarnessAuthStatus',
      async (_event, projectId, harnessId, accountId) =>
        (await accounts.getHarnessAuthStatus(
          validateEntityId(projectId, 'Project ID'),
          requireHarnessId(harnessId),
          accountIdOf(accountId),
        )) ?? null,
    );
    ipc.handle('agent:refreshModelContext', (_event, projectId, harnessId, providerId, modelId, accountId) => {
      // The project id is only checked; the lookup that follows does not depend on it.
      validateEntityId(projectId, 'Project ID');
      return this.#refreshModelContext(
        requireHarnessId(harnessId),
        validateBoundedString(providerId, 'Provider ID', 1, 128),
        validateBoundedString(modelId, 'Model ID', 1, 256),
        accountIdOf(accountId),
      );
    });
  }

  async #refreshModelContext(
    harnessId: string,
    providerId: string,
    modelId: string,
    accountId?: string,
  ): Promise<ModelContext | null> {
    // Only the provider named in the agent's record has context windows worth asking about. An
    // agent without a record, or without that field, gives undefined, which equals no provider id,
    // so the answer is null and no driver is fetched.
    if (agentRecord(harnessId)?.changesWindowsOf !== providerId) return null;
    const driver = await this.host.units['providers-accounts'].driverForAccount(harnessId, accountId);
    // If the driver has no modelContext, the optional call skips its arguments too and the working
    // directory is not looked up. That case and an empty answer both become null.
    return (await driver.modelContext?.(await discoveryWorkingDirectory(this.host), modelId)) ?? null;
  }
}

/**
 * Returns a tuple so that callers can spread it ahead of their other arguments. The secret
 * channels use it as well, so their complaints also speak of a question request.
 */
function questionIds(
  projectId: unknown,
  threadId: unknown,
  requestId: unknown,
): [projectId: string, threadId: string, requestId: string] {
  return [...threadIds(projectId, threadId), requireString(requestId, 'Question request ID')];
}

function sideChatOf(
  projectId: unknown,
  threadId: unknown,
  chatId: unknown,
): { projectId: string; threadId: string; chatId: string } {
  // An object with names, not a tuple, because agent:sendTemporaryPrompt spreads it straight into
  // its request.
  return {
    projectId: validateEntityId(projectId, 'Project ID'),
    threadId: validateEntityId(threadId, 'Thread ID'),
    chatId: requireChatId(chatId),
  };
}

function requireChatId(value: unknown): string {
  return validateEntityId(value, 'Temporary chat ID');
}

function requireDeleteMode(value: unknown): DeleteMode {
  // Comparing with === lets only the exact strings through; 'Down' or an array holding 'down' is
  // refused.
  const mode = DELETE_MODES.find((known) => known === value);
  if (!mode) throw new TypeError('Deletion mode is invalid');
  return mode;
}

function validateMessageLimit(value: unknown): number {
  // The type test comes first so that '5' is refused and not converted. isSafeInteger rules out
  // NaN, Infinity and 2.5, and the two bounds rule out 0 and 101 while 1 and 100 pass.
  if (typeof value !== 'number' || !Number.isSafeInteger(value) || value < 1 || value > 100) {
    throw new TypeError('Message limit must be an integer between 1 and 100');
  }
  return value;
}

function requireHarnessId(value: unknown): string {
  // A value that is not a string becomes empty and is refused by the next line. Trimming comes
  // before the length test, so ' pi ' is returned as 'pi' and outer spaces do not count towards
  // the 256.
  const id = typeof value === 'string' ? value.trim() : '';
  if (id === '' || id.length > 256) throw new TypeError('Harness ID is invalid');
  return id;
}

/**
 * An account left out stays undefined, which the callers pass on as no particular account; one
 * that is given must be a valid entity id.
 */
function accountIdOf(value: unknown): string | undefined {
  return given(value, (id) => validateEntityId(id, 'Account ID'));
}
