import type { PermissionLevel } from '../../../lib/permission-level.ts';
import type { TrustedIpcMain } from '../../ipc/trusted-ipc-main.ts';
import { EngineUnit } from './engine-unit.ts';
import { notAvailable } from './not-available.ts';
import { registerSession } from './session-registry.ts';

/** The engine's request channels and the registration of sessions. */
export class ChatEngineLifecycleBoot extends EngineUnit {
  /** Serves the pages' requests. Returns at once; every request is answered by the unit that owns it. */
  registerChannels(_ipc: Pick<TrustedIpcMain, 'handle' | 'on'>): void {
    throw notAvailable('Talking to the conversation engine');
  }

  registerSession(
    sessionId: string, projectId: string, threadId: string, projectPath: string, permissionLevel: PermissionLevel, driverId: string,
    activeTurnId?: string, ephemeral?: boolean,
  ): void {
    registerSession(this.host, { sessionId, projectId, threadId, projectPath, permissionLevel, driverId, activeTurnId, ephemeral });
  }
}
