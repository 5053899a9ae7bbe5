/*
 * Works out which models the app can offer for this program and what they can do. The help text is
 * parsed into capabilities, which apply to the program as a whole and are copied onto each model
 * built from the JSON files in its data folder. Rows are sorted within their file, turned into
 * models, grouped by provider and freed of duplicates. Missing or unreadable files shorten the
 * list instead of failing it, and an empty list becomes one default entry.
 */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { parseThinkingLevel, thinkingPresets } from '../../../lib/providers/thinking-levels.ts';
import type { CatalogModel, ProviderCatalog } from '../../../lib/types/provider-catalog.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, numberOf, textOf } from '../../../lib/wire-readers.ts';
import { readJson } from '../../base/stored-files.ts';

export const MUSE_HARNESS_ID = 'muse';
/** Below the home. */
export const MUSE_DATA = '.local/share/muse';
const DEFAULT_PROVIDER = 'meta';

/** What the installed release can do, by its help. */
export interface MuseCliCapabilities {
  reasoningEfforts: string[];
  attachments: boolean;
  toolCalls: boolean;
}

/**
 * Reads the efforts from one line of the help: `Meta reasoning effort: low|high` is split at the
 * bars and trimmed, and a name that parseThinkingLevel does not know is dropped. Without that line
 * the list is empty, and the models then count as not reasoning.
 */
export function parseMuseCliCapabilities(help: string): MuseCliCapabilities {
  const [, efforts = ''] = /Meta reasoning effort:\s*(.*)/i.exec(help) ?? [];
  return {
    reasoningEfforts: efforts.split('|').flatMap((effort) => parseThinkingLevel(effort.trim()) ?? []),
    attachments: /^\s*--image\s+<PATH>/m.test(help),
    toolCalls: /^\s*--disable-(?:shell|write)\b/m.test(help),
  };
}

/** The models that Zado Code has noted for itself; before its first run, whichever it picks. */
export async function readMuseModelCatalog(
  home: string,
  capabilities: MuseCliCapabilities,
): Promise<ProviderCatalog[]> {
  const folder = join(home, MUSE_DATA, 'model-catalog');
  // A folder that does not exist yet counts as empty, and one unreadable file below costs its own
  // rows but not those of the others.
  const names = (await readdir(folder).catch(() => [])).filter((name) => name.endsWith('.json'));
  const files = await Promise.all(names.map((name) => readJson(join(folder, name)).catch(() => undefined)));
  const listed = files.filter(isRecord).flatMap((file) =>
    (listOf(file, 'rows') ?? [])
      .filter(isRecord)
      .toSorted(compareRows)
      .flatMap((row) => museModel(row, textOf(file, 'provider_id') ?? DEFAULT_PROVIDER, capabilities)),
  );
  const models =
    listed.length > 0
      ? listed
      : museModel({ model_id: 'default', display_label: 'Default' }, DEFAULT_PROVIDER, capabilities);
  // Map.groupBy keeps the order in which providers first appear, so the sorting of the rows
  // survives the grouping. Of two models with the same id the earlier one stays.
  return [...Map.groupBy(models, ({ providerId }) => providerId)].map(([id, group]) => ({
    id,
    name: id === DEFAULT_PROVIDER ? 'Meta' : id,
    harnessId: MUSE_HARNESS_ID,
    // The files of two profiles may name the same model.
    models: group.filter((model, index) => group.findIndex((other) => other.id === model.id) === index),
  }));
}

function compareRows(left: UnknownRecord, right: UnknownRecord): number {
  // Negative when the flag is set on the left row alone: 0 - 1 = -1 puts it in front. Equal flags
  // give 0, which lets the next criterion decide.
  const first = (flag: string) => Number(right[flag] === true) - Number(left[flag] === true);
  const order = (row: UnknownRecord) => numberOf(row, 'display_order') ?? 0;
  return first('is_default') || first('is_current') || order(left) - order(right);
}

function museModel(row: UnknownRecord, providerId: string, capabilities: MuseCliCapabilities): CatalogModel[] {
  const id = textOf(row, 'model_id');
  // A row without an id cannot be chosen, so it adds nothing to the caller's flatMap.
  if (!id) return [];
  const { reasoningEfforts, attachments, toolCalls } = capabilities;
  const reasoning = reasoningEfforts.length > 0;
  const contextWindow = numberOf(row, 'context_limit');
  return [
    {
      id,
      providerId,
      name: textOf(row, 'display_label') || id,
      reasoning,
      ...(reasoning && { thinkingPresets: thinkingPresets(reasoningEfforts) }),
      attachment: attachments,
      toolcall: toolCalls,
      ...(contextWindow && { contextWindow }),
    },
  ];
}
