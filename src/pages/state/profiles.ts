import type { AgentModelSelection, ModelProfile } from '../../lib/types/app-config.ts';
import type { ProviderCatalog } from '../../lib/types/provider-catalog.ts';
import type { ThreadSettings } from '../../lib/types/thread.ts';
import { selectModel } from './catalogs.ts';

export function selectionOf({
  harnessId,
  providerId,
  modelId,
  accountId,
  thinkingLevel,
}: ModelProfile): AgentModelSelection {
  return { harnessId, providerId, modelId, thinkingLevel, ...(accountId && { accountId }) };
}

/** The settings of a thread that takes a profile whole. */
export function settingsOf(profile: ModelProfile, catalog: ProviderCatalog, before: ThreadSettings): ThreadSettings {
  const { accountId: _account, contextWindow: _window, ...rest } = before;
  const { inferenceMode, permissionLevel, contextWindow } = profile;
  const model = catalog.models.find(({ id }) => id === profile.modelId);
  const wanted = {
    ...rest,
    ...selectionOf(profile),
    inferenceMode,
    permissionLevel,
    ...(contextWindow && { contextWindow }),
  };
  return model ? selectModel(catalog, model, wanted) : wanted;
}
