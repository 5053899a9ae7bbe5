/*
 * Registers two things with the core. The diagnostic report's service and handlers are imported
 * and wired up at first use, so that start-up does not pay for them. Two upkeep tasks run at
 * start: one removes old logs, the other offers the app's chat functions to the probe control as
 * small closures over the chat engine, and has the control stopped before the app quits.
 */
import type { Core } from '../core/core.ts';
import type { AuxiliaryUsage } from '../memory/auxiliary-usage.ts';
import { installProbeControl } from './probe-control.ts';
import { moveSessionToNewHost } from '../chat/chat-engine/sessions/session-status.ts';

/** The report that a user sends when something is wrong, and the steering of the app by another program. */
export function installDiagnostics(core: Core, usage: AuxiliaryUsage | undefined): void {
  const { ipc, shell, database, configRoot } = core;
  core.atFirstUse('diagnostics', ['diagnostics:'], async () => {
    const { DiagnosticsService } = await import('./diagnostics-service.ts');
    const { registerDiagnosticsHandlers } = await import('./diagnostics-handlers.ts');
    // Without a usage source the getter is undefined too; with one it is a function, so the
    // figures are read when it is called and not once here.
    registerDiagnosticsHandlers({
      ipc,
      shell,
      diagnostics: new DiagnosticsService(database, {
        configRoot,
        auxiliaryUsage: usage && (() => usage.auxiliaryUsageByFeature()),
      }),
    });
  });
  core.onStart('upkeep', 'old logs', async () => (await import('./log-reader.ts')).removeOldLogs(configRoot));
  core.onStart('upkeep', 'probe control', () => startProbeControl(core));
}

/** Only in a launch that another program started to steer it. */
function startProbeControl({ chatEngine, configRoot, transferToThisInstance, onQuit }: Core): void {
  const { state, pendingQuestions, threadManager } = chatEngine;
  const control = installProbeControl({
    configRoot,
    transferToThisInstance,
    getThread: (projectId, threadId) => threadManager.getThreadViaWorker(projectId, threadId),
    sendPrompt: (projectId, threadId, settings, text) => chatEngine.sendPrompt(projectId, threadId, settings, text),
    // The pending permissions of all sessions share one map, so both ids must match; each hit is
    // flattened to the four fields that a card carries.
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
      chatEngine.units['questions-ask'].answerQuestion(projectId, threadId, requestId, answers),
    readHosts: async () => (await import('../drivers/pi/hosts/pi-hosts.ts')).readPiHosts(),
    moveSessionToNewHost: (projectId, threadId) => moveSessionToNewHost(chatEngine, projectId, threadId),
  });
  // An ordinary launch gets null here, and then no quit hook is added.
  if (control) onQuit('before', 'probe control', () => control.stop());
}
