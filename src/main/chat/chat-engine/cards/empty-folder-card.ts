import { randomUUID } from 'node:crypto';
import type { AgentDriver } from '../../../../lib/types/driver.ts';
import { EMPTY_FOLDER_PERMISSION } from '../../../../lib/types/permission.ts';
import { ensureProjectScratchSpace, isProjectBare } from '../../../projects/project-scratch-space.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { StoppedEarlyError } from '../turns/stops.ts';

const REASON =
  'All files of this project are gone. If they lie on a disk that is not connected, reject this and connect it: what is written here now would be hidden behind it.';

/** The place of a disk that is away stays, and is empty. Fails where the user doesn't want the turn. */
export async function askAboutEmptyFolder(
  host: ChatEngine,
  driver: AgentDriver,
  { sessionId, projectPath }: { sessionId: string; projectPath: string },
): Promise<void> {
  if (!(await isProjectBare(projectPath))) return;
  const answer = Promise.withResolvers<boolean>();
  const permission = {
    id: `${EMPTY_FOLDER_PERMISSION}-${randomUUID()}`,
    sessionId,
    permission: EMPTY_FOLDER_PERMISSION,
    patterns: [projectPath],
    metadata: {},
  };
  await host.units.permissions.handlePermissionAsked(
    driver.id,
    { type: 'permission.asked', sessionId, permission },
    driver,
    answer.resolve,
    { approved: false, risk: 'high', reason: REASON },
  );
  if (!(await answer.promise)) throw new StoppedEarlyError();
  await ensureProjectScratchSpace(projectPath);
}
