/*
 * Answers the 'receipt:read' channel. Registration builds one RunReceiptService from the
 * collaborators it is handed, and the handler closes over it, so every request shares that
 * instance. What a page sends arrives untyped and becomes a ReceiptRequest before the service sees
 * it.
 */
import { validateBoolean, validateEntityId } from '../../lib/validation.ts';
import type { Database } from '../database/database.ts';
import type { ScopeManager } from '../threads/scope-manager.ts';
import { createOwnWorkReader } from '../git/own-work.ts';
import type { ReceiptGit } from '../git/receipt-git.ts';
import {
  createChecksReader,
  type ReceiptRequest,
  RunBaseRecorder,
  type RunBaseStore,
  RunReceiptService,
} from '../git/run-receipt-service.ts';
import type { HandlerFunctions } from '../core/handler-context.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';

interface ReceiptHandlerContext {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  receiptGit: ReceiptGit;
  threadManager: RunBaseStore;
  database: Pick<Database, 'queryViaWorker'>;
  scopeManager: Pick<ScopeManager, 'getBoardViaWorker'>;
  resolveProjectPath: HandlerFunctions['resolveProjectPath'];
}

export function registerReceiptHandlers({
  ipc,
  receiptGit,
  threadManager,
  database,
  scopeManager,
  resolveProjectPath,
}: ReceiptHandlerContext): void {
  const receipts = new RunReceiptService({
    git: receiptGit,
    threads: threadManager,
    checks: createChecksReader(database),
    ownWork: createOwnWorkReader(database),
    bases: new RunBaseRecorder(threadManager),
    resolveRoot: resolveProjectPath,
    scopeBoard: (projectId) => scopeManager.getBoardViaWorker(projectId),
  });
  // The validator runs as the argument of read, so a bad ID throws before the service starts any
  // work.
  ipc.handle('receipt:read', (_event, ...args) => receipts.read(validateReceiptRequest(...args)));
}

function validateReceiptRequest(
  projectId?: unknown,
  threadId?: unknown,
  scopeBucketId?: unknown,
  refresh?: unknown,
): ReceiptRequest {
  // An absent or null scope ID leaves the key out altogether, because spreading false adds
  // nothing. A missing refresh counts as false, whereas any other value has to pass the boolean
  // check.
  return {
    projectId: validateEntityId(projectId, 'Project ID'),
    threadId: validateEntityId(threadId, 'Thread ID'),
    ...(scopeBucketId != null && { scopeBucketId: validateEntityId(scopeBucketId, 'Scope bucket ID') }),
    refresh: refresh == null ? false : validateBoolean(refresh, 'Refresh'),
  };
}
