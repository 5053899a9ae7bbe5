/*
 * Registers the IPC channels through which a page reads, selects, inherits, starts, completes,
 * resumes, retries and cancels the engineering stages of a thread. Handlers take page arguments as
 * unknown, turn them into checked ids and inputs, and hand them to the lifecycle engine, which
 * holds the stage state. The thread manager holds the rest: the `engineering` flag, the model
 * settings and the audit flag that can bar a selection. The engine is changed before the thread
 * record, so a refusal by the engine leaves flag and settings as they were.
 */
import type { AppConfig } from '../../../lib/types/app-config.ts';
import { type EngineeringLifecycleStage, STAGES_ARE_LOCAL } from '../../../lib/types/planning/lifecycle.ts';
import type { Thread, ThreadSettings } from '../../../lib/types/thread.ts';
import { validateEntityId } from '../../../lib/validation.ts';
import { isRemoteVantleId } from '../../../lib/vantles/vantle.ts';
import { isOrchestrationChildThread } from '../../../lib/workspace/thread-roles.ts';
import type { Core } from '../../core/core.ts';
import type { EngineeringLifecycleEngine } from '../../threads/engineering-lifecycle-engine.ts';
import {
  validateEngineeringLifecycleDecision,
  validateEngineeringLifecycleResumeToken,
  validateEngineeringLifecycleSelectionInput,
  validateEngineeringLifecycleStage,
} from '../../ipc/validation/lifecycle.ts';

export interface LifecycleHandlerContext extends Pick<Core, 'threadManager' | 'threadCreation' | 'waitForThreadReady'> {
  ipc: Pick<Core['ipc'], 'handle'>;
  storage: { getConfig(): Promise<Pick<AppConfig, 'agentDefaults'>> };
  lifecycle: EngineeringLifecycleEngine;
  /** Ends the thread's running turn, and an audit of its work. */
  stopTurn: (projectId: string, threadId: string) => Promise<void>;
}

/** How the user chooses a thread's engineering stages, starts them and answers at their gates. */
export function registerEngineeringLifecycleHandlers(context: LifecycleHandlerContext): void {
  const { ipc, threadManager, threadCreation, waitForThreadReady, storage, lifecycle, stopTurn } = context;
  // Nothing in these handlers sets the flag back to false. A thread whose stages were later
  // cleared or cancelled still counts as engineering, and `whatSiblingsInherit` reads it that way.
  const markEngineering = (projectId: string, threadId: string) =>
    threadManager.updateThread(projectId, threadId, { engineering: true });

  // Writes the whole merged settings object, not just the changed keys. A thread that is gone or
  // has no settings is passed over without an error.
  const applyRoleDefaults = async (projectId: string, threadId: string): Promise<void> => {
    const settings = (await threadManager.getThread(projectId, threadId))?.settings;
    if (!settings) return;
    const { agentDefaults } = await storage.getConfig();
    await threadManager.updateSettings(projectId, threadId, settingsForRoles(settings, agentDefaults));
  };

  // Null stands both for a thread that is not there and for one without lifecycle state; the page
  // cannot tell the two apart.
  ipc.handle('engineeringLifecycle:get', async (_event, project, thread) => {
    const projectId = validateEntityId(project, 'Project ID');
    const threadId = validateEntityId(thread, 'Thread ID');
    await threadCreation.awaitReady(threadId);
    if (!(await threadManager.getThread(projectId, threadId))) return null;
    return lifecycle.get(projectId, threadId) ?? null;
  });

  ipc.handle('engineeringLifecycle:select', async (_event, project, thread, selection) => {
    const { projectId, threadId } = await waitForThreadReady(project, thread);
    const { stages } = validateEngineeringLifecycleSelectionInput(selection);
    const { independentAudit, settings } = (await threadManager.getThread(projectId, threadId)) ?? {};
    // An empty selection passes even under the independent audit, so stages can still be cleared
    // there.
    if (stages.length > 0 && independentAudit) {
      throw new Error(
        'Engineering modes are locked while the independent audit is enabled. Fork the thread to use them.',
      );
    }
    // A remote thread may keep or drop stages but not gain any. With `spec` known, choosing `spec`
    // again or nothing passes, while `spec` and `assignment` together throw, because `assignment`
    // is new.
    const known = lifecycle.get(projectId, threadId)?.selectedStages ?? [];
    if (isRemoteVantleId(settings?.vantleId) && stages.some((stage) => !known.includes(stage)))
      throw new Error(STAGES_ARE_LOCAL);
    // Must be read before `select`, which can itself make the lifecycle active. Role defaults are
    // applied only on the way from inactive to active, so changing the stages later does not
    // overwrite a model picked in the meantime.
    const wasActive = lifecycle.isActive(projectId, threadId);
    const state = lifecycle.select(projectId, threadId, { stages });
    // Clearing the stages ends here, so an ordinary thread is not marked as engineering by
    // choosing nothing.
    if (state.selection === 'none') return state;
    await markEngineering(projectId, threadId);
    if (!wasActive) await applyRoleDefaults(projectId, threadId);
    return state;
  });

  ipc.handle('engineeringLifecycle:inherit', async (_event, project, source, destination, stagedSelection) => {
    const { projectId, threadId: sourceId } = await waitForThreadReady(
      project,
      source,
      'Project ID',
      'Source thread ID',
    );
    // Both threads are looked up under the same project id, the one already checked for the
    // source.
    const { threadId } = await waitForThreadReady(projectId, destination, 'Project ID', 'Destination thread ID');
    const thread = await threadManager.getThread(projectId, sourceId);
    // Null tells the page that nothing was passed on. It is an ordinary outcome here, not an
    // error.
    if (!thread || thread.independentAudit || isOrchestrationChildThread(thread)) return null;
    // A missing selection and an empty one differ: undefined falls back to the source's stored
    // stages, while an empty list means the page has deselected them all.
    const staged =
      stagedSelection === undefined || stagedSelection === null
        ? undefined
        : validateEngineeringLifecycleSelectionInput(stagedSelection).stages;
    const passedOn = whatSiblingsInherit(thread, lifecycle, staged);
    // These are the destination's settings; `thread` above is the source. A remote destination
    // takes over nothing.
    const { settings } = (await threadManager.getThread(projectId, threadId)) ?? {};
    if (!passedOn || isRemoteVantleId(settings?.vantleId)) return null;
    const state = lifecycle.inherit(projectId, threadId, passedOn);
    await markEngineering(projectId, threadId);
    // A source that was started but has no stages left passes on only its start, so the
    // destination is marked as engineering and keeps its own model.
    if (state.selection !== 'none') await applyRoleDefaults(projectId, threadId);
    // Read again so that the page gets the record with the new flag and settings.
    return (await threadManager.getThread(projectId, threadId)) ?? null;
  });

  ipc.handle('engineeringLifecycle:start', async (_event, project, thread, requested) => {
    const { projectId, threadId } = await waitForThreadReady(project, thread);
    const stage =
      requested === undefined || requested === null ? undefined : validateEngineeringLifecycleStage(requested);
    // A repeated start comes back as `idempotent` and does not run the stage a second time, except
    // for the two stages that are talked over first.
    const step = lifecycle.start(projectId, threadId, stage);
    await markEngineering(projectId, threadId);
    // What was talked over is written once the user wants it.
    const isTalkedOver =
      (stage === 'spec' || stage === 'assignment') && step.state.activeStage === stage && !step.state.humanGate;
    // Without a name the stage begins with what the user says next.
    if (stage && (!step.idempotent || isTalkedOver)) void lifecycle.stageWaits.run(projectId, threadId, stage);
    // The stage's run is not awaited, so the page has its answer while the stage is still at work.
    return step;
  });

  ipc.handle('engineeringLifecycle:complete', async (_event, project, thread, stage) => {
    const { projectId, threadId } = await waitForThreadReady(project, thread);
    return lifecycle.completeStage(projectId, threadId, validateEngineeringLifecycleStage(stage));
  });

  ipc.handle('engineeringLifecycle:resume', async (_event, project, thread, token, decision) => {
    const { projectId, threadId } = await waitForThreadReady(project, thread);
    return lifecycle.resume(
      projectId,
      threadId,
      validateEngineeringLifecycleResumeToken(token),
      validateEngineeringLifecycleDecision(decision),
    );
  });

  ipc.handle('engineeringLifecycle:retry', async (_event, project, thread, token) => {
    const { projectId, threadId } = await waitForThreadReady(project, thread);
    return lifecycle.retry(projectId, threadId, validateEngineeringLifecycleResumeToken(token));
  });

  ipc.handle('engineeringLifecycle:cancel', async (_event, project, thread, confirmed) => {
    // Only the literal `true` will do; 1 or 'true' is refused, and that before the thread is
    // touched.
    if (confirmed !== true) throw new TypeError('Engineering lifecycle cancellation requires confirmation');
    const { projectId, threadId } = await waitForThreadReady(project, thread);
    // Taken before `cancel`, because the test at the end asks what was going on until then.
    const before = lifecycle.get(projectId, threadId);
    const cancelled = lifecycle.cancel(projectId, threadId);
    // An Achievement would go on with the end of the next turn.
    const { settings, achievementGoal } = (await threadManager.getThread(projectId, threadId)) ?? {};
    // Loop mode and goal are cleared before the turn is stopped; otherwise the end of that turn
    // could still find them set.
    if (settings?.loopMode) await threadManager.updateSettings(projectId, threadId, { ...settings, loopMode: false });
    if (achievementGoal) await threadManager.updateThread(projectId, threadId, { achievementGoal: null });
    // A thread that had no stage, gate or selection keeps its running turn.
    if (before && (before.activeStage || before.humanGate || before.selection !== 'none'))
      await stopTurn(projectId, threadId);
    return cancelled;
  });
}

/** The Sr. Engineer's model takes the place of the thread's own, and the Auditor's that of its auditor. */
function settingsForRoles(
  settings: ThreadSettings,
  { syncFromThreadChanges, seniorEngineer, auditor }: AppConfig['agentDefaults'],
) {
  // The old auditor is dropped in every case, so the result has a `loopAuditor` only when the
  // defaults name one.
  const { loopAuditor: _formerAuditor, ...own } = settings;
  // What belongs to another model must not be left beside the new one.
  const { accountId: _account, inferenceMode: _inference, contextWindow: _window, ...apart } = own;
  // What was only chosen last, perhaps in another thread, is no choice for this one.
  const isMeant = seniorEngineer && !syncFromThreadChanges;
  // Later spreads win, so the senior engineer's fields replace the thread's. When the defaults
  // follow thread changes, the thread keeps its own model together with its account, inference
  // mode and context window.
  return { ...(isMeant ? { ...apart, ...seniorEngineer } : own), ...(auditor && { loopAuditor: auditor }) };
}

/** The source's stages, or those its page has chosen and not sent yet. Undefined when the sibling begins as an ordinary thread. */
function whatSiblingsInherit(
  { projectId, id, engineering }: Thread,
  lifecycle: EngineeringLifecycleEngine,
  staged: EngineeringLifecycleStage[] | undefined,
): { stages: EngineeringLifecycleStage[]; startedAt?: number } | undefined {
  const state = lifecycle.get(projectId, id);
  const stored = state && state.selection !== 'none' ? state.selectedStages : [];
  const startedAt = state?.startedAt;
  // Any one sign of engineering work is enough to go on: the flag, a start, stored stages or
  // staged ones.
  if (!engineering && startedAt === undefined && stored.length === 0 && !staged?.length) return undefined;
  // An empty staged list wins over the stored stages, since `??` passes over undefined only.
  // Stored `spec` with staged `[]` gives no stages.
  const stages = staged ?? stored;
  if (stages.length > 0) return { stages };
  // Without stages only the start is handed on. A source that is merely flagged, with neither
  // stages nor a start, yields undefined like an ordinary thread.
  return startedAt === undefined ? undefined : { stages, startedAt };
}
