/*
 * Turns untyped provider requests into typed ones, throwing on the first value that breaks a rule.
 * Each exported parser asserts that it has a record, then combines shared helpers for identity,
 * changes or endpoint with the fields of its own request. Throughout, `undefined` means that a
 * field was not sent, while an empty string or empty object is a value the user chose. Keeping
 * those two apart is what lets an update clear one field and leave another alone.
 */
import {
  boundedString,
  MAX_ROUTE_LENGTH,
  modelEntries,
  normalizeHeaders,
  normalizeUsagePath,
  parseModels,
  parseUsageFormat,
  uniqueModelId,
  validateProviderBaseUrl,
  validateProviderHarnessId,
  validateProviderId,
  validateProviderName,
  validateProviderPackage,
} from '../../lib/providers/base-url-provider-rules.ts';
import { parseThinkingLevel } from '../../lib/providers/thinking-levels.ts';
import type {
  BaseUrlProviderInput,
  BaseUrlProviderPatch,
  EndpointRequest,
  FetchModelsRequest,
  ProviderClipboardModel,
  ProviderClipboardRequest,
  UsagePreviewRequest,
} from '../../lib/types/providers/base-url-provider.ts';
import { assertRecord, rejectUnknownFields, type UnknownRecord, validateBoolean } from '../../lib/validation.ts';
import { withoutAbsent } from '../../lib/without-absent.ts';

// What pages send about providers, checked before any service sees it.

const SHARED_FIELDS = [
  'npm',
  'name',
  'baseURL',
  'apiKey',
  'headers',
  'models',
  'usagePath',
  'usageFormat',
  'modelsPath',
  'enabled',
];

/**
 * Identity fields are read first and the optional changes laid over them. `npm`, `name` and
 * `baseURL` pass through both helpers: `parseIdentity` hands them to their validators even when
 * absent, which `parseChanges` does not.
 */
export function parseCreateRequest(value: unknown): BaseUrlProviderInput {
  const label = 'Base URL provider create request';
  const request = assertRecord(value, label);
  rejectUnknownFields(request, [...SHARED_FIELDS, 'harnessId', 'id'], label);
  return withoutAbsent({ ...parseIdentity(request), ...parseChanges(request) });
}

export function parseUpdateRequest(value: unknown): BaseUrlProviderPatch {
  const label = 'Base URL provider update request';
  const request = assertRecord(value, label);
  // `harnessId` and `id` are not among the accepted fields, so a patch has no way to name another
  // provider or move this one.
  rejectUnknownFields(request, [...SHARED_FIELDS, 'removeApiKey'], label);
  return withoutAbsent({ ...parseChanges(request), removeApiKey: flag(request, 'removeApiKey') });
}

/**
 * Keeps what the form holds as text: headers stay one string of up to 16,384 characters here,
 * where create and update requests turn them into an object. A missing `enabled` counts as true,
 * and an explicit false stays false.
 */
export function parseCopyClipboardRequest(value: unknown): ProviderClipboardRequest {
  const request = assertRecord(value, 'Base URL provider clipboard copy request');
  return withoutAbsent({
    ...parseIdentity(request),
    apiKey: optional(request['apiKey'], parseApiKey),
    headers: optional(request['headers'], (text) => preserveStr(text, 'Headers', 0, 16_384)),
    usagePath: optional(request['usagePath'], (text) => preserveStr(text, 'Usage route', 0, MAX_ROUTE_LENGTH)),
    usageFormat: parseUsageFormat(request['usageFormat']),
    modelsPath: optional(request['modelsPath'], parseModelsPath),
    models: parseClipboardModels(request['models']),
    enabled: flag(request, 'enabled') ?? true,
  });
}

/**
 * `modelsPath` is checked for type and length but not normalized here, unlike in create and update
 * requests.
 */
export function parseFetchModelsRequest(value: unknown): FetchModelsRequest {
  const request = assertRecord(value, 'Base URL provider fetch-models request');
  return {
    ...parseEndpoint(request),
    modelsPath: optional(request['modelsPath'], parseModelsPath),
    force: flag(request, 'force'),
  };
}

export function parseUsagePreviewRequest(value: unknown): UsagePreviewRequest {
  const request = assertRecord(value, 'Base URL provider usage preview request');
  const usagePath = normalizeUsagePath(preserveStr(request['usagePath'], 'Usage route', 1, MAX_ROUTE_LENGTH));
  // Text of the right length can still normalize to nothing. A preview has no use for that,
  // whereas `parseChanges` turns the same result into an empty string.
  if (usagePath === undefined) throw new TypeError('A usage route is required to preview usage');
  return { ...parseEndpoint(request), usagePath, usageFormat: optional(request['usageFormat'], parseFormatText) };
}

function parseIdentity(request: UnknownRecord) {
  return {
    harnessId: validateProviderHarnessId(request['harnessId']),
    id: optional(request['id'], validateProviderId),
    npm: validateProviderPackage(request['npm']),
    name: validateProviderName(request['name']),
    baseURL: validateProviderBaseUrl(request['baseURL']),
  };
}

/**
 * A route or format that normalizes to `undefined` is replaced by an empty string. Without that,
 * clearing a usage route would look the same as not sending it, and the old one would stay.
 */
function parseChanges(request: UnknownRecord): BaseUrlProviderPatch {
  return withoutAbsent({
    npm: optional(request['npm'], validateProviderPackage),
    name: optional(request['name'], validateProviderName),
    baseURL: optional(request['baseURL'], validateProviderBaseUrl),
    apiKey: optional(request['apiKey'], parseApiKey),
    headers: optional(request['headers'], parseHeaders),
    models: optional(request['models'], parseModels),
    usagePath: optional(request['usagePath'], (route) => normalizeUsagePath(route) ?? ''),
    usageFormat: optional(request['usageFormat'], parseFormatText),
    modelsPath: optional(request['modelsPath'], (route) => normalizeUsagePath(route, 'Model list route') ?? ''),
    enabled: flag(request, 'enabled'),
  });
}

function parseEndpoint(request: UnknownRecord): EndpointRequest {
  return {
    baseURL: validateProviderBaseUrl(request['baseURL']),
    harnessId: optional(request['harnessId'], validateProviderHarnessId),
    id: optional(request['id'], validateProviderId),
    apiKey: optional(request['apiKey'], parseApiKey),
    headers: optional(request['headers'], parseHeaders),
  };
}

/**
 * `seen` lives for one request, so ids are compared within the submitted list only. An entry with
 * just an id and a name gets `reasoning` false and `vision` true, since the first needs an exact
 * true and the second an exact false. Token limits are text: a missing or null one becomes empty,
 * and the number 8192 is refused where the string "8192" passes.
 */
function parseClipboardModels(value: unknown): ProviderClipboardModel[] {
  const seen = new Set<string>();
  return modelEntries(value).map((entry, index) => ({
    id: uniqueModelId(entry, index, seen),
    name: boundedString(entry['name'], `Model ${index} name`, 1, 256),
    contextWindow: preserveStr(entry['contextWindow'] ?? '', `Model ${index} context window`, 0, 32),
    maxOutputTokens: preserveStr(entry['maxOutputTokens'] ?? '', `Model ${index} max output tokens`, 0, 32),
    reasoning: entry['reasoning'] === true,
    defaultThinkingLevel: parseThinkingLevel(entry['defaultThinkingLevel']) ?? '',
    vision: entry['vision'] !== false,
  }));
}

const parseApiKey = (value: unknown) => boundedString(value, 'API key', 1, 8_192);
/** An empty object says that there are to be none. */
const parseHeaders = (value: unknown) => normalizeHeaders(value) ?? {};
const parseModelsPath = (value: unknown) => preserveStr(value, 'Model list route', 0, MAX_ROUTE_LENGTH);
/**
 * Limits the length before parsing, and keeps an unset format as an empty string so that it still
 * counts as sent.
 */
const parseFormatText = (value: unknown) => parseUsageFormat(preserveStr(value, 'Usage format', 0, 64)) ?? '';
/**
 * An absent flag stays `undefined` instead of becoming false, so an update does not switch off
 * what it never mentioned.
 */
const flag = (request: UnknownRecord, name: string) => optional(request[name], (value) => validateBoolean(value, name));

/**
 * Null is not absent: it goes to the parser, which decides whether to accept it.
 */
function optional<T>(value: unknown, parse: (value: unknown) => T): T | undefined {
  return value === undefined ? undefined : parse(value);
}

/**
 * Returns the text exactly as given, without trimming. Both bounds are inclusive and count UTF-16
 * units. A NUL character is refused with the same message as a wrong length, so "a\0b" fails even
 * where three characters are allowed.
 */
function preserveStr(value: unknown, label: string, minimum: number, maximum: number): string {
  if (typeof value !== 'string') throw new TypeError(`${label} must be a string`);
  if (value.length < minimum || value.length > maximum || value.includes('\0')) {
    throw new TypeError(`${label} must be a string between ${minimum} and ${maximum} characters`);
  }
  return value;
}
