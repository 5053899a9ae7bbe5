import { basename } from 'node:path';
import type { Thread } from '../../../../lib/types/thread.ts';
import { validateThreadSettings } from '../../../ipc/validation/thread-input.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { type ContinuationRequest, pendingContinuationRequest } from '../prompts/continuation-request.ts';
import { isCall } from './chat-engine-turns-steer.ts';
import { lastStop } from './stops.ts';
import { isAgentsWork } from './turn-boundaries.ts';
import type { PromptOptions } from './turn-preparation.ts';

/** Goes on with the thread's work: an ordinary turn that relays everything the user still has no answer to. */
export async function sendContinuation(
  host: ChatEngine,
  { projectId, id, settings }: Thread,
  nudge = 'Continue',
  { specAction, onlyAtRest }: Pick<PromptOptions, 'specAction' | 'onlyAtRest'> = {},
): Promise<void> {
  if (!settings) throw new Error(`Thread settings are unavailable: ${id}`);
  const request = await host.units.turns.continuationTurnRequest(projectId, id, nudge);
  await host.sendInternalPrompt(projectId, id, validateThreadSettings(settings), request.text, {
    ...wentWith(request),
    specAction,
    onlyAtRest,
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

function wentWith({ attachments, references, projectReferences }: ContinuationRequest): PromptOptions {
  return {
    attachments,
    promptReferences: references,
    projectReferences: projectReferences?.map(({ path, kind = 'file' }) => ({
      id: path,
      name: basename(path),
      path,
      kind,
    })),
  };
}
