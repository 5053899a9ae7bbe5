/*
 * Turns an untrusted stored document into a complete set of settings, without throwing over a
 * value of the wrong kind. `readStoredConfig` first lays the document over the defaults by kind
 * alone, then reads again each field that needs a closer look: nested objects, ranges, lists and
 * fixed choices. The small helpers at the end answer undefined for a value they can't use, and
 * their callers turn that into a default, a left-out key or a dropped entry. Nothing here keeps
 * state between calls, but parts of the default objects can be shared with the result, so a caller
 * should not change it in place.
 */
import { normalizeVoiceRecordingShortcut } from '../../lib/speech/voice-shortcut.ts';
import { DEFAULT_BROWSER_SEARCH_ENGINE_ID, sanitizeCustomSearchEngines } from '../../lib/browser/search-engines.ts';
import {
  AGENT_ROLES,
  type AgentDefaults,
  type AgentModelSelection,
  BACKGROUND_MODES,
  CONTRAST_LEVELS,
  DESIGN_ASSIGNMENT_OUTPUTS,
  type DesignAssignment,
  type IdeLanguageServer,
  type LocalAiServerEntry,
  MAX_BACKGROUND_WAKE_LEAD_MS,
  MAX_BROWSER_HISTORY_LIMIT,
  MAX_MAX_BACKGROUND_WAKE_HOLD_MS,
  MIN_MAX_BACKGROUND_WAKE_HOLD_MS,
  MODEL_PROFILE_INFERENCE_MODES,
  MODEL_PROFILE_PERMISSION_LEVELS,
  type ModelProfile,
  type SpeechSettings,
  type StoredAppConfig,
  TDL_CLEANUP_CATEGORIES,
  UNLOAD_OPTIONS,
} from '../../lib/types/app-config.ts';
import { MAX_LOCAL_SERVERS, validateLlamaCppServers } from '../../lib/local-ai/server-entry.ts';
import { isRecord, type UnknownRecord } from '../../lib/validation.ts';
import { DEFAULT_CONFIG, DEFAULT_SPEECH_SETTINGS } from './app-config-defaults.ts';

/**
 * These caps shorten what is too long instead of rejecting it, so an oversized document still
 * loads with its first entries.
 */
const MAX_KEYBINDINGS = 400;
const MAX_MODEL_PROFILES = 24;
const MAX_DESIGN_ASSIGNMENTS = 12;
const MAX_AUXILIARY_AGENTS = 32;

/**
 * The settings of a stored document: laid over the defaults, each value of the right kind and within its range.
 * Never fails; keys it does not know are kept.
 */
export function readStoredConfig(document: unknown): StoredAppConfig {
  // These three are taken out before the overlay, which passes keys without a default through
  // unchecked. Left in `stored`, a bad value would reach the result by way of `simple`, because
  // `optional` adds no key that could replace it.
  const { ideLanguageServers, lastFolderDialogPath, lastAttachmentDialogPath, ...stored } = isRecord(document)
    ? document
    : {};
  const defaults = DEFAULT_CONFIG;
  // Compares kinds only, and only at the top level: a nested object of the document replaces the
  // default one whole, even if half its fields are missing. That is why nested settings are laid
  // over their own defaults again below.
  const simple = overlay(defaults, stored);
  // The key serves for the lookup only; the caller passes the matching default itself, so both
  // must name the same setting.
  const clamped = (key: keyof UnknownRecord, fallback: number, minimum: number, maximum: number): number =>
    clamp(stored[key], fallback, minimum, maximum);
  // Later keys win, so `simple` has to come first. A `browserHistoryLimit` of -5 is a number and
  // passes the overlay, but the clamped value further down replaces it with 1. A new setting with
  // a range, a fixed choice or nested fields needs its own line here; a plain boolean or string is
  // covered by the overlay.
  return {
    ...simple,
    keybindings: readKeybindings(stored['keybindings']),
    contrastLevel: oneOf(stored['contrastLevel'], CONTRAST_LEVELS, defaults.contrastLevel),
    inAppNotificationSound: overlay(defaults.inAppNotificationSound, stored['inAppNotificationSound']),
    agentDefaults: readAgentDefaults(stored['agentDefaults']),
    auxiliaryAgents: readAuxiliaryAgents(stored['auxiliaryAgents']),
    modelProfiles: readList(stored['modelProfiles'], readModelProfile, MAX_MODEL_PROFILES),
    design: {
      assignments: readList(field(stored['design'], 'assignments'), readDesignAssignment, MAX_DESIGN_ASSIGNMENTS),
    },
    mediaGeneration: {
      providerId: text(field(stored['mediaGeneration'], 'providerId')) ?? defaults.mediaGeneration.providerId,
    },
    memory: overlay(defaults.memory, stored['memory']),
    sound: readSpeechSettings(stored['sound']),
    prototypeCdnAllowlist: texts(stored['prototypeCdnAllowlist']) ?? defaults.prototypeCdnAllowlist,
    browserSearchEngine:
      simple.browserSearchEngine.trim() === '' ? DEFAULT_BROWSER_SEARCH_ENGINE_ID : simple.browserSearchEngine,
    browserCustomSearchEngines: sanitizeCustomSearchEngines(stored['browserCustomSearchEngines']),
    browserHistoryLimit: clamped('browserHistoryLimit', defaults.browserHistoryLimit, 1, MAX_BROWSER_HISTORY_LIMIT),
    backgroundMode: oneOf(stored['backgroundMode'], BACKGROUND_MODES, defaults.backgroundMode),
    backgroundWakeLeadMs: clamped(
      'backgroundWakeLeadMs',
      defaults.backgroundWakeLeadMs,
      0,
      MAX_BACKGROUND_WAKE_LEAD_MS,
    ),
    maxBackgroundWakeHoldMs: clamped(
      'maxBackgroundWakeHoldMs',
      defaults.maxBackgroundWakeHoldMs,
      MIN_MAX_BACKGROUND_WAKE_HOLD_MS,
      MAX_MAX_BACKGROUND_WAKE_HOLD_MS,
    ),
    llamaCppServers: readLocalServers(stored['llamaCppServers']),
    llamaCppUnload: oneOf(stored['llamaCppUnload'], UNLOAD_OPTIONS, defaults.llamaCppUnload),
    tdlCleanupRetentionDays: clamped('tdlCleanupRetentionDays', defaults.tdlCleanupRetentionDays, 1, 365),
    tdlCleanupExcludedCategories: readCleanupCategories(stored['tdlCleanupExcludedCategories']),
    conflictFileMaxBytes: clamped('conflictFileMaxBytes', defaults.conflictFileMaxBytes, 65_536, 33_554_432),
    ...optional('ideLanguageServers', languageServers(ideLanguageServers)),
    ...optional('lastFolderDialogPath', text(lastFolderDialogPath)),
    ...optional('lastAttachmentDialogPath', text(lastAttachmentDialogPath)),
  };
}

/** The defaults with every stored field of the same kind laid over them. Fields without a default are kept. */
function overlay<T extends object>(defaults: T, stored: unknown): T {
  // Even without a usable document the caller gets a new object, so `readAgentDefaults` can assign
  // to it without changing the shared defaults. The copy is shallow: nested objects and arrays
  // remain those of the defaults.
  if (!isRecord(stored)) return { ...defaults };
  // The defaults are spread last, so at this point they hide every stored value of the same name
  // and only unknown keys survive from the document. The loop then lets the stored values of the
  // right kind back in.
  const merged: T = { ...stored, ...defaults };
  for (const key in defaults) {
    const value = stored[key];
    // A missing key gives undefined, which differs in kind from any defined default, so the
    // default stays.
    if (isSameKind(value, defaults[key])) merged[key] = value;
  }
  return merged;
}

/**
 * `typeof` answers 'object' for null, arrays and records alike, so the two further comparisons
 * keep them apart. With a default of [], a stored {} or null is refused; with a default of null,
 * only null is accepted.
 */
function isSameKind<T>(value: unknown, sample: T): value is T {
  return (
    typeof value === typeof sample &&
    Array.isArray(value) === Array.isArray(sample) &&
    (value === null) === (sample === null)
  );
}

/**
 * Nested groups such as `cues` and `refinementFlags` are overlaid one by one, so a document that
 * stores a single flag keeps the defaults of the others. A shortcut is first completed from its
 * defaults and then normalized; if normalizing yields nothing, the whole default shortcut is used
 * instead of a mixture.
 */
function readSpeechSettings(stored: unknown): SpeechSettings {
  const defaults = DEFAULT_SPEECH_SETTINGS;
  // The key picks both the stored value and its default, so the three unload settings can't be
  // crossed.
  const unload = (key: 'asrUnload' | 'cleanupUnload' | 'ttsUnload') =>
    oneOf(field(stored, key), UNLOAD_OPTIONS, defaults[key]);
  return {
    ...overlay(defaults, stored),
    preferredLanguages: texts(field(stored, 'preferredLanguages')) ?? defaults.preferredLanguages,
    refinementFlags: overlay(defaults.refinementFlags, field(stored, 'refinementFlags')),
    remoteCleanupSelection: oneOf(
      field(stored, 'remoteCleanupSelection'),
      ['conversation', 'fixed'],
      defaults.remoteCleanupSelection,
    ),
    ...optional('remoteCleanupModelId', text(field(stored, 'remoteCleanupModelId'))),
    ...optional('asrModelId', text(field(stored, 'asrModelId'))),
    ...optional('cleanupModelId', text(field(stored, 'cleanupModelId'))),
    ...optional('ttsModelId', text(field(stored, 'ttsModelId'))),
    historyLimit: clamp(field(stored, 'historyLimit'), defaults.historyLimit, 1, 500),
    cues: overlay(defaults.cues, field(stored, 'cues')),
    voiceRecordingShortcut:
      normalizeVoiceRecordingShortcut(
        overlay(defaults.voiceRecordingShortcut, field(stored, 'voiceRecordingShortcut')),
      ) ?? defaults.voiceRecordingShortcut,
    asrUnload: unload('asrUnload'),
    cleanupUnload: unload('cleanupUnload'),
    ttsUnload: unload('ttsUnload'),
  };
}

function readKeybindings(stored: unknown): Record<string, string> {
  // Filtering comes before cutting, so entries that aren't strings don't use up the limit: 10 bad
  // entries followed by 400 good ones still give 400 bindings.
  const entries = Object.entries(isRecord(stored) ? stored : {});
  return Object.fromEntries(
    entries.filter((entry): entry is [string, string] => typeof entry[1] === 'string').slice(0, MAX_KEYBINDINGS),
  );
}

function readAgentDefaults(stored: unknown): AgentDefaults {
  // Only `syncFromThreadChanges` is handed to the overlay. Given the whole stored object, it would
  // accept a role's selection merely for being an object, without the check in the loop below.
  const defaults = overlay(DEFAULT_CONFIG.agentDefaults, {
    syncFromThreadChanges: field(stored, 'syncFromThreadChanges'),
  });
  for (const role of AGENT_ROLES) {
    const selection = readModelSelection(field(stored, role));
    // An unusable selection leaves the role as the defaults have it, instead of clearing it.
    if (selection !== undefined) defaults[role] = selection;
  }
  return defaults;
}

function readAuxiliaryAgents(stored: unknown): Record<string, AgentModelSelection> {
  const agents: Record<string, AgentModelSelection> = {};
  // Here the cut comes before the check, unlike in `readKeybindings`: of 40 stored entries the
  // first 32 are looked at, and if 5 of those are unusable, 27 remain.
  for (const [harnessId, value] of Object.entries(isRecord(stored) ? stored : {}).slice(0, MAX_AUXILIARY_AGENTS)) {
    const selection = readModelSelection(value);
    if (selection !== undefined) agents[harnessId] = selection;
  }
  return agents;
}

/** Undefined when the value does not name a harness, a provider and a model. */
function readModelSelection(stored: unknown): AgentModelSelection | undefined {
  // `field` and `text` turn a value that is no record, a missing key and a value that is no string
  // all into undefined, so one test below covers them.
  const [harnessId, providerId, modelId] = ['harnessId', 'providerId', 'modelId'].map((key) =>
    text(field(stored, key)),
  );
  // An empty string counts as missing too; a selection is usable only with all three parts.
  if (!harnessId || !providerId || !modelId) return undefined;
  // The extras are optional one by one: a bad `thinkingLevel` is left out and the selection stays
  // valid.
  return {
    harnessId,
    providerId,
    modelId,
    ...optional('accountId', text(field(stored, 'accountId'))),
    ...optional('thinkingLevel', text(field(stored, 'thinkingLevel'))),
    ...optional('inferenceMode', oneOf(field(stored, 'inferenceMode'), MODEL_PROFILE_INFERENCE_MODES, undefined)),
    ...optional('contextWindow', number(field(stored, 'contextWindow'))),
  };
}

/**
 * The model selection lies flat among the profile's own fields, so the same record is read for
 * both. Without a selection or an id the profile is dropped, while gaps in the remaining fields
 * are filled: an empty name becomes the id, a missing thinking level 'medium'.
 */
function readModelProfile(stored: UnknownRecord): ModelProfile | undefined {
  const selection = readModelSelection(stored);
  const id = text(stored['id']);
  if (selection === undefined || !id) return undefined;
  // A stored `contextWindow` of null differs from an absent one. `readModelSelection` accepts only
  // numbers and leaves null out, so it is put back here, after the spread.
  return {
    ...selection,
    id,
    name: text(stored['name']) || id,
    thinkingLevel: selection.thinkingLevel ?? 'medium',
    inferenceMode: selection.inferenceMode ?? 'normal',
    permissionLevel: oneOf(stored['permissionLevel'], MODEL_PROFILE_PERMISSION_LEVELS, 'auto_review'),
    ...(stored['contextWindow'] === null ? { contextWindow: null } : {}),
  };
}

/**
 * What an assignment needs depends on its output: text needs a full model selection, anything else
 * a media model name that isn't blank. The id must not be empty, whereas the label may be, as long
 * as it is a string.
 */
function readDesignAssignment(stored: UnknownRecord): DesignAssignment | undefined {
  const id = text(stored['id']);
  const label = text(stored['label']);
  if (!id || label === undefined) return undefined;
  // An unknown output is read as 'text', so such an entry survives only if it has a usable
  // selection.
  const produces = oneOf(stored['produces'], DESIGN_ASSIGNMENT_OUTPUTS, 'text');
  const assignment: DesignAssignment = { id, label, ...optional('instructions', text(stored['instructions'])) };
  if (produces === 'text') {
    const selection = readModelSelection(stored['selection']);
    // The result carries no `produces` here; its absence stands for text.
    return selection === undefined ? undefined : { ...assignment, selection };
  }
  const mediaModel = text(stored['mediaModel'])?.trim();
  return mediaModel ? { ...assignment, produces, mediaModel } : undefined;
}

/** A longer list than can be saved keeps its beginning. */
function readLocalServers(stored: unknown): LocalAiServerEntry[] {
  return validateLlamaCppServers(Array.isArray(stored) ? stored.slice(0, MAX_LOCAL_SERVERS) : []);
}

/** Absent means that the built-in definitions apply, so an unusable value reads as absent. */
function languageServers(stored: unknown): IdeLanguageServer[] | undefined {
  // An array whose entries are all unusable gives an empty list, not undefined, and so does not
  // bring the built-in definitions back.
  return Array.isArray(stored) ? stored.filter(isLanguageServer) : undefined;
}

/**
 * One missing or mistyped field drops the whole entry, as there are no defaults for single fields.
 * `isRecord` must come first, because the later tests index into the value.
 */
function isLanguageServer(value: unknown): value is IdeLanguageServer {
  return (
    isRecord(value) &&
    ['id', 'name', 'command'].every((key) => typeof value[key] === 'string') &&
    typeof value['enabled'] === 'boolean' &&
    ['args', 'languages', 'rootMarkers'].every((key) => Array.isArray(value[key])) &&
    ['env', 'initializationOptions', 'settings'].every((key) => isRecord(value[key]))
  );
}

function readCleanupCategories(stored: unknown): StoredAppConfig['tdlCleanupExcludedCategories'] {
  if (!Array.isArray(stored)) return DEFAULT_CONFIG.tdlCleanupExcludedCategories;
  // Filtering the known categories instead of the stored ones drops unknown names and duplicates,
  // and fixes the order whatever the document had. A stored empty array stays empty and does not
  // become the default.
  return TDL_CLEANUP_CATEGORIES.filter((category) => stored.includes(category));
}

/** The first usable entries, one for each id. */
function readList<T extends { id: string }>(
  stored: unknown,
  read: (entry: UnknownRecord) => T | undefined,
  maximum: number,
): T[] {
  const kept: T[] = [];
  for (const entry of Array.isArray(stored) ? stored : []) {
    // The limit counts kept entries, so unusable ones and repeated ids don't use it up.
    if (kept.length === maximum) break;
    const value = isRecord(entry) ? read(entry) : undefined;
    // The first entry with an id wins. For ids a, a, b the result is a, b, with the second a
    // dropped even if its contents differ.
    if (value !== undefined && !kept.some(({ id }) => id === value.id)) kept.push(value);
  }
  return kept;
}

/**
 * Makes nested lookups possible without checking the parent first: under a missing or mistyped
 * parent every key reads as undefined.
 */
function field(stored: unknown, key: string): unknown {
  return isRecord(stored) ? stored[key] : undefined;
}

function text(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}

/**
 * Bad entries are dropped singly, and an array without any string gives []. Only a value that is
 * no array gives undefined and so leads to the default.
 */
function texts(value: unknown): string[] | undefined {
  return Array.isArray(value) ? value.filter((entry): entry is string => typeof entry === 'string') : undefined;
}

/**
 * NaN has to be refused here, since `Math.min` and `Math.max` would carry it through `clamp` into
 * the settings.
 */
function number(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined;
}

/**
 * A number out of range moves to the nearest bound, while a value that is no number takes the
 * fallback. For a history limit of 1 to 500, 0 becomes 1, 9000 becomes 500 and '50' becomes the
 * default. The fallback is clamped as well.
 */
function clamp(value: unknown, fallback: number, minimum: number, maximum: number): number {
  return Math.min(maximum, Math.max(minimum, number(value) ?? fallback));
}

/**
 * Answers the matching candidate, not the value, which gives the result its narrow type. With `??`
 * a matching false, 0 or '' still counts as found.
 */
function oneOf<const T, F>(value: unknown, allowed: readonly T[], fallback: F): T | F {
  return allowed.find((candidate) => candidate === value) ?? fallback;
}

/**
 * Made for spreading: undefined yields an empty object, so the key is absent from the result
 * instead of present with undefined, and an earlier spread's value is not overwritten.
 */
function optional<K extends string, V>(key: K, value: V | undefined): { [P in K]?: V } {
  const record: { [P in K]?: V } = {};
  if (value !== undefined) record[key] = value;
  return record;
}
