/*
 * Turns the program's list of model slugs into catalog models, and a chosen model with a thinking
 * level back into a slug. Slugs that differ only in their effort ending become one model, and the
 * `variants` map remembers which slug belongs to each effort.
 */
import { thinkingPresets } from '../../../lib/providers/thinking-levels.ts';
import type { CatalogModel } from '../../../lib/types/provider-catalog.ts';
import { antigravityModelSlugs } from './antigravity-update-hold.ts';

export const ANTIGRAVITY_PROVIDER_ID = 'google';

const EFFORTS = ['low', 'medium', 'high'];
/**
 * The first group is greedy, so only the last ending is cut: `a-low-high` is model `a-low` with
 * effort `high`.
 */
const EFFORT_SUFFIX = /^(.+)-(low|medium|high)$/i;
const EFFORT_OF_LEVEL: Readonly<Record<string, string>> = { minimal: 'low', xhigh: 'high', max: 'high', ultra: 'high' };
const THINKING_SUFFIX = '-thinking';

/** Antigravity lists each effort of a model under a slug of its own: by model, then by effort. */
export type ModelVariants = ReadonlyMap<string, ReadonlyMap<string, string>>;

export function parseAntigravityModels(output: string): { models: CatalogModel[]; variants: ModelVariants } {
  const variants = new Map<string, Map<string, string>>();
  const standalone = new Set<string>();
  for (const slug of antigravityModelSlugs(output)) {
    const [, id, effort] = EFFORT_SUFFIX.exec(slug) ?? [];
    if (id && effort) variants.set(id, new Map(variants.get(id)).set(effort.toLowerCase(), slug));
    else standalone.add(slug);
  }
  // The set joins an id that was listed both bare and with efforts into one model.
  const models = [...new Set([...variants.keys(), ...standalone])].map((id): CatalogModel => {
    const efforts = variants.get(id);
    return {
      id,
      providerId: ANTIGRAVITY_PROVIDER_ID,
      name: prettyModelName(id),
      reasoning: efforts !== undefined || id.endsWith(THINKING_SUFFIX),
      ...(efforts && { thinkingPresets: thinkingPresets([...efforts.keys()]) }),
      attachment: true,
      toolcall: true,
    };
  });
  return { models, variants };
}

/** The slug of the nearest effort that the model has; of two as near, the lower. */
export function resolveModelId(variants: ModelVariants, modelId: string, thinkingLevel = 'medium'): string {
  // Levels the program lacks map to the nearest end: `max` becomes `high`, index 2. If the model
  // has only low and medium, their distances are 2 and 1, so medium is taken.
  const wanted = EFFORTS.indexOf(EFFORT_OF_LEVEL[thinkingLevel] ?? thinkingLevel);
  const distance = (effort: string) => Math.abs(EFFORTS.indexOf(effort) - wanted);
  // The sort is stable, which settles ties: for medium, low and high are both 1 away and low stays
  // first. A model without variants falls through to its own id.
  const slugs = EFFORTS.toSorted((left, right) => distance(left) - distance(right)).map((effort) =>
    variants.get(modelId)?.get(effort),
  );
  return slugs.find(Boolean) ?? modelId;
}

export function prettyModelName(id: string): string {
  if (id.endsWith(THINKING_SUFFIX)) return `${prettyModelName(id.slice(0, -THINKING_SUFFIX.length))} (Thinking)`;
  // The lookarounds leave the spaces unconsumed, so neighbouring words both match: `gpt-oss-120b`
  // becomes `GPT OSS 120b`.
  return titleOfSlug(id).replace(/(?<=^| )(?:gpt|oss)(?= |$)/gi, (word) => word.toUpperCase());
}

export function titleOfSlug(slug: string): string {
  return slug
    .split('-')
    .filter(Boolean)
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1))
    .join(' ');
}
