/*
 * Connects the page channels for thread history, plans and checklists to their two engines. The
 * handlers hold no state: each checks or narrows what the page sent and passes it on, so the
 * engines get typed values. Both register functions take the same context object, and each uses
 * just its own engine.
 */
import { CHECKLIST_STATUSES, HISTORY_ROLES } from '../../lib/types/plan.ts';
import { assertEnum, requireString, validateEntityId } from '../../lib/validation.ts';
import type { HistoryEngine } from '../threads/history-engine.ts';
import type { PlanEngine } from '../threads/plan-engine.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { threadIds } from '../ipc/validation/fields.ts';

interface HistoryHandlerContext {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  historyEngine: HistoryEngine;
  planEngine: PlanEngine;
}

export function registerHistoryHandlers({ ipc, historyEngine }: HistoryHandlerContext): void {
  ipc.handle('history:append', (_event, project, thread, role, content, metadata) =>
    historyEngine.append(
      ...threadIds(project, thread),
      assertEnum(role, HISTORY_ROLES, 'History role'),
      requireString(content, 'History content', true),
      metadata,
    ),
  );
  // A limit that is not a number is dropped rather than refused, which leaves the choice to the
  // engine.
  ipc.handle('history:load', (_event, project, thread, limit) =>
    historyEngine.load(...threadIds(project, thread), typeof limit === 'number' ? limit : undefined),
  );
  // Without a string as project id, the search gets undefined in its place; unlike the query, a
  // wrong type here raises no error.
  ipc.handle('history:search', (_event, query, projectId, limit) =>
    historyEngine.search(
      requireString(query, 'Search query'),
      typeof projectId === 'string' ? projectId : undefined,
      typeof limit === 'number' ? limit : undefined,
    ),
  );
}

export function registerPlanHandlers({ ipc, planEngine }: HistoryHandlerContext): void {
  ipc.handle('plan:save', (_event, project, thread, content) =>
    planEngine.savePlan(...threadIds(project, thread), requireString(content, 'Plan', true)),
  );
  // Undefined from the engine becomes null, so a page has one value to test for when there is no
  // plan.
  ipc.handle('plan:get', (_event, ...ids) => planEngine.getPlan(...threadIds(...ids)) ?? null);
  ipc.handle('plan:approve', async (_event, ...ids) => (await planEngine.approvePlan(...threadIds(...ids))) ?? null);
  ipc.handle('checklist:generate', (_event, project, thread, plan) =>
    planEngine.generateChecklist(...threadIds(project, thread), requireString(plan, 'Plan', true)),
  );
  ipc.handle('checklist:get', (_event, ...ids) => planEngine.getChecklist(...threadIds(...ids)) ?? null);
  // Item and status must be valid or the call rejects, whereas evidence that is not a string is
  // left out.
  ipc.handle(
    'checklist:updateItem',
    async (_event, project, thread, item, status, evidence) =>
      (await planEngine.updateChecklistItem(
        ...threadIds(project, thread),
        validateEntityId(item, 'Checklist item ID'),
        assertEnum(status, CHECKLIST_STATUSES, 'Checklist status'),
        typeof evidence === 'string' ? evidence : undefined,
      )) ?? null,
  );
}
