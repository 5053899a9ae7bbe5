import { registerAttachmentHandlers } from './handlers/attachment-handlers.ts';
import { registerCheckpointHandlers } from './handlers/checkpoint-handlers.ts';
import { registerConfigHandlers } from './handlers/config-handlers.ts';
import { registerEditorHandlers } from './handlers/editor-handlers.ts';
import { registerFileHandlers } from './handlers/file-handlers.ts';
import { registerHistoryHandlers, registerPlanHandlers } from './handlers/history-handlers.ts';
import { registerNotesHandlers } from './handlers/note-handlers.ts';
import { registerOrchestrationHandlers } from './handlers/orchestration-handlers.ts';
import { registerProjectFileHandlers } from './handlers/project-file-handlers.ts';
import { registerProjectHandlers } from './handlers/project-handlers.ts';
import { registerReceiptHandlers } from './handlers/receipt-handlers.ts';
import { registerScopeHandlers } from './handlers/scope-handlers.ts';
import { registerScopeWorktreeHandlers } from './handlers/scope-worktree-handlers.ts';
import { registerSystemHandlers } from './handlers/system-handlers.ts';
import { registerThreadHandlers } from './handlers/thread-handlers.ts';
import { registerThreadHydrationHandlers } from './handlers/thread-hydration-handlers.ts';
import { registerThreadStreamHandlers } from './handlers/thread-stream-handlers.ts';

/** In the order of registration. Each family names the collaborators it uses; the context holds what any of them names. */
const HANDLER_FAMILIES = [
  registerConfigHandlers,
  registerProjectHandlers,
  registerScopeHandlers,
  registerScopeWorktreeHandlers,
  registerSystemHandlers,
  registerFileHandlers,
  registerProjectFileHandlers,
  registerAttachmentHandlers,
  registerThreadHydrationHandlers,
  registerThreadHandlers,
  registerThreadStreamHandlers,
  registerCheckpointHandlers,
  registerEditorHandlers,
  registerReceiptHandlers,
  registerNotesHandlers,
  registerHistoryHandlers,
  registerPlanHandlers,
  registerOrchestrationHandlers,
] as const;

type Joined<Context> = (Context extends unknown ? (context: Context) => void : never) extends (
  context: infer All,
) => void
  ? All
  : never;

type HandlerContext = Joined<Parameters<(typeof HANDLER_FAMILIES)[number]>[0]>;

/** Serves the channels of every domain; runs once, while the app starts. */
export function registerIpcHandlers(context: HandlerContext): void {
  for (const register of HANDLER_FAMILIES) register(context);
}
