import { totalmem } from 'node:os';
import type { CheckpointGitState } from '../../../../lib/types/checkpoint.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import { availableMemoryBytes } from '../../../base/system-memory.ts';
import { memoryFloorBytes } from '../../../system/resource-pressure.ts';
import { ProjectPrograms } from '../../../drivers/project-programs.ts';
import type { ChatEngine } from '../chat-engine.ts';
import type { TurnRuntime } from '../threads/thread-session.ts';
import { runningTurn } from './running-turn.ts';
import { isChat, turnAccess } from './turn-access.ts';

/** A page tells three times a minute that somebody still writes. Who rests for longer than a minute has other things to do. */
const WAIT_MS = 80_000;

/** What git says of a project's files, to tell whether it says the same later. */
export const repositoryText = (git: CheckpointGitState | undefined): string | undefined => git && JSON.stringify(git);

/** A process that may wait in vain costs neither a battery nor memory that others need. */
export async function hasRoomToWait({ state }: ChatEngine): Promise<boolean> {
  return state.readPower?.().source !== 'battery' && (await availableMemoryBytes()) >= memoryFloorBytes(totalmem());
}

/**
 * Has the agent of the thread that is written in start the process of the turn to come. The app has one such process at a
 * time; the turn's tools, rights and checkpoint are its own, made when its words are there.
 */
export async function startProcessAhead(
  host: ChatEngine,
  thread: Thread,
  { driver, driverId, accountId, projectPath }: TurnRuntime,
  sessionId: string,
): Promise<void> {
  const { state, units, checkpointManager } = host;
  const { projectId, id: threadId, settings = {} } = thread;
  const isUnderWay = () => units['turns-send-prompt'].isStarting(threadId) || runningTurn(host, sessionId);
  const isLimited = [...host.sessionRegistry.values()].some(
    (other) =>
      other.driverId === driverId && other.accountId === accountId && host.sessionStatuses.get(other.sessionId)?.issue,
  );
  if (!driver.startAheadOfPrompt || isLimited || !(await hasRoomToWait(host))) return;
  // The first turn asks for what git would run, and agents look at once what it says.
  if ((await new ProjectPrograms(host.storage).unallowedOfGit(projectPath)).length > 0) return;
  const repository = isChat(projectId) ? undefined : await checkpointManager.repositoryState(projectId, projectPath);
  if (isUnderWay()) return;

  const end = await units.utilities?.prepareAhead({ driver, thread, sessionId, projectPath, settings });
  if (!end) return;
  const before = state.processAhead;
  clearTimeout(before?.timer);
  state.processAhead = { end, timer: setTimeout(() => void end(), WAIT_MS).unref() };
  await before?.end();
  await driver.startAheadOfPrompt(projectPath, {
    ...turnAccess(projectId, settings),
    sessionId,
    text: '',
    attachments: [],
    readOnly: false,
    // Both are told when the turn begins.
    systemPrompt: '',
    repository: repositoryText(repository),
  });
}
