/*
 * Translates what Codex says of its models into catalog entries, and fits a wished thinking level
 * to a model. Window sizes and efforts come from a separate catalog, which is parsed first and
 * then looked up by model id for both listed and fallback models. A model that is missing there
 * still gets an entry, only without window fields. Unusable input is dropped or replaced by a
 * default.
 */
import { parseThinkingLevel, THINKING_LEVEL_ORDER, thinkingPresets } from '../../../lib/providers/thinking-levels.ts';
import type { CatalogModel, ThinkingPreset } from '../../../lib/types/provider-catalog.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, recordOf, textOf } from '../../../lib/wire-readers.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';

export interface CodexModelWindows {
  /**
   * A positive whole number: a model without one gets no entry at all.
   */
  defaultWindow: number;
  /** Never below the default. */
  maxWindow: number;
  /** How hard the model can be told to think. */
  efforts: string[];
}

/** By model. */
export type CodexWindowCatalog = ReadonlyMap<string, CodexModelWindows>;

export const THINKING_PRESETS: readonly ThinkingPreset[] = thinkingPresets(THINKING_LEVEL_ORDER);
/** Offered when Codex cannot say what it has. */
export const CODEX_FALLBACK_MODELS = ['gpt-6.2-sol', 'gpt-6.1-terra', 'gpt-6-luna', 'gpt-5.5'];

export function emptyCodexWindowCatalog(): CodexWindowCatalog {
  return new Map();
}

export function parseCodexWindowCatalog(value: unknown): CodexWindowCatalog {
  // Anything but a record with a list of models gives an empty catalog.
  const models = isRecord(value) ? (listOf(value, 'models') ?? []) : [];
  const windows = new Map<string, CodexModelWindows>();
  for (const model of models.filter(isRecord)) {
    const slug = textOf(model, 'slug', 'id');
    const defaultWindow = positiveCount(model, 'context_window', 'contextWindow');
    // A missing maximum counts as 0, so that the comparison below lifts it to the default window.
    const maximum = positiveCount(model, 'max_context_window', 'maxContextWindow') ?? 0;
    const efforts = (listOf(model, 'supported_reasoning_levels') ?? [])
      .filter(isRecord)
      .flatMap((level) => textOf(level, 'effort') ?? []);
    // Without a name or a default window the efforts are lost too. If a name comes twice, the
    // later entry wins.
    if (slug && defaultWindow !== undefined)
      windows.set(slug, { defaultWindow, maxWindow: Math.max(defaultWindow, maximum), efforts });
  }
  return windows;
}

/** What the user may choose between; empty for a model whose windows are not known. */
export function codexContextWindowOptions(windows: CodexModelWindows | undefined): number[] {
  // The set folds equal sizes, so a model whose maximum is its default offers one choice, not two.
  return windows ? [...new Set([windows.defaultWindow, windows.maxWindow])] : [];
}

export function mapCodexModel(
  value: unknown,
  windows: CodexWindowCatalog = emptyCodexWindowCatalog(),
): CatalogModel | undefined {
  if (!isRecord(value)) return undefined;
  const id = textOf(value, 'id', 'model');
  // Hidden models and those without an id are left out of the catalog.
  if (!id || value['hidden'] === true) return undefined;
  // Undefined, not an empty list, when no effort is usable; the reasoning flag below relies on
  // that.
  const presets = codexThinkingPresets(value['supportedReasoningEfforts']);
  const speeds = listOf(value, 'additionalSpeedTiers') ?? [];
  const tiers = (listOf(value, 'serviceTiers') ?? []).filter(isRecord).map((tier) => tier['id']);
  return withoutAbsent({
    id,
    providerId: 'openai',
    name: textOf(value, 'displayName', 'model') ?? id,
    reasoning: presets !== undefined,
    thinkingPresets: presets,
    attachment: codexModelSupportsAttachments(value),
    toolcall: true,
    ...windowFields(id, windows),
    fastSupported: speeds.includes('fast') || tiers.includes('priority'),
    ultrafastSupported: speeds.includes('ultrafast') || tiers.includes('ultrafast'),
  });
}

export function codexThinkingPresets(value: unknown): ThinkingPreset[] | undefined {
  const efforts = Array.isArray(value) ? value.filter(isRecord) : [];
  const presets = efforts.flatMap((entry): ThinkingPreset[] => {
    const id = textOf(entry, 'reasoningEffort', 'reasoning_effort');
    if (!id) return [];
    // An effort that is not among the presets is kept, with a label made from its id.
    const known = THINKING_PRESETS.find((preset) => preset.id === id);
    return [
      withoutAbsent({
        id,
        label: known?.label ?? readableLabel(id),
        description: textOf(entry, 'description') ?? known?.description,
      }),
    ];
  });
  return presets.length > 0 ? presets : undefined;
}

export function codexModelSupportsAttachments(model: UnknownRecord): boolean {
  const modalities = listOf(model, 'inputModalities', 'input_modalities');
  // A stated list decides by itself, even an empty one, which means no attachments.
  if (modalities)
    return modalities.some((modality) => typeof modality === 'string' && modality.toLowerCase() === 'image');
  const capabilities = recordOf(model, 'capabilities') ?? {};
  const answer = capabilities['vision'] ?? capabilities['attachment'];
  // A model that says nothing usable about images is taken to support them.
  return typeof answer === 'boolean' ? answer : true;
}

/**
 * Codex has not described these models, so they get all presets, copied so that entries don't
 * share one array, and no fast mode.
 */
export function fallbackCodexModels(windows: CodexWindowCatalog): CatalogModel[] {
  return CODEX_FALLBACK_MODELS.map((id) => ({
    id,
    providerId: 'openai',
    name: id,
    reasoning: true,
    thinkingPresets: [...THINKING_PRESETS],
    attachment: true,
    toolcall: true,
    fastSupported: false,
    ...windowFields(id, windows),
  }));
}

/** The nearest effort that the model knows: it refuses any other. */
export function codexEffort(thinkingLevel: string | undefined, efforts: readonly string[] = []): string | undefined {
  const level = parseThinkingLevel(thinkingLevel);
  // No wish stays no wish, and an effort that the model lists goes through unchanged, even if it
  // has no place in the level order.
  if (!thinkingLevel || efforts.includes(thinkingLevel)) return thinkingLevel;
  // No current model thinks less than that.
  if (efforts.length === 0) return level === 'minimal' ? 'low' : level;
  // Counts the steps between two levels in the order: places 1 and 4 are 3 apart.
  const distance = (effort: string) =>
    Math.abs(
      THINKING_LEVEL_ORDER.findIndex((each) => each === effort) -
        THINKING_LEVEL_ORDER.findIndex((each) => each === level),
    );
  // Efforts outside the order are dropped, since their index of -1 would give a false distance.
  // The sort is stable, so of two equally near efforts the one listed first wins. If none remains,
  // the result is undefined.
  return (
    level &&
    efforts
      .filter((effort) => parseThinkingLevel(effort))
      .toSorted((left, right) => distance(left) - distance(right))[0]
  );
}

function windowFields(id: string, catalog: CodexWindowCatalog): Pick<CatalogModel, 'contextWindow' | 'contextWindows'> {
  const windows = catalog.get(id);
  // For an unknown model the fields are absent altogether.
  return windows ? { contextWindow: windows.defaultWindow, contextWindows: codexContextWindowOptions(windows) } : {};
}

/**
 * Takes the first key with a usable value, so a zero, fraction or string under one spelling does
 * not hide a good count under the other.
 */
function positiveCount(record: UnknownRecord, ...keys: string[]): number | undefined {
  return keys
    .map((key) => record[key])
    .find((value): value is number => Number.isSafeInteger(value) && Number(value) > 0);
}

function readableLabel(name: string): string {
  // Runs of underscores and hyphens become one space: "extra_high" reads "Extra high".
  const words = name.replace(/[_-]+/g, ' ').trim();
  return words.charAt(0).toUpperCase() + words.slice(1);
}
