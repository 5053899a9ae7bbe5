import type { BaseUrlProvider } from '../../lib/types/providers/base-url-provider.ts';
import type { CatalogModel, ThinkingPreset } from '../../lib/types/provider-catalog.ts';
import { withoutAbsent } from '../../lib/without-absent.ts';

/** The models of a provider that the user added, as a harness with these presets offers them. */
export function baseUrlModels({ id, models }: BaseUrlProvider, presets: readonly ThinkingPreset[]): CatalogModel[] {
  return models.map((model) =>
    withoutAbsent({
      id: model.id,
      providerId: id,
      name: model.name || model.id,
      reasoning: model.reasoning === true,
      thinkingPresets: model.reasoning === true ? (model.thinkingPresets ?? [...presets]) : undefined,
      defaultThinkingLevel: model.defaultThinkingLevel,
      attachment: model.vision !== false,
      toolcall: true,
      contextWindow: model.contextWindow || undefined,
    }),
  );
}
