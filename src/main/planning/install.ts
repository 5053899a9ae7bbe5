import type { Core } from '../core/core.ts';
import type { FirstUse } from '../core/first-use.ts';
import type { Utilities } from '../agent-tools/install.ts';
import type { Memory } from '../memory/memory.ts';
import type { NotificationService } from '../notifications/notification-service.ts';
import { DRAFTS_FOLDER, HANDOFFS_FOLDER } from './coordinator/waiting-folders.ts';
import type { StartedPlanning } from './planning.ts';

/** Threads whose work an agent, a restart or the end of a turn goes on with, before any page asks for it. */
const HAS_WORK = `SELECT EXISTS (SELECT 1 FROM threads
  WHERE archived = 0 AND (engineering = 1 OR audit_state IS NOT NULL OR json_extract(settings, '$.loopMode') = 1
    OR (user_input_locked = 1 AND status NOT IN ('completed', 'failed', 'interrupted'))))
  OR EXISTS (SELECT 1 FROM agent_messages WHERE id >= 'pawn:' AND id < 'pawn;' AND completed_at IS NULL)
  OR EXISTS (SELECT 1 FROM brainstorm_workflow WHERE stage = 'drafting') AS found`;

/** From an idea to audited work: the documents, the Assignment and the audits of a thread. Loaded when one is first needed. */
export function installPlanning(
  core: Core,
  utilities: Utilities | undefined,
  memory: FirstUse<Memory> | undefined,
  notifications: Pick<NotificationService, 'notifyIndependentAudit'> | undefined,
): FirstUse<StartedPlanning> {
  // The list holds the channels that belong to planning, some as whole prefixes ending in a colon
  // and some as full names. The import sits inside the callback, so the modules are read when that
  // runs and not when this function does.
  const planning = core.atFirstUse(
    'planning',
    [
      'engineeringLifecycle:',
      'brainstorm:',
      'prd:',
      'spec:',
      'thread:dismissSpecReview',
      'assignment:',
      'agent:startAssignment',
      'agent:generateAssignmentDraft',
      'agent:retryAssignmentDraft',
      'agent:stopAssignment',
      'agent:resumeAssignment',
      'agent:reportWorkerToCoordinator',
      'agent:generateAudit',
      'agent:startFreshIndependentAudit',
      'agent:stopIndependentAudit',
      'agent:submitAssignmentAuditFeedback',
      'agent:submitAchievementAuditFeedback',
      'agent:returnAchievementAuditToOffer',
      'audit:',
      'prototypePreview:',
    ],
    async () => (await import('./planning.ts')).startPlanning(core, memory, notifications),
  );
  // An audit is offered by the audit engine and gets no input. The other operations go to the
  // artifacts, which check the thread and may put the writing off until the turn ends.
  utilities?.gateway.setExecutor('engineering', async (operation, input, context) => {
    const { artifacts, audits } = await planning.get();
    return operation === 'audit'
      ? audits.audit.offerAudit(context.projectId, context.threadId)
      : artifacts.create(operation, input, context);
  });
  utilities?.gateway.setExecutor('pawn', async (...call) => (await planning.get()).workers.pawns.run(...call));
  core.chatEngine.addUnits({
    misc: planning.standIn(({ audits }) => audits.loop, ['continueLoop']),
    'assignment-workers': {
      ...planning.standIn(
        ({ workers }) => workers,
        [
          'hasReportedThisTurn',
          'routeTaggedAssignmentWorkers',
          'workerAssignmentTurnDirective',
          'reconcileUnavailableAssignmentWorkers',
          'retryAssignmentWorkerInternal',
          'continuePawn',
          'resumeTransferredPawns',
        ],
      ),
      // Loaded by now if there are any.
      settlePawnsLeftBehind: async () => planning.loaded?.workers.settlePawnsLeftBehind(),
      // Without loaded planning this resolves to undefined and the next one answers false, so
      // neither question loads the engines.
      keepWork: async (threadId) => planning.loaded?.workers.keepWork(threadId),
      isBeingPrompted: (workerThreadId) => planning.loaded?.workers.isBeingPrompted(workerThreadId) ?? false,
    },
  });
  // For a thread the ids become the path, so project p1 and thread t1 remove `p1/t1.json` below
  // both folders. For a project its whole folder goes.
  for (const folder of [DRAFTS_FOLDER, HANDOFFS_FOLDER]) {
    core.hooks.threadDeleted.add((...ids) => core.storage.remove(`${folder}/${ids.join('/')}.json`));
    core.hooks.projectDeleted.add((projectId) => core.storage.remove(`${folder}/${projectId}`));
  }
  // The query is skipped once planning is loaded. Its id range is a prefix test, since ';'
  // directly follows ':' in ASCII: 'pawn:7' lies inside, 'pawn;' does not.
  const loadWorkflows = async (): Promise<void> => {
    if (!planning.loaded && core.database.get<{ found: number }>(HAS_WORK)?.found) await planning.get();
  };
  core.chatEngine.state.loadWorkflows = loadWorkflows;
  // Before the conversations that the last run left unfinished are taken up again.
  core.onStart('foundations', 'planning', loadWorkflows);
  return planning;
}
