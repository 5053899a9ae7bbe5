import type { Thread, ThreadModelSelection, ThreadSettings } from '../types/thread.ts';
import { withoutAbsent } from '../without-absent.ts';
import { isUnderWay } from './thread-status.ts';

/** Who answers, as far as the settings name anybody. */
export function turnModelOf(settings: ThreadSettings): Partial<ThreadModelSelection> {
  const { harnessId, providerId, modelId, accountId, thinkingLevel, inferenceMode, contextWindow } = settings;
  return withoutAbsent({ harnessId, providerId, modelId, accountId, thinkingLevel, inferenceMode, contextWindow });
}

/** What a turn may do. It keeps that to its end. */
export function turnRightsOf({ permissionLevel = 'auto_review', fileSystemMode = false }: ThreadSettings) {
  return { permissionLevel, fileSystemMode };
}

/** With these the thread's latest turn goes on, whoever was chosen for the next one meanwhile. It may do then what was chosen last. */
export function settingsOfTurn({ settings, turnModel }: Thread): ThreadSettings | undefined {
  if (!settings || !turnModel) return settings;
  const chosen = new Set(Object.keys(turnModelOf(settings)));
  const rest = Object.fromEntries(Object.entries(settings).filter(([name]) => !chosen.has(name)));
  return { ...rest, ...turnModelOf(turnModel) };
}

/** Those of the turn that is under way, or else of the next one. */
export function settingsNow(thread: Thread): ThreadSettings | undefined {
  return isUnderWay(thread.status) ? settingsOfTurn(thread) : thread.settings;
}
