import { basename } from 'node:path';
import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import { validateThreadSettings } from '../../../ipc/validation/thread-input.ts';
import type { ChatEngine } from '../chat-engine.ts';
import {
  type ContinuationRequest,
  continuationRequestPrompt,
  CUT_OFF,
  pendingContinuationRequest,
  unansweredRequests,
} from '../prompts/continuation-request.ts';
import { isCall } from './chat-engine-turns-steer.ts';
import { lastStop } from './stops.ts';
import { isAgentsWork } from './turn-boundaries.ts';
import { type PromptOptions, TurnUnderWayError } from './turn-preparation.ts';

/**
 * Goes on with the thread's work: an ordinary turn that relays everything the user still has no answer to. `since` is the last
 * stop as that was decided: to read the conversation takes a while, in which the user may stop the thread.
 */
export async function sendContinuation(
  host: ChatEngine,
  thread: Thread,
  nudge = 'Continue',
  {
    specAction,
    onlyAtRest,
    since = lastStop(host, thread.id),
  }: Pick<PromptOptions, 'specAction' | 'onlyAtRest' | 'since'> = {},
): Promise<void> {
  const { projectId, id, settings } = thread;
  if (!settings) throw new Error(`Thread settings are unavailable: ${id}`);
  await host.units['turns-steer'].tellWaiting(thread, async (waiting, stored) => {
    const request = await host.units.turns.continuationTurnRequest(projectId, id, nudge, waiting);
    await host.sendInternalPrompt(projectId, id, validateThreadSettings(settings), request.text, {
      ...wentWith(request),
      specAction,
      onlyAtRest,
      since,
      contract: host.state.answerContracts.get(id),
      ...(waiting.length > 0 && { stored }),
    });
  });
}

/**
 * A command that failed before anything came of it is called once more: among the words of a continuation it would be none.
 * False when the newest words called none.
 */
export async function callAgain(host: ChatEngine, { projectId, id, settings = {} }: Thread): Promise<boolean> {
  const { messages } = await host.threadManager.loadMessagePage(projectId, id, undefined, 2);
  const call = messages.findLast((message) => message.role === 'user' || isAgentsWork(message));
  const request = pendingContinuationRequest(call ? [call] : []);
  if (!request || !isCall(call)) return false;
  await host.sendPrompt(projectId, id, settings, request.text, {
    ...wentWith(request),
    userMessageId: call?.id,
    since: lastStop(host, id),
  });
  return true;
}

/**
 * What the user said to the thread themselves, and the end of the app cut off. Whoever drives the thread has its agent go on, and
 * knows nothing of that. What they had added goes with it. False when there is none.
 */
export const askAgain = (host: ChatEngine, thread: Thread): Promise<boolean> =>
  host.units['turns-steer'].tellWaiting(thread, (...waiting) => askWith(host, thread, ...waiting));

async function askWith(
  host: ChatEngine,
  { projectId, id, settings = {} }: Thread,
  waiting: readonly AgentMessage[],
  stored: () => Promise<void>,
): Promise<boolean> {
  const messages = await host.threadManager.loadMessageRecords(projectId, id);
  const cut = messages.findLastIndex(({ error }) => CUT_OFF.includes(error));
  const asked = unansweredRequests(messages.slice(0, cut + 1));
  const own = asked.findLast(({ transportOrigin }) => transportOrigin === 'user');
  const added = waiting.map(({ unread: _unread, ...message }) => message);
  const request = own && pendingContinuationRequest([...asked, ...added]);
  if (!request) return false;
  const text = continuationRequestPrompt(request);
  const options = { ...wentWith(request), since: lastStop(host, id), ...(waiting.length > 0 && { stored }) };
  try {
    // It belongs to work that had begun, so a busy machine doesn't hold it back.
    await host.units['turns-send-prompt'].sendPrompt(projectId, id, settings, text, {
      ...options,
      userMessageId: (waiting.at(-1) ?? own).id,
      onlyAtRest: true,
      isTry: true,
    });
  } catch (error) {
    if (!(error instanceof TurnUnderWayError)) throw error;
    await host.sendInternalPrompt(projectId, id, settings, text, options);
  }
  return true;
}

function wentWith({ attachments, references, projectReferences }: ContinuationRequest): PromptOptions {
  return {
    attachments,
    promptReferences: references?.map((reference, index) => ({ id: `reference-${index}`, ...reference })),
    projectReferences: projectReferences?.map(({ path, kind = 'file' }) => ({
      id: path,
      name: basename(path),
      path,
      kind,
    })),
  };
}
