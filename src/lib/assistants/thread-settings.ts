import type { Assistant, AssistantExecution, AssistantModelSelection } from '../types/assistant.ts';
import type { ThreadModelSelection, ThreadSettings } from '../types/thread.ts';
import { withoutAbsent } from '../without-absent.ts';

export function assistantPrimaryModel(
  assistant: Pick<Assistant, 'agents'> | null | undefined,
): AssistantModelSelection | undefined {
  return assistant?.agents?.primary;
}

/** The other settings stay; an account, a thinking level or a speed belongs to the model it was chosen for. */
export function settingsWithAssistantModel(settings: ThreadSettings, model: AssistantModelSelection): ThreadSettings {
  const { accountId: _account, thinkingLevel, inferenceMode: _speed, contextWindow: _window, ...others } = settings;
  return { ...others, ...(thinkingLevel && { thinkingLevel }), ...model };
}

/** Where the assistant runs: its Vantle, or this computer. */
export function settingsWithAssistantTarget(
  settings: ThreadSettings,
  execution: AssistantExecution | null | undefined,
): ThreadSettings {
  const { vantleId: _vantle, vantlePath: _path, ...others } = settings;
  return { ...others, ...execution };
}

/** The model that a thread runs on; undefined while none is chosen. */
export function modelSelectionFromThreadSettings(settings: ThreadSettings = {}): ThreadModelSelection | undefined {
  const { harnessId, providerId, modelId, accountId, thinkingLevel, inferenceMode, contextWindow } = settings;
  if (!harnessId || !providerId || !modelId) return undefined;
  return withoutAbsent({ harnessId, providerId, modelId, accountId, thinkingLevel, inferenceMode, contextWindow });
}
