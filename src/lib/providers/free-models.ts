import { findAgent, PI_AGENT_ID } from '../agents.ts';
import { OPENCODE_HARNESS_ID } from '../opencode-version.ts';
import type { CatalogModel, ProviderCatalog } from '../types/provider-catalog.ts';

/** OpenCode's service has it also where it doesn't list it. */
export const FIRST_FREE_MODEL = 'big-pickle';

/** Those of a provider that its agent uses for small jobs, such as titles, where the user has chosen no model for them. */
export function freeModels({ id, harnessId, models }: ProviderCatalog): CatalogModel[] {
  if (harnessId === PI_AGENT_ID) return models.filter((model) => /free/i.test(`${model.id} ${model.name}`));
  if (id !== OPENCODE_HARNESS_ID) return [];
  const isFirst = (model: CatalogModel) => model.id === FIRST_FREE_MODEL;
  return [...models.filter(isFirst), ...models.filter((model) => model.id.endsWith('-free'))];
}

/** Who does an agent's small jobs where the user has chosen nobody, in words. */
export function smallJobsModel(harnessId: string, catalogs: readonly ProviderCatalog[]): string {
  if (!findAgent(harnessId)?.usesFreeModels) return 'Its own small model';
  const [model] = catalogs.filter((catalog) => catalog.harnessId === harnessId).flatMap(freeModels);
  return `A free model of the thread’s provider${model ? `, such as ${model.name},` : ''} or else the thread’s own`;
}
