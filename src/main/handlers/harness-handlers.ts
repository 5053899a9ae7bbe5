/*
 * Lets pages list a thread's agent commands and restart a harness runtime, checking ids before the
 * chat engine's units get them.
 */
import { isRecord } from '../../lib/validation.ts';
import type { ChatEngine } from '../chat/chat-engine/chat-engine.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { threadIds } from '../ipc/validation/fields.ts';

interface HarnessHandlerContext {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  chatEngine: Pick<ChatEngine, 'units'>;
}

/** What pages ask of a harness itself, beside its turns. */
export function registerHarnessHandlers({ ipc, chatEngine }: HarnessHandlerContext): void {
  const { 'runtime-agents': agents, 'providers-harness': harnesses } = chatEngine.units;

  // The harness is optional here: an empty or absent id is passed on as undefined, while any other
  // must pass requireHarnessId.
  ipc.handle('agent:listCommands', (_event, projectId, threadId, harnessId) =>
    agents.listCommands(
      ...threadIds(projectId, threadId),
      harnessId ? harnesses.requireHarnessId(harnessId) : undefined,
    ),
  );
  // Force needs exactly true; 1 or "true" counts as false.
  ipc.handle('agent:restartHarnessRuntime', (_event, harnessId, options) =>
    harnesses.restartHarnessRuntime(harnesses.requireHarnessId(harnessId), {
      force: isRecord(options) && options.force === true,
    }),
  );
}
