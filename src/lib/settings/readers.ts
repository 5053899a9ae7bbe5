/*
 * Narrows values of unknown type to the typed lists and records that the settings table hands out.
 * Agent defaults, auxiliary agents, model profiles and text assignments share one selection
 * reader, so they agree on what names a model. Profiles and design assignments also share one list
 * reader, which limits the count and keeps ids unique. The small helpers at the end answer
 * undefined or a fallback for a wrong type, and their callers decide whether that costs a field or
 * the whole entry.
 */
import {
  AGENT_ROLES,
  type AgentDefaults,
  type AgentModelSelection,
  DESIGN_ASSIGNMENT_OUTPUTS,
  type DesignAssignment,
  type IdeLanguageServer,
  type LocalAiServerEntry,
  MODEL_PROFILE_INFERENCE_MODES,
  MODEL_PROFILE_PERMISSION_LEVELS,
  type ModelProfile,
} from '../types/app-config.ts';
import { MAX_LOCAL_SERVERS, validateLlamaCppServers } from '../local-ai/server-entry.ts';
import { isRecord, type UnknownRecord } from '../validation.ts';
import { MAX_AUXILIARY_AGENTS, MAX_DESIGN_ASSIGNMENTS, MAX_KEYBINDINGS, MAX_MODEL_PROFILES } from './checks.ts';

// Lists and records from the disk. What is unusable in them is left out, and costs nothing else.

export function readKeybindings(stored: unknown): Record<string, string> {
  const entries = Object.entries(isRecord(stored) ? stored : {});
  // Filtering comes before the cut, so bindings that are not text take up none of the places.
  // Empty text stays, as it marks an unbound shortcut.
  return Object.fromEntries(
    entries.filter((entry): entry is [string, string] => typeof entry[1] === 'string').slice(0, MAX_KEYBINDINGS),
  );
}

export function readAgentDefaults(stored: unknown): AgentDefaults {
  // Only a stored `false` turns this on-by-default switch off; an absent or mistyped value reads
  // as true.
  const defaults: AgentDefaults = { syncFromThreadChanges: field(stored, 'syncFromThreadChanges') !== false };
  for (const role of AGENT_ROLES) {
    const selection = readModelSelection(field(stored, role));
    if (selection !== undefined) defaults[role] = selection;
  }
  return defaults;
}

export function readAuxiliaryAgents(stored: unknown): Record<string, AgentModelSelection> {
  const agents: Record<string, AgentModelSelection> = {};
  // Here the cut comes first, so an entry that turns out unusable still counts towards the
  // maximum.
  for (const [harnessId, value] of Object.entries(isRecord(stored) ? stored : {}).slice(0, MAX_AUXILIARY_AGENTS)) {
    const selection = readModelSelection(value);
    if (selection !== undefined) agents[harnessId] = selection;
  }
  return agents;
}

export function readModelProfiles(stored: unknown): ModelProfile[] {
  return readList(stored, readModelProfile, MAX_MODEL_PROFILES);
}

export function readDesignConfig(stored: unknown): { assignments: DesignAssignment[] } {
  return { assignments: readList(field(stored, 'assignments'), readDesignAssignment, MAX_DESIGN_ASSIGNMENTS) };
}

export function readMediaGenerationConfig(stored: unknown): { providerId: string } {
  return { providerId: text(field(stored, 'providerId')) ?? '' };
}

/** A longer list than can be saved keeps its beginning. */
export function readLocalServers(stored: unknown): LocalAiServerEntry[] {
  return validateLlamaCppServers(Array.isArray(stored) ? stored.slice(0, MAX_LOCAL_SERVERS) : []);
}

/** Absent means that the built-in definitions apply, so an unusable value reads as absent. */
export function readLanguageServers(stored: unknown): IdeLanguageServer[] | undefined {
  // An empty list, or one whose entries all fail, stays a list and does not turn into undefined.
  return Array.isArray(stored) ? stored.filter(isLanguageServer) : undefined;
}

export function readTexts(stored: unknown): string[] {
  return Array.isArray(stored) ? stored.filter((entry) => typeof entry === 'string') : [];
}

/** Undefined when the value does not name a harness, a provider and a model. */
function readModelSelection(stored: unknown): AgentModelSelection | undefined {
  const [harnessId, providerId, modelId] = ['harnessId', 'providerId', 'modelId'].map((key) =>
    text(field(stored, key)),
  );
  // Empty text counts as missing too, unlike in the optional fields below, where it is kept.
  if (!harnessId || !providerId || !modelId) return undefined;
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

function readModelProfile(stored: UnknownRecord): ModelProfile | undefined {
  const selection = readModelSelection(stored);
  const id = text(stored['id']);
  if (selection === undefined || !id) return undefined;
  // The order matters: the selection is spread first, so the lines after it can fill in what it
  // lacks. An empty name falls back to the id. The selection reader takes only finite numbers for
  // `contextWindow`, so a stored null is lost there and is put back at the end.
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

function readDesignAssignment(stored: UnknownRecord): DesignAssignment | undefined {
  const id = text(stored['id']);
  const label = text(stored['label']);
  if (!id || label === undefined) return undefined;
  // An unknown or absent kind reads as text, and the entry then survives only with a usable
  // selection.
  const produces = oneOf(stored['produces'], DESIGN_ASSIGNMENT_OUTPUTS, 'text');
  const assignment: DesignAssignment = { id, label, ...optional('instructions', text(stored['instructions'])) };
  // Each kind keeps just its own model field: text drops `mediaModel`, the others drop
  // `selection`.
  if (produces === 'text') {
    const selection = readModelSelection(stored['selection']);
    return selection === undefined ? undefined : { ...assignment, selection };
  }
  const mediaModel = text(stored['mediaModel'])?.trim();
  return mediaModel ? { ...assignment, produces, mediaModel } : undefined;
}

function isLanguageServer(value: unknown): value is IdeLanguageServer {
  return (
    isRecord(value) &&
    ['id', 'name', 'command'].every((key) => typeof value[key] === 'string') &&
    typeof value['enabled'] === 'boolean' &&
    ['args', 'languages', 'rootMarkers'].every((key) => Array.isArray(value[key])) &&
    ['env', 'initializationOptions', 'settings'].every((key) => isRecord(value[key]))
  );
}

/** The first usable entries, one for each id. */
function readList<T extends { id: string }>(
  stored: unknown,
  read: (entry: UnknownRecord) => T | undefined,
  maximum: number,
): T[] {
  const kept: T[] = [];
  for (const entry of Array.isArray(stored) ? stored : []) {
    // The maximum counts kept entries, not those looked at. With a maximum of 2, ids a, a, b, c
    // give a and b.
    if (kept.length === maximum) break;
    const value = isRecord(entry) ? read(entry) : undefined;
    // The first entry with an id wins; later ones are dropped even if they differ.
    if (value !== undefined && !kept.some(({ id }) => id === value.id)) kept.push(value);
  }
  return kept;
}

function field(stored: unknown, key: string): unknown {
  return isRecord(stored) ? stored[key] : undefined;
}

function text(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}

function number(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined;
}

function oneOf<const T, F>(value: unknown, allowed: readonly T[], fallback: F): T | F {
  return allowed.find((candidate) => candidate === value) ?? fallback;
}

/**
 * Leaves the key out altogether when there is no value, so spreading the result never adds a key
 * that holds undefined.
 */
function optional<K extends string, V>(key: K, value: V | undefined): { [P in K]?: V } {
  const record: { [P in K]?: V } = {};
  if (value !== undefined) record[key] = value;
  return record;
}
