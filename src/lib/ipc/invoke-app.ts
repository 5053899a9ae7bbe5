import type { AgentModelSelection, AgentRole, AppConfig, BackgroundRole } from '../types/app-config.ts';
import type { ArchivedItem, ArchiveKind, ArchiveTab } from '../types/archive.ts';
import type { Heartbeat, HeartbeatInput, HeartbeatPatch } from '../types/heartbeat.ts';
import type { ProjectAction, ProjectActionInput } from '../types/project-action.ts';
import type { DatabaseCompaction, StorageAreaId, StorageClearance, StorageUsage } from '../types/storage-area.ts';
import type { TdlCleanupExclusion, TdlCleanupState } from '../types/tdl-cleanup.ts';
import type { ThreadAddress } from '../types/thread.ts';
import type { Work } from '../types/work.ts';
import { channel } from './channel.ts';

export const invokeAppContract = {
  'app:setWindowControls': channel<(symbolColor: string, headerHeight: number) => void>(),
  'app:conversationReady': channel<(mountedMessages: number) => void>(),
  'app:confirmClose': channel<(forced?: boolean) => void>(),
  'app:parkWindow': channel<() => void>(),
  'app:quit': channel<() => void>(),
  'app:declineClose': channel<() => void>(),
  'app:openNewInstance': channel<() => void>(),
  /** Whether no other instance is at the same data. */
  'app:isAlone': channel<() => boolean>(),
  'app:getBackgroundRole': channel<() => BackgroundRole>(),
  /** False when there is nobody else to show. */
  'app:showBackgroundOwner': channel<() => boolean>(),
  /** Makes this instance the one that begins planned work; false when that could not be written down. */
  'app:takeBackgroundRole': channel<() => boolean>(),
  'app:awaitFeatures': channel<() => void>(),
  /** All that goes on, and that somebody would miss. */
  'app:listWork': channel<() => Work[]>(),
  'app:getOpenThread': channel<() => ThreadAddress | null>(),
  /** What was typed before and is saved nowhere else, by the names that the page gave. */
  'app:getKeptTexts': channel<() => Record<string, string>>(),
  /** Null for a text that needs to be kept no longer. */
  'app:keepTexts': channel<(changes: Record<string, string | null>) => void>(),
  /** The files with such texts in a project or a scope, whichever instance's window they were typed in. */
  'app:listUnsavedFiles': channel<(ownerId: string) => string[]>(),
  'archive:list': channel<(tab: ArchiveTab, offset?: number, query?: string) => ArchivedItem[]>(),
  /** Answers what goes on in it all the same. */
  'archive:set': channel<(kind: ArchiveKind, id: string, archived: boolean) => Work[]>(),
  'config:get': channel<() => AppConfig>(),
  'config:update': channel<(patch: Partial<AppConfig>) => AppConfig>(),
  'config:syncAgentRole': channel<(role: AgentRole, selection: AgentModelSelection) => AppConfig>(),
  'heartbeat:toggle': channel<(id: string, enabled: boolean) => Heartbeat>(),
  'heartbeat:list': channel<() => Heartbeat[]>(),
  'heartbeat:create': channel<(heartbeat: HeartbeatInput) => Heartbeat>(),
  'heartbeat:update': channel<(id: string, patch: HeartbeatPatch) => Heartbeat>(),
  'heartbeat:delete': channel<(id: string) => void>(),
  'projectActions:save':
    channel<
      (
        projectId: string,
        actionId: string | undefined,
        value: ProjectActionInput,
        insertAfterId?: string,
      ) => ProjectAction
    >(),
  'projectActions:delete': channel<(projectId: string, actionId: string) => boolean>(),
  'projectActions:reorder': channel<(projectId: string, orderedIds: string[]) => ProjectAction[]>(),
  'projectActions:markRun': channel<(projectId: string, actionId: string) => ProjectAction | null>(),
  'projectActions:list': channel<(projectId: string) => ProjectAction[]>(),
  'renderer:log': channel<(options: { source: unknown; level: string; message: string; stack?: string }) => void>(),
  'storageManager:usage': channel<(force?: boolean) => StorageUsage>(),
  'storageManager:clear': channel<(area: StorageAreaId) => StorageClearance>(),
  'storageManager:vacuum': channel<() => DatabaseCompaction>(),
  'storageManager:reveal': channel<(area: StorageAreaId | 'root') => boolean>(),
  'tdlCleanup:state': channel<() => TdlCleanupState>(),
  'tdlCleanup:run': channel<() => { runId: string; started: boolean }>(),
  'tdlCleanup:cancel': channel<(runId: string) => void>(),
  'tdlCleanup:toggleExclusion': channel<
    (path: { projectId: string; scopeBucketId: string; threadId?: string; path: string }) => {
      excluded: boolean;
      exclusions: TdlCleanupExclusion[];
    }
  >(),
  'workerNames:saveCustom': channel<(names: string[]) => void>(),
  'workerNames:list': channel<() => string[]>(),
};
