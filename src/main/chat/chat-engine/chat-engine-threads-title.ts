import type { ThreadSettings } from '../../../lib/types/thread.ts';
import { EngineUnit } from './engine-unit.ts';
import { notAvailable } from './not-available.ts';

/** The titles threads get by themselves. */
export class ChatEngineThreadsTitle extends EngineUnit {
  /** Never fails for a title that could not be made. */
  async autoTitleThread(
    _projectId: string, _threadId: string, _harnessId: string, _settings: ThreadSettings, _message: string, _parentTurnId: string,
    _parentSessionId?: string, _workingDirectory?: string,
  ): Promise<void> {
    throw notAvailable('Naming a thread');
  }
}
