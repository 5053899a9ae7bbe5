/*
 * Translates between the entries in OpenCode's config and the app's provider records, in both
 * directions and without touching a file. Reading drops what it can't use and leaves absent values
 * out. Writing starts from the existing entry and lays the record's fields over it, so settings
 * unknown to the app survive. Both directions use the same index of variants by thinking level,
 * which lets a variant keep its name and content on the way back.
 */
import { disabledProviderIds } from '../../../drivers/opencode/account/hidden-providers.ts';
import { readList, readRecord, readString } from '../../../../lib/formats/payload.ts';
import { parseThinkingLevel } from '../../../../lib/providers/thinking-levels.ts';
import type { BaseUrlProvider, BaseUrlProviderModel } from '../../../../lib/types/providers/base-url-provider.ts';
import { isRecord, type UnknownRecord } from '../../../../lib/validation.ts';
import { withoutAbsent } from '../../../../lib/without-absent.ts';
import { OPENCODE_HARNESS_ID } from '../../../../lib/opencode-version.ts';
import { accessFields, DEFAULT_LEVEL_KEY, harnessBaseUrl, positiveCount, readAccess } from './entry-fields.ts';

/** Entries that only tune one of OpenCode's own providers are left out. */
export function openCodeProviders(config: unknown): BaseUrlProvider[] {
  const disabled = disabledProviderIds(config);
  return Object.entries(readRecord(config, 'provider') ?? {}).flatMap(([id, entry]) => {
    const options = readRecord(entry, 'options') ?? {};
    const npm = readString(entry, 'npm');
    const baseURL = readString(options, 'baseURL') || readString(options, 'baseUrl');
    const models = Object.entries(readRecord(entry, 'models') ?? {}).map((model) => openCodeModel(id, ...model));
    // Without a package, an address or a model there is nothing the app could show or edit as a
    // provider.
    if (!npm || !baseURL || models.length === 0) return [];
    const name = readString(entry, 'name') || id;
    // The file holds no dates, so both are 0.
    const state = { enabled: !disabled.includes(id), createdAt: 0, updatedAt: 0 };
    return [{ id, harnessId: OPENCODE_HARNESS_ID, npm, name, baseURL, models, ...state, ...readAccess(options) }];
  });
}

function openCodeModel(providerId: string, id: string, value: unknown): BaseUrlProviderModel {
  // A model whose value is no object still counts, with its id as its name.
  const entry = isRecord(value) ? value : {};
  const limit = readRecord(entry, 'limit');
  const input = readRecord(entry, 'modalities')?.['input'];
  const levels = [...variantsByLevel(entry).keys()];
  // Vision becomes false just when an input list exists and lacks "image"; without a list it stays
  // absent, meaning unknown. A limit of 0, which the serializer writes for unknown, is read back
  // as absent.
  return withoutAbsent({
    id,
    providerId,
    name: readString(entry, 'name') || id,
    contextWindow: positiveCount(limit?.['context']),
    maxOutputTokens: positiveCount(limit?.['output']),
    reasoning: entry['reasoning'] === true || isRecord(entry['variants']),
    thinkingPresets:
      levels.length > 0
        ? levels.map((level) => ({
            id: level,
            label: level.charAt(0).toUpperCase() + level.slice(1),
            description: `${level} reasoning effort`,
          }))
        : undefined,
    vision: Array.isArray(input) && !input.includes('image') ? false : undefined,
    defaultThinkingLevel: parseThinkingLevel(entry[DEFAULT_LEVEL_KEY]),
  });
}

/**
 * The level is the variant's own thinkingLevel or else its name. A variant "deep" with the level
 * "high" is found under "high" and keeps the name "deep" for writing. If two share a level, the
 * later one wins.
 */
function variantsByLevel(model: unknown): Map<string, [name: string, variant: unknown]> {
  const variants = Object.entries(readRecord(model, 'variants') ?? {});
  return new Map(variants.map(([name, variant]) => [readString(variant, 'thinkingLevel') || name, [name, variant]]));
}

/** What the user wrote into the entry beside the app's fields stays. */
export function serializeOpenCodeProvider(
  existing: UnknownRecord,
  record: BaseUrlProvider,
  apiKey: string | undefined,
  removeApiKey: boolean,
): UnknownRecord {
  const options = readRecord(existing, 'options');
  // Order matters: later fields override the spread ones. An empty new key keeps the old one,
  // while removal sets it to undefined. Models come from the record alone, so one that is missing
  // there leaves the file.
  return {
    ...existing,
    npm: record.npm,
    name: record.name,
    options: {
      ...options,
      baseURL: harnessBaseUrl(record),
      ...accessFields(record),
      apiKey: removeApiKey ? undefined : apiKey || options?.['apiKey'],
    },
    models: Object.fromEntries(
      record.models.map((model) => [model.id, serializeOpenCodeModel(readRecord(existing, 'models', model.id), model)]),
    ),
  };
}

function serializeOpenCodeModel(existing: UnknownRecord | null, model: BaseUrlProviderModel): UnknownRecord {
  const { contextWindow: context, maxOutputTokens: output, thinkingPresets = [] } = model;
  const known = variantsByLevel(existing);
  // A known level keeps the user's variant untouched; a new level "low" becomes a variant "low"
  // with just thinkingLevel set.
  const variants = thinkingPresets.map(({ id }) => known.get(id) ?? [id, { thinkingLevel: id }]);
  // Kinds the app doesn't handle, such as "pdf", are kept and put back after text and image.
  const otherInput = readList(existing, 'modalities', 'input').filter((kind) => kind !== 'text' && kind !== 'image');
  // With an output of 4096 and no context, the limit becomes context 0 and output 4096; with
  // neither, it is undefined. The existing modalities override the default output, but the input
  // is rebuilt, and unknown vision counts as able to see.
  return {
    ...existing,
    name: model.name,
    reasoning: model.reasoning || undefined,
    // OpenCode refuses a whole file in which a limit lacks one of the two, and takes 0 for unknown.
    limit: (context ?? output) && { ...readRecord(existing, 'limit'), context: context ?? 0, output: output ?? 0 },
    variants: variants.length > 0 ? Object.fromEntries(variants) : undefined,
    modalities: {
      output: ['text'],
      ...readRecord(existing, 'modalities'),
      input: ['text', ...(model.vision === false ? [] : ['image']), ...otherInput],
    },
    [DEFAULT_LEVEL_KEY]: model.defaultThinkingLevel,
  };
}
