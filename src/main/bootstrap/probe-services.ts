/*
 * Gives a probe control its hands on the chat engine: through the callbacks it reads threads,
 * sends prompts, and lists and answers open permissions and questions. Both kinds of cards are
 * worked out from the engine's maps at the moment of each call, so an answered request that the
 * engine has dropped is gone from the next list.
 */
import type { ChatEngine } from '../chat/chat-engine/chat-engine.ts';
import { installProbeControl, type ProbeControlHost } from '../diagnostics/probe-control.ts';
import type { ShutdownPipeline } from './shutdown.ts';

interface ProbeServiceOptions extends Pick<ProbeControlHost, 'configRoot' | 'transferToThisInstance'> {
  chatEngine: ChatEngine;
  pipeline: ShutdownPipeline;
}

/** Only in a launch that another program started to steer it. */
export function startProbeControl({ chatEngine, pipeline, ...options }: ProbeServiceOptions): void {
  // The map of questions is taken here once, so the engine has to keep using that same map; the
  // permissions are looked up on `state` at each call.
  const { state, pendingQuestions, threadManager } = chatEngine;
  const control = installProbeControl({
    ...options,
    getThread: (projectId, threadId) => threadManager.getThreadViaWorker(projectId, threadId),
    sendPrompt: (projectId, threadId, settings, text) => chatEngine.sendPrompt(projectId, threadId, settings, text),
    permissionCards: (projectId, threadId) =>
      [...state.pendingPermissions.values()]
        .filter(({ session }) => session.projectId === projectId && session.threadId === threadId)
        .map(({ request: { id, permission }, policy: { risk, reason } }) => ({
          requestId: id,
          permission,
          risk,
          reason,
        })),
    questionCards: (projectId, threadId) =>
      [...pendingQuestions.values()]
        .map(({ request }) => request)
        .filter((request) => request.projectId === projectId && request.threadId === threadId),
    allowOnce: (projectId, requestId) => chatEngine.replyPermission(projectId, requestId, 'once'),
    answerQuestion: (projectId, threadId, requestId, answers) =>
      chatEngine.answerQuestion(projectId, threadId, requestId, answers),
    moveSessionToNewHost: (projectId, threadId) => chatEngine.moveSessionToNewHost(projectId, threadId),
  });
  // Where no control was installed there is nothing to stop, and the pipeline gets no step.
  if (control) pipeline.add('before', 'probe control', () => control.stop());
}
