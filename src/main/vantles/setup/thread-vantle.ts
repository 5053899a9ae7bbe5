import { errorText } from '../../../lib/error-text.ts';
import { STAGES_ARE_LOCAL } from '../../../lib/types/planning/lifecycle.ts';
import type { Thread } from '../../../lib/types/thread.ts';
import { untoldRefusal, VANTLE_RUN_MISSING } from '../../../lib/vantles/service-refusals.ts';
import { isRemoteVantleId } from '../../../lib/vantles/vantle.ts';
import { staysWithTurn } from '../../../lib/workspace/thread-needs.ts';
import type { ThreadManager } from '../../threads/thread-manager.ts';
import { threadIds } from '../../ipc/validation/fields.ts';
import { validateEntityId } from '../../../lib/validation.ts';
import type { VantleService } from '../client/vantle-service.ts';
import { VANTLE_MISSING, type VantleRegistry } from '../registry/vantle-registry.ts';

const MAX_PATH = 4_096;

/** What is known of a thread's latest run on a Vantle. */
interface LatestRun {
  vantleId: string;
  vantleLabel: string;
  runId: string;
  finished: boolean;
}

export interface ThreadRuns {
  read(thread: { projectId: string; threadId: string }): Promise<LatestRun | undefined>;
  /** Ends the run for this computer, whatever it still does there. */
  abandon(thread: Thread): Promise<void>;
}

interface SelectionParts {
  threads: Pick<ThreadManager, 'getThread' | 'clearSessionId' | 'updateSettings'>;
  registry: Pick<VantleRegistry, 'require'>;
  service: Pick<VantleService, 'events' | 'warm'>;
  runs: ThreadRuns;
  /** Whether stages are chosen for the thread, or its Achievement goes on. */
  hasStages(thread: Thread): boolean;
}

/** Moves a thread to a machine, where its next turn begins a conversation of its own. */
export async function selectThreadVantle(
  { threads, registry, service, runs, hasStages }: SelectionParts,
  project: unknown,
  thread: unknown,
  vantle: unknown,
  workspacePath?: unknown,
  untold?: unknown,
): Promise<Thread> {
  const [projectId, threadId] = threadIds(project, thread);
  const vantleId = validateEntityId(vantle, 'Vantle ID');
  const given = workspacePath ?? '';
  if (typeof given !== 'string' || given.length > MAX_PATH || /[\0\r\n]/.test(given))
    throw new TypeError('Invalid Vantle workspace.');
  const stored = await threads.getThread(projectId, threadId);
  if (!stored?.settings) throw new Error('This thread is not ready for a Vantle selection.');
  if (staysWithTurn(stored)) throw new Error('Stop or finish the active turn before changing Vantles.');
  const isRemote = isRemoteVantleId(vantleId);
  if (isRemote && !isRemoteVantleId(stored.settings.vantleId) && hasStages(stored))
    throw new Error(`${STAGES_ARE_LOCAL} End them, or choose none, before this one works elsewhere.`);
  const latest = await runs.read({ projectId, threadId });
  if (latest && !latest.finished) {
    if (untold === true) await runs.abandon(stored);
    else if (await isRunning(service, latest))
      throw new Error('The Vantle is still working on this chat. Finish or stop its turn first.');
  }
  if (isRemote) await registry.require(vantleId);
  await threads.clearSessionId(projectId, threadId);
  const { vantlePath: _former, ...settings } = stored.settings;
  const path = given.trim();
  const changed = await threads.updateSettings(projectId, threadId, {
    ...settings,
    vantleId,
    ...(isRemote && path !== '' && { vantlePath: path }),
  });
  // The first message will want it. Whatever stands in the way is told then.
  if (isRemote) service.warm(vantleId).catch(() => undefined);
  return changed;
}

async function isRunning(
  service: Pick<VantleService, 'events'>,
  { vantleId, vantleLabel, runId }: LatestRun,
): Promise<boolean> {
  try {
    const { run } = await service.events(vantleId, runId, 0);
    return run.status === 'running';
  } catch (error) {
    const reason = errorText(error);
    // The Vantle has forgotten the run, so it has ended; or the user has removed the Vantle.
    if (reason === VANTLE_RUN_MISSING || reason === VANTLE_MISSING) return false;
    throw new Error(untoldRefusal(vantleLabel, reason), { cause: error });
  }
}
