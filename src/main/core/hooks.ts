import type { AppConfig } from '../../lib/types/app-config.ts';
import { Hook } from '../base/hook.ts';

/** What features follow. Whoever raises one waits for its listeners. */
export class CoreHooks {
  /** The settings are stored; `patch` tells which of them changed. */
  readonly settingsChanged = new Hook<[config: AppConfig, patch: Partial<AppConfig>]>('settings changed');
  /** Its agents are ended and its rows are gone. */
  readonly threadDeleted = new Hook<[projectId: string, threadId: string]>('thread deleted');
  /** Its agents and their commands are stopped, and its folder goes next, if it can: the time to end what writes there. */
  readonly projectFolderLeaving = new Hook<[projectId: string]>('folder of a project being deleted');
  /**
   * Before the project's threads and its row go: the time to end what still runs for it. `folders` are the names of its folder on
   * this machine, which may be gone by now: the one it was opened by, and where that has led.
   */
  readonly projectDeleting = new Hook<[projectId: string, folders: ReadonlySet<string>]>('project being deleted');
  /** A thread, project or assistant went to the archive or came back. */
  readonly archiveChanged = new Hook('archive changed');
  /** Its row is gone; its folder below the configuration root goes next. */
  readonly projectDeleted = new Hook<[projectId: string]>('project deleted');
  /** It is on its project's board no more; its threads may go on in another scope. */
  readonly scopeDeleted = new Hook<[scopeBucketId: string]>('scope deleted');
  readonly assistantDeleted = new Hook<[assistantId: string]>('assistant deleted');
  /** In the main window. Not waited for. */
  readonly keyPressed = new Hook('key pressed');
  /** The user wants to show an agent a part of the screen, from the menu of the app's icon. Not waited for. */
  readonly regionWanted = new Hook('region wanted');
  /** The app goes on without a window: the time to end what only the window showed, or to show it elsewhere. Not waited for. */
  readonly windowReleased = new Hook('window released');
}
