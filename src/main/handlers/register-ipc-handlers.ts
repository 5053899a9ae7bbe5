/*
 * Connects all IPC handler families to the app by calling their register functions in list order
 * with one shared context object. The type of that context is computed from the list itself, so
 * adding a family also adds its collaborators to what the caller must supply.
 */
import { registerAttachmentHandlers } from './attachment-handlers.ts';
import { registerCheckpointHandlers } from './checkpoint-handlers.ts';
import { registerConfigHandlers } from './config-handlers.ts';
import { registerEditorHandlers } from './editor-handlers.ts';
import { registerFileHandlers } from './file-handlers.ts';
import { registerNotesHandlers } from './note-handlers.ts';
import { registerOrchestrationHandlers } from './orchestration-handlers.ts';
import { registerProjectFileHandlers } from './project-file-handlers.ts';
import { registerProjectHandlers } from './project-handlers.ts';
import { registerReceiptHandlers } from './receipt-handlers.ts';
import { registerScopeHandlers } from './scope-handlers.ts';
import { registerScopeWorktreeHandlers } from './scope-worktree-handlers.ts';
import { registerSystemHandlers } from './system-handlers.ts';
import { registerThreadHandlers } from './thread-handlers.ts';
import { registerThreadHydrationHandlers } from './thread-hydration-handlers.ts';
import { registerThreadStreamHandlers } from './thread-stream-handlers.ts';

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
  registerOrchestrationHandlers,
] as const;

/**
 * Turns a union into an intersection. The first conditional spreads over the union and puts each
 * member in a parameter position; inferring one type for all those parameters then has to satisfy
 * every one. So { ipc } | { shell } becomes { ipc } & { shell }.
 */
type Joined<Context> = (Context extends unknown ? (context: Context) => void : never) extends (
  context: infer All,
) => void
  ? All
  : never;

/**
 * Indexing the constant tuple by number gives the union of the register functions, and their first
 * parameters form the union that Joined merges.
 */
type HandlerContext = Joined<Parameters<(typeof HANDLER_FAMILIES)[number]>[0]>;

/** Serves the channels of every domain; runs once, while the app starts. */
export function registerIpcHandlers(context: HandlerContext): void {
  for (const register of HANDLER_FAMILIES) register(context);
}
