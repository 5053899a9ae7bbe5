import { resolveDefaultThinkingLevel } from '../../../lib/providers/thinking-levels.ts';
import type { HarnessAccount } from '../../../lib/types/harness.ts';
import type { CatalogModel, ProviderCatalog, ThinkingPreset } from '../../../lib/types/provider-catalog.ts';
import { chooseAccount } from '../../accounts/account-choice.ts';
import { harnessHomeAccount } from '../../accounts/legacy-accounts.ts';

export function findCatalogModel(
  catalogs: readonly ProviderCatalog[],
  harnessId: string,
  providerId: string,
  modelId: string,
): { catalog: ProviderCatalog; model: CatalogModel } | undefined {
  const catalog = catalogs.find((each) => each.harnessId === harnessId && each.id === providerId);
  const model = catalog?.models.find(({ id }) => id === modelId);
  return catalog && model && { catalog, model };
}

/** The named account of the harness, or else its default one. */
export function resolveAccount(
  accounts: readonly HarnessAccount[],
  harnessId: string,
  providerId: string,
  accountId?: string,
): HarnessAccount {
  const own = accounts.filter((account) => account.harnessId === harnessId);
  if (accountId) {
    const named = own.find(({ id }) => id === accountId);
    if (!named) throw new Error(`Unknown account "${accountId}" for ${harnessId}.`);
    return named;
  }
  // Some harnesses sign in to several providers, and an account is of use with its own alone.
  const fitting = own.filter((account) => account.providerId === providerId);
  // A harness may sign in by itself.
  return chooseAccount(fitting) ?? chooseAccount(own.filter(({ hidden }) => !hidden)) ?? harnessHomeAccount(harnessId);
}

/** Without a named level, the former one when the model has it, or else its lowest. */
export function resolveThinkingLevel(
  offered: readonly Pick<ThinkingPreset, 'id'>[] = [],
  level?: string,
  formerLevel?: string,
): string | undefined {
  if (!level) return resolveDefaultThinkingLevel(offered, undefined, formerLevel);
  const levels = offered.map(({ id }) => id);
  if (levels.length > 0 && !levels.includes(level))
    throw new Error(`This model does not offer the "${level}" thinking level. It offers: ${levels.join(', ')}.`);
  return level;
}
