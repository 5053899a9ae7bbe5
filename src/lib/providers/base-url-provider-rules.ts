import { findAgent } from '../agents.ts';
import { readList } from '../formats/payload.ts';
import { parseThinkingLevel, type ThinkingLevel } from './thinking-levels.ts';
import {
  API_PACKAGES,
  type ApiStyle,
  type BaseUrlProvider,
  type BaseUrlProviderModel,
  type BaseUrlProviderUsageFormat,
  USAGE_FORMATS,
} from '../types/providers/base-url-provider.ts';
import type { ThinkingPreset } from '../types/provider-catalog.ts';
import { assertRecord, type UnknownRecord, validateEntityId } from '../validation.ts';
import { withoutAbsent } from '../without-absent.ts';

const MAX_PROVIDER_HEADERS = 32;
export const MAX_PROVIDER_MODELS = 1_000;
const MAX_THINKING_PRESETS = 16;
export const MAX_ROUTE_LENGTH = 2_048;
const CUSTOM_PROVIDER_DEFAULT_THINKING_LEVEL: ThinkingLevel = 'medium';

/** Model ids reach command lines, so none begins like an option. */
const MODEL_ID = /^(?!-)[\w.:/@+=~()[\]-]+$/;
const MAX_MODEL_ID_LENGTH = 128;
const PRESET_ID = /^[\w.-]+$/;
const ROUTE_CHARACTERS = /^[\w.~:/?#[\]@!$&'()*+,;=%-]*$/;
const ABSOLUTE_URL = /^https?:\/\//i;

export type ProviderFields = Omit<BaseUrlProvider, 'id' | 'createdAt' | 'updatedAt'>;

/** Whether the harness keeps its providers in a file of its own. */
export function hasNativeProviderCatalog(harnessId: string): boolean {
  return findAgent(harnessId)?.hasProviderFile === true;
}

export function apiStyleOf(npm: string): ApiStyle {
  if (npm === API_PACKAGES.responses) return 'responses';
  return npm === API_PACKAGES.anthropic ? 'anthropic' : 'chat';
}

export function isProviderModelId(id: string): boolean {
  return id.length <= MAX_MODEL_ID_LENGTH && MODEL_ID.test(id);
}

export function parseUsageFormat(value: unknown): BaseUrlProviderUsageFormat | undefined {
  return USAGE_FORMATS.find((format) => format === value);
}

export function parseRemovedModels(provider: UnknownRecord): string[] | undefined {
  const ids = readList(provider, 'removedModels').filter((id) => typeof id === 'string');
  return ids.length > 0 ? ids : undefined;
}

export const validateProviderHarnessId = (value: unknown): string =>
  validateEntityId(value, 'Base URL provider harness ID');
export const validateProviderId = (value: unknown): string => validateEntityId(value, 'Base URL provider ID');
export const validateProviderPackage = (value: unknown): string =>
  boundedString(value, 'Base URL provider npm package', 1, 256);
export const validateProviderName = (value: unknown): string => boundedString(value, 'Base URL provider name', 1, 256);
export const validateProviderBaseUrl = (value: unknown): string =>
  boundedString(value, 'Base URL provider base URL', 1, 2_048);

export function boundedString(value: unknown, label: string, minimum: number, maximum: number, kept = false): string {
  if (typeof value !== 'string') throw new TypeError(`${label} must be a string`);
  const text = kept ? value : value.trim();
  if (text.length < minimum || text.length > maximum || text.includes('\0')) throw new TypeError(`${label} is invalid`);
  return text;
}

/** A provider as it is to be saved. */
export function normalizeCreateInput(fields: UnknownRecord, providerId: string): ProviderFields {
  return withoutAbsent({
    harnessId: validateProviderHarnessId(fields['harnessId']),
    npm: validateProviderPackage(fields['npm']),
    name: validateProviderName(fields['name']),
    baseURL: validateProviderBaseUrl(fields['baseURL']),
    headers: normalizeHeaders(fields['headers']),
    models: parseModels(fields['models'] ?? []).map((model) =>
      withoutAbsent({
        ...model,
        providerId,
        defaultThinkingLevel:
          model.defaultThinkingLevel ?? (model.reasoning ? CUSTOM_PROVIDER_DEFAULT_THINKING_LEVEL : undefined),
      }),
    ),
    usagePath: normalizeUsagePath(fields['usagePath']),
    usageFormat: parseUsageFormat(fields['usageFormat']),
    modelsPath: normalizeUsagePath(fields['modelsPath'], 'Model list route'),
    enabled: fields['enabled'] !== false,
  });
}

/** Undefined when there are none. */
export function normalizeHeaders(value: unknown): Record<string, string> | undefined {
  if (value === undefined) return undefined;
  const entries = Object.entries(assertRecord(value, 'Base URL provider headers'));
  if (entries.length > MAX_PROVIDER_HEADERS) {
    throw new TypeError(`Base URL provider supports at most ${MAX_PROVIDER_HEADERS} custom headers`);
  }
  const headers = entries.map(([written, text]): [string, string] => {
    const name = boundedString(written, 'Header name', 1, 128);
    const header = boundedString(text, `Header "${name}"`, 0, 4_096, true);
    // A line end would begin another header.
    if (/[\r\n]/.test(name + header)) throw new TypeError(`Header "${name}" is invalid`);
    return [name, header];
  });
  return headers.length > 0 ? Object.fromEntries(headers) : undefined;
}

export function modelEntries(value: unknown): UnknownRecord[] {
  if (!Array.isArray(value)) throw new TypeError('Base URL provider models must be an array');
  if (value.length > MAX_PROVIDER_MODELS) {
    throw new TypeError(`Base URL provider supports at most ${MAX_PROVIDER_MODELS} models`);
  }
  return value.map((entry, index) => assertRecord(entry, `Model ${index}`));
}

/** The entry's id, which is added to `seen`. */
export function uniqueModelId(entry: UnknownRecord, index: number, seen: Set<string>): string {
  const id = boundedString(entry['id'] ?? entry['name'], `Model ${index} ID`, 1, MAX_MODEL_ID_LENGTH);
  if (seen.has(id)) throw new TypeError(`Duplicate model ID: ${id}`);
  seen.add(id);
  return id;
}

export function parseModels(value: unknown): Omit<BaseUrlProviderModel, 'providerId'>[] {
  const seen = new Set<string>();
  return modelEntries(value).map((entry, index) => {
    const id = uniqueModelId(entry, index, seen);
    if (!isProviderModelId(id)) throw new TypeError(`Model ID "${id}" contains unsupported characters`);
    return withoutAbsent({
      id,
      name: boundedString(entry['name'], `Model ${index} name`, 1, 256),
      contextWindow: optionalCount(entry['contextWindow'], `Model ${index} context window`),
      maxOutputTokens: optionalCount(entry['maxOutputTokens'], `Model ${index} max output tokens`),
      reasoning: entry['reasoning'] === true,
      thinkingPresets: parseThinkingPresets(entry['thinkingPresets']),
      defaultThinkingLevel: parseThinkingLevel(entry['defaultThinkingLevel']),
      vision: entry['vision'] === undefined ? undefined : entry['vision'] === true,
    });
  });
}

function parseThinkingPresets(value: unknown): ThinkingPreset[] | undefined {
  if (value === undefined) return undefined;
  if (!Array.isArray(value)) throw new TypeError('Thinking presets must be an array');
  if (value.length > MAX_THINKING_PRESETS) {
    throw new TypeError(`A model supports at most ${MAX_THINKING_PRESETS} thinking presets`);
  }
  const seen = new Set<string>();
  return value.map((entry, index) => {
    const place = `Thinking preset ${index}`;
    const { id: written, label, description } = assertRecord(entry, place);
    const id = boundedString(written, `${place} ID`, 1, 64);
    if (!PRESET_ID.test(id)) throw new TypeError(`Thinking preset ID "${id}" contains unsupported characters`);
    if (seen.has(id)) throw new TypeError(`Duplicate thinking preset ID: ${id}`);
    seen.add(id);
    return {
      id,
      label: boundedString(label, `${place} label`, 1, 128),
      ...(description !== undefined && {
        description: boundedString(description, `${place} description`, 0, 512, true),
      }),
    };
  });
}

function optionalCount(value: unknown, label: string): number | undefined {
  if (value === undefined) return undefined;
  if (typeof value === 'number' && Number.isSafeInteger(value) && value > 0) return value;
  throw new TypeError(`${label} must be a positive whole number`);
}

/** An absolute address or a path from the root; undefined for a blank text. */
export function normalizeUsagePath(value: unknown, label = 'Usage route'): string | undefined {
  if (value === undefined) return undefined;
  if (typeof value !== 'string') throw new TypeError(`${label} must be a string`);
  const route = value.trim();
  if (route === '') return undefined;
  const isAbsolute = ABSOLUTE_URL.test(route);
  if (isAbsolute && route.length > MAX_ROUTE_LENGTH) {
    throw new TypeError(`${label} URL must be at most ${MAX_ROUTE_LENGTH} characters`);
  }
  if (!(isAbsolute || route.startsWith('/')) || !ROUTE_CHARACTERS.test(route)) {
    const example = label === 'Usage route' ? '/status' : '/v1/models';
    throw new TypeError(`${label} must be an absolute http(s) URL or a path starting with / (e.g. ${example})`);
  }
  if (route.length > MAX_ROUTE_LENGTH) throw new TypeError(`${label} must be at most ${MAX_ROUTE_LENGTH} characters`);
  return route;
}

/** A route as a file holds it, where it may lack its leading slash. */
export function parseStoredRoute(value: unknown, label: string): string | undefined {
  if (value === undefined) return undefined;
  const route = boundedString(value, label, 0, MAX_ROUTE_LENGTH);
  if (!ROUTE_CHARACTERS.test(route)) throw new TypeError(`${label} is invalid`);
  return route || undefined;
}
