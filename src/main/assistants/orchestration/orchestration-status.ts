/*
 * Tells a conversation how the threads fare that it has set to work. Without a thread id the
 * answer is a short list from the ledger; with one it holds that thread's standing, model, last
 * result and open requests. Both derive status through the same function, which reports the state
 * of the work and not merely that of the last turn. The lookup by id also serves the code that
 * continues a thread.
 */
import type { DelegatedAttention } from '../../../lib/types/delegated-attention.ts';
import type { Thread } from '../../../lib/types/thread.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { LOCAL_VANTLE_ID } from '../../../lib/vantles/vantle.ts';
import { brokeOff, endOfWork, isBetweenTurns, isStalled, worksOn } from '../../../lib/workspace/thread-needs.ts';
import { isThreadBusyStatus, type ThreadStatus } from '../../../lib/workspace/thread-status.ts';
import { attentionOf } from '../../chat/delegated-attention-service.ts';
import type { ToolContext } from '../../utilities/utility-orchestration-service/gateway-executors.ts';
import { lastAssistantText } from '../delegations/delegation-reports.ts';
import { givenText, type OrchestrationServices, requiredText, vantleNamed } from './orchestration-services.ts';

/**
 * Sent along with the list, so that the agent adds to a thread it already has instead of starting
 * another for the same work.
 */
const CONTINUE_THESE =
  'Pass one of these threadIds to tdl_orchestrate_continue to send a follow-up or change its model, thinking level, harness or permission level. Never dispatch a new thread to add to work already listed here.';

/** How the threads fare that the conversation started, or one thread. */
export async function readStatus(
  services: OrchestrationServices,
  input: UnknownRecord,
  { projectId, threadId }: ToolContext,
): Promise<UnknownRecord> {
  // Read even when one thread is named, because the list also decides whether that thread's open
  // requests are shown.
  const dispatched = await services.ledger.listByInitiator(projectId, threadId);
  if (!givenText(input, 'threadId'))
    return { count: dispatched.length, threads: dispatched.map(listed), note: CONTINUE_THESE };
  // Looks among the threads at large, not just the dispatched ones, so a conversation can read the
  // standing of a thread that it did not start.
  const thread = await requireNamedThread(services, input);
  const { chatEngine, listVantles } = services;
  const standing = standingOf(thread);
  // Only who set the thread to work may answer for the user there.
  const waitsFor = dispatched.some(({ id }) => id === thread.id) ? attentionOf(chatEngine, thread).map(described) : [];
  // Messages are loaded only once the work has stopped, so a running thread has no result field.
  // Requests are left out when there are none.
  return {
    threadId: thread.id,
    projectId: thread.projectId,
    title: thread.title,
    ...standing,
    vantle: await vantleNamed(listVantles, thread.settings?.vantleId),
    model: modelOf(thread),
    ...(!standing.running && {
      result: lastAssistantText(await chatEngine.threadManager.loadMessages(thread.projectId, thread.id)),
    }),
    ...(waitsFor.length > 0 && { waitsFor }),
  };
}

/**
 * The thread id alone finds the thread. A project id is optional and serves as a cross-check: if
 * it names another project, the call fails instead of quietly using the thread.
 */
export async function requireNamedThread(
  { chatEngine }: Pick<OrchestrationServices, 'chatEngine'>,
  input: UnknownRecord,
): Promise<Thread> {
  const threadId = requiredText(input, 'threadId');
  const projectId = givenText(input, 'projectId');
  const thread = chatEngine.threadManager.findThread(threadId);
  if (!thread)
    throw new Error(
      `No thread "${threadId}". Read tdl_orchestrate_status with no threadId to list the threads this conversation dispatched.`,
    );
  if (projectId && thread.projectId !== projectId)
    throw new Error(`Thread "${threadId}" is not in project "${projectId}".`);
  return thread;
}

/** A lead whose workers are at it has only ended a turn, and one that nobody goes on with has come to rest before its work was done. */
function standingOf(thread: Thread): { status: ThreadStatus; running: boolean; error?: string | undefined } {
  // What its agent asks since its work is done is no part of it.
  const ended = isBetweenTurns(thread) ? endOfWork(thread) : thread.status;
  // Order matters. A thread whose turn completed while its workers go on reads "executing". Only
  // when no work goes on can a stalled one read "interrupted", and otherwise the status from above
  // stands. The stall check sees the thread with its stored status, not the replaced one.
  const status = worksOn({ ...thread, status: ended }) ? 'executing' : isStalled(thread) ? 'interrupted' : ended;
  // One that the user stopped may still hold the reason of an earlier failure.
  const hasFailed = status === 'failed' || brokeOff(thread);
  // Running follows from the derived status, so a lead that waits for its workers counts as
  // running although its own turn is over. The stored error is passed on only for a failure or a
  // break-off.
  return { status, running: isThreadBusyStatus(status), ...(hasFailed && { error: thread.lastError }) };
}

/**
 * Gaps are filled so that the reader need not know the defaults: no inference mode reads "normal",
 * and no machine reads as the local one. A thread without settings gets null instead of an object
 * of blanks.
 */
function listed(thread: Thread): UnknownRecord {
  const { id: threadId, projectId, title, assistantId, settings } = thread;
  const { harnessId, providerId, modelId, thinkingLevel, inferenceMode = 'normal', permissionLevel } = settings ?? {};
  return {
    threadId,
    projectId,
    title,
    ...standingOf(thread),
    assistantId,
    settings: settings
      ? {
          harnessId,
          providerId,
          modelId,
          thinkingLevel,
          inferenceMode,
          permissionLevel,
          vantleId: settings.vantleId ?? LOCAL_VANTLE_ID,
        }
      : null,
  };
}

/**
 * Names the account too, which the list leaves out.
 */
function modelOf({ settings }: Thread): UnknownRecord | null {
  if (!settings) return null;
  const {
    harnessId,
    providerId,
    modelId,
    thinkingLevel,
    inferenceMode = 'normal',
    accountId,
    permissionLevel,
  } = settings;
  return { harnessId, providerId, modelId, thinkingLevel, inferenceMode, accountId, permissionLevel };
}

/** What tdl_orchestrate_answer takes. Nothing that the user has typed into a card is among it. */
function described(attention: DelegatedAttention): UnknownRecord {
  const { kind, requestId } = attention;
  // Handled first because a retry carries its own fields in place of a request id.
  if (attention.kind === 'retry') return { kind, ...attention.retry };
  if (attention.kind === 'permission') {
    const { permission, patterns, policy } = attention.permission;
    return { kind, requestId, permission, patterns, reason: policy?.reason };
  }
  // What remains is a question or a request for secrets, and both keep their entries in the same
  // place.
  const { questions } = attention.question;
  // Tells which secrets are wanted and under which environment variable, without any value.
  if (attention.kind === 'secret')
    return {
      kind,
      requestId,
      secrets: questions.map(({ secretId, prompt, secretEnvironmentVariable }) => ({
        secretId,
        title: prompt,
        environmentVariable: secretEnvironmentVariable,
      })),
    };
  // When there are rich options their labels stand in for the plain ones, so the agent sees a
  // simple list of choices either way.
  return {
    kind,
    requestId,
    questions: questions.map(({ prompt, description, options, richOptions, multiple, custom }) => ({
      prompt,
      description,
      options: richOptions?.map(({ label }) => label) ?? options,
      multiple,
      custom,
    })),
  };
}
