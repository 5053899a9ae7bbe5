/*
 * Maps the answers of the catalog routes to two views: full entries for providers, models and
 * agents, and a shorter one for the model picker. Both start from `listData`, which accepts a bare
 * list or one wrapped in `data`. The full view drops entries without an id or a name, while the
 * picker falls back to the id for a missing name. Results are built field by field and never by
 * spreading an entry.
 */
import { OPENCODE_HARNESS_ID } from '../../../../lib/opencode-version.ts';
import type {
  OpenCodeAgentEntry,
  OpenCodeModelEntry,
  OpenCodeProviderEntry,
} from '../../../../lib/types/providers/opencode-catalog.ts';
import type { CatalogModel, ProviderCatalog } from '../../../../lib/types/provider-catalog.ts';
import type { UnknownRecord } from '../../../../lib/validation.ts';
import { numberOf, textOf, textsIn } from '../../../../lib/wire-readers.ts';
import { withoutAbsent } from '../../../../lib/without-absent.ts';
import { fieldsOf, recordsIn, variantPresets } from '../wire.ts';

// The lists of providers and models hold the user's keys in the clear. Only the fields named here leave this file.

type Named = UnknownRecord & { id: string; name: string };

/**
 * `[a, b]` and `{ data: [a, b] }` give the same records.
 */
export function listData(answer: unknown): UnknownRecord[] {
  return recordsIn(Array.isArray(answer) ? answer : fieldsOf(answer)['data']);
}

/** Makes a read about one project. */
export function locationQuery(directory: string): string {
  // The brackets are part of the key and are escaped along with the path, so `/a b` gives
  // `location%5Bdirectory%5D=%2Fa+b`.
  return new URLSearchParams({ 'location[directory]': directory }).toString();
}

export function mapOpenCodeV2Providers(answer: unknown): OpenCodeProviderEntry[] {
  // `named` returns whole entries with whatever else the server sent, so a new field must be
  // picked here by name.
  return named(answer).map((entry) =>
    withoutAbsent({
      id: entry.id,
      name: entry.name,
      activation: oneOf(entry['activation'], 'auto', 'enabled', 'disabled'),
      package: textOf(entry, 'package') ?? '',
      integrationId: textOf(entry, 'integrationID') || undefined,
    }),
  );
}

export function mapOpenCodeV2Models(answer: unknown): OpenCodeModelEntry[] {
  // A limit that isn't reported is 0 here, unlike in the picker, where it is undefined. A model
  // counts as enabled unless it says otherwise, but tools must be stated as true.
  return named(answer).map((entry) => {
    const { tools, input, output } = fieldsOf(entry, 'capabilities');
    return withoutAbsent({
      id: entry.id,
      name: entry.name,
      modelId: textOf(entry, 'modelID') ?? entry.id,
      providerId: textOf(entry, 'providerID') ?? '',
      family: textOf(entry, 'family') || undefined,
      status: oneOf(entry['status'], 'active', 'alpha', 'beta', 'deprecated'),
      enabled: entry['enabled'] !== false,
      contextLimit: numberOf(fieldsOf(entry, 'limit'), 'context') ?? 0,
      outputLimit: numberOf(fieldsOf(entry, 'limit'), 'output') ?? 0,
      tools: tools === true,
      inputs: textsIn(input),
      outputs: textsIn(output),
    });
  });
}

export function mapOpenCodeV2Agents(answer: unknown): OpenCodeAgentEntry[] {
  return named(answer).map((entry) =>
    withoutAbsent({
      id: entry.id,
      name: entry.name,
      description: textOf(entry, 'description') || undefined,
      mode: oneOf(entry['mode'], 'all', 'primary', 'subagent'),
      hidden: entry['hidden'] === true,
    }),
  );
}

/** For the model picker. The list of providers adds only their names, and which are switched off. */
export function mapOpenCodeV2Catalogs(models: unknown, providers?: unknown): ProviderCatalog[] {
  // Without an answer about providers this map is empty. Then no provider is filtered out, and the
  // ids serve as names.
  const known = new Map(listData(providers).map((entry) => [entry['id'], entry]));
  const byName = (a: { name: string }, b: { name: string }) => a.name.localeCompare(b.name);
  const usable = listData(models).flatMap((entry) => catalogModel(entry) ?? []);
  // Grouping comes after unusable models are dropped, so a provider with none left doesn't appear.
  // Sorting works in place on the lists that the grouping has just made, not on the server's
  // answer.
  return [...Map.groupBy(usable, ({ providerId }) => providerId)]
    .filter(([id]) => known.get(id)?.['activation'] !== 'disabled')
    .map(([id, listed]) => ({
      id,
      name: textOf(known.get(id) ?? {}, 'name') || id,
      harnessId: OPENCODE_HARNESS_ID,
      models: listed.sort(byName),
      supportsAttachments: true,
    }))
    .sort(byName);
}

function catalogModel(entry: UnknownRecord): CatalogModel | undefined {
  // A session names its model by `id`; several of them may stand for one `modelID` of the provider.
  const [id, providerId] = [textOf(entry, 'id', 'modelID'), textOf(entry, 'providerID')];
  // A model without a type counts as a chat model. Other types, switched-off models and those
  // without an id or provider are left out.
  if (!id || !providerId || entry['enabled'] === false || (entry['type'] ?? 'chat') !== 'chat') return undefined;
  const { reasoning, tools, input } = fieldsOf(entry, 'capabilities');
  const thinkingPresets = variantPresets(
    recordsIn(entry['variants']).flatMap((variant) => textOf(variant, 'id') || []),
  );
  // A stated `reasoning` wins, and without one the existence of presets decides. A model that
  // lists no inputs is taken to accept attachments, and one that lists only `text` is not.
  return withoutAbsent({
    id,
    providerId,
    name: textOf(entry, 'name') || id,
    reasoning: typeof reasoning === 'boolean' ? reasoning : thinkingPresets !== undefined,
    thinkingPresets,
    attachment: textsIn(input).length === 0 || textsIn(input).includes('image'),
    toolcall: tools === true,
    contextWindow: numberOf(fieldsOf(entry, 'limit'), 'context') || undefined,
    fastSupported: false,
  });
}

function named(answer: unknown): Named[] {
  // Gives `id` and `name` the type of text, so the mappers above need no fallback for them.
  return listData(answer).flatMap((entry) => {
    const [id, name] = [textOf(entry, 'id'), textOf(entry, 'name')];
    return id && name ? [{ ...entry, id, name }] : [];
  });
}

/** The first choice stands for everything that is none of them. */
function oneOf<const T extends string>(value: unknown, fallback: T, ...others: T[]): T {
  // With the choices `active`, `alpha` and `beta`, the value `beta` stays, while an unknown word
  // or a missing value gives `active`.
  return others.find((choice) => choice === value) ?? fallback;
}
