/*
 * Turns what Claude Code reports about its models into the catalog the app shows, and maps the
 * app's choices of effort and context size back to the program's terms. Discovery asks the program
 * once, keeps the entries that have a value and adds context windows to each. A fixed catalog with
 * a single default model covers the case without a list, and custom providers get one from their
 * own configuration. The same effort presets serve all three.
 */
import { THINKING_LEVEL_ORDER, thinkingPresets } from '../../../lib/providers/thinking-levels.ts';
import type { ThinkingLevel } from '../../../lib/providers/thinking-levels.ts';
import type { BaseUrlProvider } from '../../../lib/types/providers/base-url-provider.ts';
import type { CatalogModel, ProviderCatalog, ThinkingPreset } from '../../../lib/types/provider-catalog.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import { baseUrlModels } from '../base-url-models.ts';
import { resolveHarnessRuntime } from '../harness-runtime.ts';
import type { ControlAnswer, ControlQuestion } from './claude-control.ts';
import { CLAUDE_HARNESS_ID, textField } from './claude-messages.ts';

/** Below the time that catalog discovery gives a driver. */
const CLAUDE_MODEL_DISCOVERY_TIMEOUT_MS = 20_000;
const LARGE_CONTEXT_WINDOW = 1_000_000;
const STANDARD_CONTEXT_WINDOW = 200_000;

/** The program knows no lower effort than `low` and none above `max`. */
const CLAUDE_EFFORTS: Readonly<Record<ThinkingLevel, string>> = {
  minimal: 'low',
  low: 'low',
  medium: 'medium',
  high: 'high',
  xhigh: 'xhigh',
  max: 'max',
  ultra: 'max',
};
/**
 * Several levels share an effort, so the Set keeps each effort once, in order of first appearance:
 * low, medium, high, xhigh, max.
 */
const THINKING_PRESETS: readonly ThinkingPreset[] = thinkingPresets([...new Set(Object.values(CLAUDE_EFFORTS))]);

export function claudeEffort(thinkingLevel: string | undefined): string {
  // The search narrows free text to a known level. 'ultra' gives 'max', while an unknown or absent
  // level gives 'medium'.
  const level = THINKING_LEVEL_ORDER.find((each) => each === thinkingLevel);
  return CLAUDE_EFFORTS[level ?? 'medium'];
}

/** The program takes the size of the context as a part of the model's name. */
export function modelForWindow(modelId: string | undefined, contextWindow: number | undefined): string | undefined {
  // A window of another size says nothing about the suffix, so the name is left as it is.
  if (!modelId || (contextWindow !== LARGE_CONTEXT_WINDOW && contextWindow !== STANDARD_CONTEXT_WINDOW)) return modelId;
  // Taking the suffix off first keeps it from being added twice. At 1,000,000 both 'opus' and
  // 'opus[1m]' give 'opus[1m]'; at 200,000 both give 'opus'.
  const plain = modelId.replace(/\[1m\]$/, '');
  return contextWindow === LARGE_CONTEXT_WINDOW ? `${plain}[1m]` : plain;
}

/** The models that the signed-in account can choose, as the program itself lists them. */
export async function discoverClaudeModels(
  ask: (question: ControlQuestion) => Promise<ControlAnswer>,
): Promise<CatalogModel[]> {
  if (!(await resolveHarnessRuntime('claude'))) throw new Error('Claude Code CLI is unavailable');
  const answer = await ask({
    requestId: 'models',
    request: { subtype: 'initialize' },
    timeoutMs: CLAUDE_MODEL_DISCOVERY_TIMEOUT_MS,
  });
  // Only undefined counts as a timeout. An answer without a list of models gives an empty result
  // and no error.
  if (answer === undefined) throw new Error('Claude Code model discovery timed out');
  const entries = Array.isArray(answer?.['models']) ? answer['models'].filter(isRecord) : [];
  return entries
    .filter((entry) => textField(entry, 'value'))
    .map((entry) => {
      // The windows are worked out here and not in `mapClaudeModel`, so a caller of that method
      // alone gets a model without them.
      const contextWindow = nativeContextWindow(entry);
      const contextWindows = claudeContextWindows(contextWindow);
      return { ...mapClaudeModel(entry), contextWindow, ...(contextWindows && { contextWindows }) };
    });
}

export function mapClaudeModel(entry: UnknownRecord): CatalogModel {
  const reasoning = entry['supportsEffort'] === true || entry['supportsAdaptiveThinking'] === true;
  const efforts: unknown[] = Array.isArray(entry['supportedEffortLevels']) ? entry['supportedEffortLevels'] : [];
  // A model that reasons but lists no effort levels gets an empty list of presets; one that does
  // not reason gets no list. Levels that are not among the presets are ignored.
  return withoutAbsent({
    id: textField(entry, 'value') ?? '',
    providerId: 'anthropic',
    name: claudeModelName(entry),
    resolvedId: textField(entry, 'resolvedModel'),
    reasoning,
    thinkingPresets: reasoning ? THINKING_PRESETS.filter(({ id }) => efforts.includes(id)) : undefined,
    attachment: true,
    toolcall: true,
    fastSupported: entry['supportsFastMode'] === true,
  });
}

/** Some versions lead the description with the full model name, others keep only a subtitle there. */
export function claudeModelName(entry: UnknownRecord): string {
  const value = textField(entry, 'value') ?? '';
  const displayName = (textField(entry, 'displayName') ?? '').trim();
  const headline = (textField(entry, 'description') ?? '').split(' · ', 1)[0]?.trim() ?? '';
  const family = displayName.split(/\s+/, 1)[0] ?? '';
  // The headline is trusted as a name only if it begins with the first word of the display name.
  // 'Opus' with 'Opus Big · For hard tasks' gives 'Opus Big'; with 'For hard tasks' it stays
  // 'Opus'.
  const namesFamily = family !== '' && headline.toLowerCase().startsWith(family.toLowerCase());
  const name = namesFamily ? headline : displayName || headline;
  if (name === '') return value;
  // The default entry keeps its display name, even when the headline names the model behind it,
  // and never gets the suffix below.
  if (value === 'default') return displayName || name;
  const resolved = textField(entry, 'resolvedModel');
  // A value that resolves to another id is an alias, which the suffix shows.
  return resolved !== undefined && resolved !== value ? `${name} (latest)` : name;
}

export function anthropicCatalog(models: CatalogModel[]): ProviderCatalog {
  return { id: 'anthropic', name: 'Anthropic', harnessId: CLAUDE_HARNESS_ID, models };
}

/** Stands in when the program cannot say which models there are. */
export function fallbackCatalog(): ProviderCatalog {
  return {
    ...anthropicCatalog([fallbackClaudeModel()]),
    catalogStatus: 'unavailable',
    catalogMessage: 'Claude Code could not report account-selectable models; using Default.',
  };
}

export function customProviderCatalog(provider: BaseUrlProvider): ProviderCatalog {
  const { id, name } = provider;
  // Each custom model is offered the full set of presets, since no effort levels are reported for
  // it here.
  return { id, name, harnessId: CLAUDE_HARNESS_ID, models: baseUrlModels(provider, THINKING_PRESETS) };
}

function fallbackClaudeModel(): CatalogModel {
  return {
    id: 'default',
    providerId: 'anthropic',
    name: 'Default',
    reasoning: true,
    thinkingPresets: [...THINKING_PRESETS],
    attachment: true,
    toolcall: true,
    fastSupported: false,
    contextWindow: STANDARD_CONTEXT_WINDOW,
  };
}

function nativeContextWindow(entry: UnknownRecord): number {
  // Either sign is enough: an id that ends in '[1m]', or a description with '1M' as a word of its
  // own or '1 million'. Text such as '11m' does not match. Without a sign the standard window is
  // assumed.
  const isLarge =
    [entry['value'], entry['resolvedModel']].some((id) => typeof id === 'string' && id.endsWith('[1m]')) ||
    /\b1m\b|1 million/i.test(textField(entry, 'description') ?? '');
  return isLarge ? LARGE_CONTEXT_WINDOW : STANDARD_CONTEXT_WINDOW;
}

/** A large window costs more, so the smaller one stays a choice. */
function claudeContextWindows(native: number): number[] | undefined {
  return native === LARGE_CONTEXT_WINDOW ? [STANDARD_CONTEXT_WINDOW, LARGE_CONTEXT_WINDOW] : undefined;
}
