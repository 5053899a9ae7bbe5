/*
 * Checks settings of unknown shape and returns typed values, or throws at the first thing that
 * does not fit. The exported validators each take one section of the settings and share the small
 * helpers at the end for objects, unknown fields, handles, names and choices. Results are put
 * together from the checked fields and the input is not changed. Labels travel down through the
 * calls, so that an error names the row and the field. Lists with ids pass one Set from row to
 * row, which is how repeats are found.
 */
import { isBuiltInBrowserSearchEngineId, normalizeBrowserSearchUrlTemplate } from '../browser/search-engines.ts';
import { DESIGN_CRAFTS } from '../design/crafts.ts';
import { isMediaProviderId, isValidMediaModel, MEDIA_PROVIDER_IDS } from '../providers/media-models.ts';
import { parseThinkingLevel, THINKING_LEVEL_ORDER } from '../providers/thinking-levels.ts';
import {
  AGENT_ROLES,
  DESIGN_ASSIGNMENT_OUTPUTS,
  type AgentDefaults,
  type AgentModelSelection,
  type AgentRole,
  type BrowserSearchEngine,
  type DesignAssignment,
  MODEL_PROFILE_INFERENCE_MODES,
  MODEL_PROFILE_PERMISSION_LEVELS,
  type ModelProfile,
} from '../types/app-config.ts';
import type { InferenceMode } from '../types/thread.ts';
import { isRecord, requireString, type UnknownRecord } from '../validation.ts';

export const MAX_KEYBINDINGS = 400;
export const MAX_AUXILIARY_AGENTS = 32;
export const MAX_MODEL_PROFILES = 24;
export const MAX_DESIGN_ASSIGNMENTS = 12;
/**
 * The upper bound for a context window, in tokens. It applies to model selections and profiles
 * alike through validateContextWindow.
 */
const MAX_CONTEXT_WINDOW = 100_000_000;
const MAX_HANDLE_LENGTH = 48;
/**
 * Lowercase letters and digits in groups joined by single hyphens: deep-review passes, while Deep,
 * -a, a- and a--b fail. The expression sets no length, so each user adds its own limit.
 */
const HANDLE = /^[a-z0-9]+(-[a-z0-9]+)*$/;

/**
 * These open the error messages for a role. The Record type makes the compiler ask for a label as
 * soon as a role is added.
 */
const ROLE_LABELS: Record<AgentRole, string> = {
  seniorEngineer: 'Sr. Engineer default',
  worker: 'Worker default',
  auditor: 'Auditor default',
  pawn: 'Pawn default',
  imageDescriptor: 'Image descriptor default',
  imageDescriptorFallback: 'Image descriptor fallback default',
};

/** The speed tier and context window a model selection may carry. */
export function validateModelRuntimeSettings(
  value: unknown,
  label = 'Model selection',
): { inferenceMode?: InferenceMode; contextWindow?: number } {
  // Only these two fields are read and others are ignored, so a caller can hand over a whole
  // selection. An absent field is left out of the result and does not appear as undefined, because
  // spreading false adds nothing.
  const { inferenceMode, contextWindow } = object(value, label);
  return {
    ...(inferenceMode !== undefined && {
      inferenceMode: oneOf(inferenceMode, MODEL_PROFILE_INFERENCE_MODES, `${label} speed`),
    }),
    ...(contextWindow !== undefined && { contextWindow: validateContextWindow(contextWindow, label) }),
  };
}

/**
 * Here a level is required, since undefined is not among the choices. Model profiles use this; an
 * agent's selection may go without one.
 */
export function validateThinkingLevel(value: unknown, label: string): string {
  return oneOf(value, THINKING_LEVEL_ORDER, label);
}

/**
 * The two spreads check the rest of the selection. The account, level, speed and context window
 * are optional, while harness, provider and model must be there.
 */
export function validateAgentModelSelection(value: unknown, label: string): AgentModelSelection {
  const selection = object(value, label);
  refuseOtherFields(
    selection,
    ['harnessId', 'providerId', 'modelId', 'accountId', 'thinkingLevel', 'inferenceMode', 'contextWindow'],
    label,
  );
  const thinkingLevel = parseThinkingLevel(selection['thinkingLevel']);
  // The parser's undefined can mean that the field is absent or that its value is unknown. Looking
  // at the raw field again tells them apart, so null or a misspelt level is refused and not
  // silently dropped.
  if (thinkingLevel === undefined && selection['thinkingLevel'] !== undefined)
    throw new TypeError(`${label} thinking level is invalid`);
  return {
    ...validateModelRuntimeSettings(selection, label),
    ...modelIds(selection, label),
    ...(thinkingLevel !== undefined && { thinkingLevel }),
  };
}

/**
 * The synchronization switch must be present, but a role may be missing and then stays missing in
 * the result. Nothing is filled in for it.
 */
export function validateAgentDefaults(value: unknown): AgentDefaults {
  const defaults = object(value, 'Agent defaults');
  // The list of allowed fields grows with AGENT_ROLES, so a new role is accepted here without a
  // change.
  refuseOtherFields(defaults, ['syncFromThreadChanges', ...AGENT_ROLES], 'agent defaults');
  const { syncFromThreadChanges } = defaults;
  if (typeof syncFromThreadChanges !== 'boolean')
    throw new TypeError('Agent default thread synchronization must be a boolean');
  const result: AgentDefaults = { syncFromThreadChanges };
  for (const role of AGENT_ROLES) {
    if (defaults[role] !== undefined) result[role] = validateAgentModelSelection(defaults[role], ROLE_LABELS[role]);
  }
  return result;
}

/**
 * The keys are harness ids and the values are selections. The number of entries is checked before
 * any of them is read.
 */
export function validateAuxiliaryAgents(value: unknown): Record<string, AgentModelSelection> {
  const agents = Object.entries(object(value, 'Auxiliary agents'));
  if (agents.length > MAX_AUXILIARY_AGENTS)
    throw new TypeError(`Auxiliary agents accept at most ${MAX_AUXILIARY_AGENTS} harnesses`);
  return Object.fromEntries(
    agents.map(([harnessId, selection]) => {
      // Blank keys are refused, but a key that passes is returned as it came, with any spaces
      // around it.
      if (harnessId.trim() === '' || harnessId.length > 200)
        throw new TypeError(`Auxiliary agent harness ID is invalid: ${harnessId}`);
      return [harnessId, validateAgentModelSelection(selection, `Auxiliary agent for ${harnessId}`)];
    }),
  );
}

/**
 * Returns the profiles in the given order. One bad row throws and no partial list comes back.
 */
export function validateModelProfiles(value: unknown): ModelProfile[] {
  if (!Array.isArray(value)) throw new TypeError('Model profiles must be an array');
  if (value.length > MAX_MODEL_PROFILES)
    throw new TypeError(`Model profiles accept at most ${MAX_MODEL_PROFILES} rows`);
  // Made anew for each call and filled by uniqueHandle, so ids need to be unique within this list
  // only.
  const ids = new Set<string>();
  return value.map((entry, index) => {
    // People count from 1, so the row at index 0 is reported as "Model profile 1".
    const label = `Model profile ${index + 1}`;
    const profile = object(entry, label);
    refuseOtherFields(
      profile,
      [
        'id',
        'name',
        'harnessId',
        'providerId',
        'modelId',
        'thinkingLevel',
        'inferenceMode',
        'permissionLevel',
        'accountId',
        'contextWindow',
      ],
      label,
    );
    // Three cases are kept apart: an absent window is left out, null is kept as null, and anything
    // else must be a valid number of tokens.
    const { contextWindow } = profile;
    return {
      id: uniqueHandle(profile['id'], ids, { label, list: 'Model profiles', example: 'deep-review' }),
      name: name(profile['name'], label, 48),
      inferenceMode: oneOf(profile['inferenceMode'], MODEL_PROFILE_INFERENCE_MODES, `${label} speed`),
      permissionLevel: oneOf(profile['permissionLevel'], MODEL_PROFILE_PERMISSION_LEVELS, `${label} permission level`),
      ...modelIds(profile, label),
      thinkingLevel: validateThinkingLevel(profile['thinkingLevel'], `${label} thinking level`),
      ...(contextWindow !== undefined && {
        contextWindow: contextWindow === null ? null : validateContextWindow(contextWindow, label),
      }),
    };
  });
}

export function validateDesignConfig(value: unknown): { assignments: DesignAssignment[] } {
  const design = object(value, 'Design settings');
  refuseOtherFields(design, ['assignments'], 'design settings');
  const { assignments } = design;
  if (!Array.isArray(assignments)) throw new TypeError('Design assignments must be an array');
  if (assignments.length > MAX_DESIGN_ASSIGNMENTS)
    throw new TypeError(`Design assignments accept at most ${MAX_DESIGN_ASSIGNMENTS} rows`);
  // Shared by all rows of the list, as designAssignment sees only one row and could not notice a
  // repeat by itself.
  const ids = new Set<string>();
  return {
    assignments: assignments.map((entry, index) => designAssignment(entry, `Design assignment ${index + 1}`, ids)),
  };
}

export function validateMediaGenerationConfig(value: unknown): { providerId: string } {
  const settings = object(value, 'Generation settings');
  refuseOtherFields(settings, ['providerId'], 'generation settings');
  // A missing field and null are treated alike: both take the fallback, which is not held against
  // the list of known providers.
  const providerId = settings['providerId'] ?? '';
  if (providerId !== '' && !isMediaProviderId(providerId)) {
    throw new TypeError(`Generation provider must be one of ${MEDIA_PROVIDER_IDS.join(', ')}`);
  }
  return { providerId };
}

/** Refuses the whole list at its first bad entry, so that half of a change never reaches the settings. */
export function validateBrowserCustomSearchEngines(value: unknown): BrowserSearchEngine[] {
  if (!Array.isArray(value)) throw new TypeError('Custom search engines must be an array');
  if (value.length > 20) throw new TypeError('At most 20 custom search engines are allowed');
  const ids = new Set<string>();
  // Each result holds three fields only. Unlike the other lists here, further fields of an entry
  // are not refused but dropped.
  return value.map((entry) => {
    if (!isRecord(entry)) throw new TypeError('Each custom search engine must be an object');
    // Trimmed before it is compared, so that an id with a space behind it cannot pass as different
    // from a built-in one or from an earlier entry.
    const id = requireString(entry['id'], 'Custom search engine id').trim();
    const title = requireString(entry['name'], 'Custom search engine name', true).trim();
    if (title === '' || title.length > 48) throw new TypeError('Custom search engine name must be 1 to 48 characters');
    if (isBuiltInBrowserSearchEngineId(id)) throw new TypeError('A built-in search engine id cannot be reused');
    if (ids.has(id)) throw new TypeError('Custom search engine ids must be unique');
    ids.add(id);
    // The normalized template is what is returned, not the text as entered. The null result is the
    // refusal.
    const searchUrlTemplate = normalizeBrowserSearchUrlTemplate(
      requireString(entry['searchUrlTemplate'], 'Custom search engine URL'),
    );
    if (searchUrlTemplate === null) throw new TypeError('Custom search engine URL must be an http or https address');
    return { id, name: title, searchUrlTemplate };
  });
}

/** An empty text is a shortcut the user unbound; ids of other versions stay. */
export function validateKeybindings(value: unknown): Record<string, string> {
  // The texts are checked for type and length but not for their meaning, so an unknown key
  // combination passes here.
  const bindings = Object.entries(object(value, 'Keybindings'));
  if (bindings.length > MAX_KEYBINDINGS) throw new TypeError(`At most ${MAX_KEYBINDINGS} keybindings are allowed`);
  return Object.fromEntries(
    bindings.map(([id, tokens]) => {
      // The same shape as the handles of profiles, but with room for 64 characters, not 48.
      if (id.length > 64 || !HANDLE.test(id)) throw new TypeError(`Invalid keybinding id: ${id}`);
      if (typeof tokens !== 'string' || tokens.length > 120) {
        throw new TypeError(`Keybinding ${id} must be a string of at most 120 characters`);
      }
      return [id, tokens];
    }),
  );
}

/**
 * What the row produces decides what else it needs: text asks for a model selection, other outputs
 * ask for a media model. The field that does not apply is allowed but does not reach the result.
 */
function designAssignment(entry: unknown, label: string, ids: Set<string>): DesignAssignment {
  const row = object(entry, label);
  refuseOtherFields(row, ['id', 'label', 'instructions', 'produces', 'mediaModel', 'selection'], label);
  const id = uniqueHandle(row['id'], ids, { label, list: 'Design assignments', example: 'image-generation' });
  const title = name(row['label'], label, 60);
  const { instructions } = row;
  if (instructions !== undefined && (typeof instructions !== 'string' || instructions.length > 2_000)) {
    throw new TypeError(`${label} guidance is too long`);
  }
  // A row without this field counts as text, and the text result below carries no produces field
  // either. Code that reads assignments has to take its absence as text.
  const produces =
    row['produces'] === undefined ? 'text' : oneOf(row['produces'], DESIGN_ASSIGNMENT_OUTPUTS, `${label} output`);
  // Guidance made of spaces only is left out. Other guidance is kept as written, since trim serves
  // only for the test.
  const common = { id, label: title, ...(instructions?.trim() && { instructions }) };
  if (produces === 'text')
    return { ...common, selection: validateAgentModelSelection(row['selection'], `${label} model`) };
  const { mediaModel } = row;
  if (!isValidMediaModel(mediaModel)) {
    throw new TypeError(`${label} needs a generation model like "owner/name" for ${DESIGN_CRAFTS[produces].work}`);
  }
  // Spaces around the model are cut off only here, after the check has accepted the value.
  return { ...common, produces, mediaModel: mediaModel.trim() };
}

/**
 * Shared by agent selections and model profiles. Only an undefined account is skipped; null goes
 * on to requireString like any other value.
 */
function modelIds(
  record: UnknownRecord,
  label: string,
): Pick<AgentModelSelection, 'harnessId' | 'providerId' | 'modelId' | 'accountId'> {
  return {
    harnessId: requireString(record['harnessId'], `${label} harness ID`),
    providerId: requireString(record['providerId'], `${label} provider ID`),
    modelId: requireString(record['modelId'], `${label} model ID`),
    ...(record['accountId'] !== undefined && { accountId: requireString(record['accountId'], `${label} account ID`) }),
  };
}

/**
 * Checks the shape first and then the repeat, and records the id in the caller's set. Calling it
 * twice for one row would therefore report a repeat: the first deep-review is stored, the second
 * throws.
 */
function uniqueHandle(
  value: unknown,
  taken: Set<string>,
  { label, list, example }: { label: string; list: string; example: string },
): string {
  const id = requireString(value, `${label} ID`);
  if (id.length > MAX_HANDLE_LENGTH || !HANDLE.test(id))
    throw new TypeError(`${label} ID must be a short lowercase handle like "${example}"`);
  if (taken.has(id)) throw new TypeError(`${list} repeat the ID "${id}"`);
  taken.add(id);
  return id;
}

/**
 * The limit is inclusive, so with 48 a name of 48 characters passes and one of 49 does not.
 */
function name(value: unknown, label: string, maximum: number): string {
  const text = requireString(value, `${label} name`);
  if (text.length > maximum) throw new TypeError(`${label} name is too long`);
  return text;
}

function validateContextWindow(value: unknown, label: string): number {
  // isInteger already refuses NaN, the infinities and fractions such as 0.5. What remains must lie
  // from 1 to 100,000,000, both included.
  if (typeof value !== 'number' || !Number.isInteger(value) || value < 1 || value > MAX_CONTEXT_WINDOW) {
    throw new TypeError(`${label} context window must be a number of tokens`);
  }
  return value;
}

/**
 * Compares strictly, so "1" does not stand for 1. It returns the entry of the list and not the
 * input, which gives the caller the narrow type without a cast. undefined cannot be an allowed
 * choice, because find uses it for no match.
 */
function oneOf<const T>(value: unknown, allowed: readonly T[], label: string): T {
  const match = allowed.find((candidate) => candidate === value);
  if (match === undefined) throw new TypeError(`${label} must be one of ${allowed.join(', ')}`);
  return match;
}

/**
 * Narrows the type and hands back the same object, not a copy, so callers must not write to it.
 */
function object(value: unknown, label: string): UnknownRecord {
  if (!isRecord(value)) throw new TypeError(`${label} must be an object`);
  return value;
}

/**
 * Looks at the keys and not the values, so an unknown field counts even if it holds undefined.
 * Only the first one is named in the error.
 */
function refuseOtherFields(record: UnknownRecord, allowed: readonly string[], label: string): void {
  const other = Object.keys(record).find((field) => !allowed.includes(field));
  if (other !== undefined) throw new TypeError(`Unsupported ${label} field: ${other}`);
}
