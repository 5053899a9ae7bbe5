/*
 * Translates providers between Pi's config entries and the app's records. Reading runs through
 * piProvider, which maps each model with piModel and gives null when no usable provider remains.
 * Writing runs through serializePiProvider and serializePiModel, which lay the record's values
 * over the entry that is already there. Both directions judge the API with packageOf, so an entry
 * is compared before a write by the same rule that read it.
 */
import { apiStyleOf } from '../../../../lib/providers/base-url-provider-rules.ts';
import { readFlag, readList, readRecord, readString } from '../../../../lib/formats/payload.ts';
import { isLocalDevelopmentUrl } from '../../../../lib/local-development-url.ts';
import { parseThinkingLevel, thinkingPresets } from '../../../../lib/providers/thinking-levels.ts';
import {
  API_PACKAGES,
  type BaseUrlProvider,
  type BaseUrlProviderModel,
} from '../../../../lib/types/providers/base-url-provider.ts';
import { isRecord, type UnknownRecord } from '../../../../lib/validation.ts';
import { withoutAbsent } from '../../../../lib/without-absent.ts';
import { PI_AGENT_ID } from '../../../../lib/agents.ts';
import { PI_THINKING_LEVELS } from '../../../drivers/pi/pi-thinking.ts';
import { accessFields, DEFAULT_LEVEL_KEY, harnessBaseUrl, positiveCount, readAccess } from './entry-fields.ts';

const PI_APIS = { chat: 'openai-completions', responses: 'openai-responses', anthropic: 'anthropic-messages' };
const PI_PRESETS = thinkingPresets(PI_THINKING_LEVELS.filter((level) => level !== 'off'));

export function piProvider(id: string, entry: unknown, enabled: boolean): BaseUrlProvider | null {
  const baseURL = readString(entry, 'baseUrl') || readString(entry, 'baseURL');
  // A model without an id comes back as null and drops out here, so one bad model does not cost
  // the provider its others.
  const models = readList(entry, 'models').flatMap((model) => piModel(id, model) ?? []);
  if (!isRecord(entry) || !baseURL || models.length === 0) return null;
  const name = readString(entry, 'name') || id;
  const state = { enabled, createdAt: 0, updatedAt: 0 };
  return { id, harnessId: PI_AGENT_ID, npm: packageOf(entry), name, baseURL, models, ...state, ...readAccess(entry) };
}

/**
 * An API that is missing or has another name counts as chat, so reading never fails on it.
 */
function packageOf({ api }: UnknownRecord): string {
  if (api === PI_APIS.responses) return API_PACKAGES.responses;
  return api === PI_APIS.anthropic ? API_PACKAGES.anthropic : API_PACKAGES.chat;
}

function piModel(providerId: string, entry: unknown): BaseUrlProviderModel | null {
  const id = readString(entry, 'id');
  if (!id || !isRecord(entry)) return null;
  const reasoning = readFlag(entry, 'reasoning');
  // `vision` is false, not absent, when `input` is missing or lacks 'image'.
  return withoutAbsent({
    id,
    providerId,
    name: readString(entry, 'name') || id,
    contextWindow: positiveCount(entry['contextWindow']),
    maxOutputTokens: positiveCount(entry['maxTokens']),
    reasoning,
    vision: readList(entry, 'input').includes('image'),
    thinkingPresets: reasoning ? PI_PRESETS : undefined,
    defaultThinkingLevel: parseThinkingLevel(entry[DEFAULT_LEVEL_KEY]),
  });
}

/** What the user wrote into the entry beside the app's fields stays, also an API that the app has no name for. */
export function serializePiProvider(existing: UnknownRecord, record: BaseUrlProvider, apiKey: string): UnknownRecord {
  const isLocal = isLocalDevelopmentUrl(record.baseURL);
  // Looked up only by id. A model that stands in the entry but not in the record is not written
  // back.
  const known = readList(existing, 'models').filter(isRecord);
  // Later keys win, so the record's values replace the entry's. With an `api` of 'x', packageOf
  // gives the chat package: a record still on that package writes 'x' back, and one moved to
  // another package gets the name from PI_APIS.
  return {
    ...existing,
    name: record.name,
    baseUrl: harnessBaseUrl(record),
    api: (packageOf(existing) === record.npm && existing['api']) || PI_APIS[apiStyleOf(record.npm)],
    apiKey,
    ...accessFields(record),
    models: record.models.map((model) =>
      serializePiModel(
        known.find(({ id }) => id === model.id),
        model,
        isLocal,
      ),
    ),
  };
}

/**
 * A model new to the entry has no `existing`, and spreading undefined adds nothing. The user's own
 * `compat` is spread last, so a supportsDeveloperRole set there beats the false given here.
 */
function serializePiModel(existing: UnknownRecord | undefined, model: BaseUrlProviderModel, isLocal: boolean) {
  const { id, name, reasoning, vision } = model;
  return {
    ...existing,
    id,
    name,
    reasoning,
    contextWindow: model.contextWindow,
    maxTokens: model.maxOutputTokens,
    // Pi sends no images to a model whose entry is silent on them.
    input: vision === false ? ['text'] : ['text', 'image'],
    // Servers on this machine seldom know the role that Pi gives the instructions for a reasoning model.
    ...(reasoning && isLocal && { compat: { supportsDeveloperRole: false, ...readRecord(existing, 'compat') } }),
    [DEFAULT_LEVEL_KEY]: model.defaultThinkingLevel,
  };
}
