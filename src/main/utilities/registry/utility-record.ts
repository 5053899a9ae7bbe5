/*
 * Turns untrusted values into utility definitions, throwing at the first thing that does not fit.
 * normalizeInput checks the common fields itself, hands scope, config, credentials and bindings to
 * their own parsers, and builds a new object from the results, so unknown fields fall away. New
 * input may leave out scope and bindings when the caller allows it; parseStoredUtility allows
 * neither and adds the identity and timestamps that only a stored entry has.
 */
import {
  BINDING_STRATEGIES,
  type HarnessBinding,
  type Utility,
  UTILITY_KIND_VALUES,
  type UtilityCredential,
  type UtilityDefinition,
  type UtilityKind,
  type UtilityScope,
} from '../../../lib/types/utility.ts';
import { assertRecord, given, isRecord } from '../../../lib/validation.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import { parseConfig } from './utility-config.ts';
import { boundedString, identifier, optionalText, rejectInlineSecrets } from './utility-fields.ts';

/**
 * The Record type demands a row for each kind, so a new kind does not compile without its default.
 * The nativeCapability given here is what resolveUtilities later compares, so that two utilities
 * do not offer the same capability in one turn.
 */
const DEFAULT_BINDINGS: Readonly<Record<UtilityKind, Omit<HarnessBinding, 'harnessId'>>> = {
  mcp: { strategy: 'mcp' },
  skill: { strategy: 'skill' },
  web_search: { strategy: 'environment', nativeCapability: 'web_search' },
  web_fetch: { strategy: 'environment', nativeCapability: 'web_fetch' },
  computer_use: { strategy: 'native', nativeCapability: 'browser' },
  provider: { strategy: 'provider' },
  image_descriptor: { strategy: 'native', nativeCapability: 'image_descriptor' },
};

/**
 * Also serves parseSearchOptions as the test for each requested kind, hence the unknown parameter.
 */
export function isUtilityKind(value: unknown): value is UtilityKind {
  return UTILITY_KIND_VALUES.some((kind) => kind === value);
}

/**
 * The binding for any harness: 'web_fetch' gives { harnessId: '*', strategy: 'environment',
 * nativeCapability: 'web_fetch' }.
 */
export function defaultBinding(kind: UtilityKind): HarnessBinding {
  return { harnessId: '*', ...DEFAULT_BINDINGS[kind] };
}

/** The one check that every definition passes, wherever it comes from. It is accepted whole or not at all. */
export function normalizeInput(
  value: unknown,
  { acceptMissingScope = false, acceptMissingBindings = false } = {},
): UtilityDefinition {
  const input = assertRecord(value, 'Utility definition');
  // These defaults stand in for undefined only. An explicit null reaches the checks below and is
  // refused.
  const { kind, enabled = true, activation = 'on_demand' } = input;
  // Has to come before parseConfig and defaultBinding, which both depend on a known kind.
  if (!isUtilityKind(kind)) throw new TypeError('Utility kind is invalid');
  if (typeof enabled !== 'boolean') throw new TypeError('Utility enabled must be a boolean');
  if (activation !== 'on_demand' && activation !== 'always') throw new TypeError('Utility activation is invalid');
  const name = boundedString(input.name, 'Utility name', 1, 120);
  const description = boundedString(input.description, 'Utility description', 0, 2_000);
  // A null scope counts as missing, too. Without the flag undefined goes on to parseScope, so a
  // stored entry that lost its scope does not silently become global.
  const scope = parseScope(input.scope ?? (acceptMissingScope ? { level: 'global' } : undefined));
  const kindAndConfig = parseConfig(kind, input.config);
  const credentials = parseCredentials(input.credentials);
  // A missing list and an empty one both arrive here as an empty array, so with
  // acceptMissingBindings either gets the default, and without it either stays empty.
  const bindings = parseBindings(input.harnessBindings);
  return {
    ...kindAndConfig,
    name,
    description,
    enabled,
    // Only instructions and tool servers can stand in a turn from its start.
    activation: kind === 'skill' || kind === 'mcp' || kind === 'provider' ? activation : 'on_demand',
    scope,
    credentials,
    // No harness would reach a new utility without a binding.
    harnessBindings: bindings.length === 0 && acceptMissingBindings ? [defaultBinding(kind)] : bindings,
  };
}

/**
 * The index serves only the error messages, where it tells which entry of the registry is broken.
 */
export function parseStoredUtility(value: unknown, index: number): Utility {
  const label = `Utility registry entry ${index}`;
  if (!isRecord(value)) throw new TypeError(`${label} is invalid`);
  const id = identifier(value.id, `${label} ID`);
  const { createdAt, updatedAt } = value;
  if (typeof createdAt !== 'number' || typeof updatedAt !== 'number')
    throw new TypeError(`${label} has invalid timestamps`);
  // No flags are passed, so nothing is filled in for a missing scope or binding. Any appOwned
  // other than true itself makes the entry the user's own.
  return { ...normalizeInput(value), id, appOwned: value.appOwned === true, createdAt, updatedAt };
}

/**
 * Keeps only the ids that the level needs: a projectId beside 'global' is dropped, and a thread
 * scope must name its project as well.
 */
export function parseScope(value: unknown): UtilityScope {
  const { level, projectId, threadId } = assertRecord(value, 'Utility scope');
  if (level === 'global') return { level };
  if (level === 'project') return { level, projectId: identifier(projectId, 'Project ID') };
  if (level === 'thread')
    return { level, projectId: identifier(projectId, 'Project ID'), threadId: identifier(threadId, 'Thread ID') };
  throw new TypeError('Utility scope level is invalid');
}

/**
 * Undefined means no credentials, while null is refused as not being an array. Ids must be unique
 * within one utility; two credentials may still share a secretRef.
 */
export function parseCredentials(value: unknown = []): UtilityCredential[] {
  if (!Array.isArray(value)) throw new TypeError('Utility credentials must be an array');
  const ids = new Set<string>();
  return value.map((entry: unknown, index) => {
    const name = `Utility credential ${index}`;
    const credential = assertRecord(entry, name);
    const id = identifier(credential.id, `${name} ID`);
    const label = boundedString(credential.label, `${name} label`, 1, 120);
    const secretRef = identifier(credential.secretRef, `${name} secret reference`);
    const environmentVariable = optionalText(credential.environmentVariable, 'Credential environment variable', 160);
    const { required } = credential;
    if (typeof required !== 'boolean') throw new TypeError(`${name} required must be a boolean`);
    if (ids.has(id)) throw new TypeError(`Duplicate utility credential ID: ${id}`);
    ids.add(id);
    return withoutAbsent({ id, label, secretRef, required, environmentVariable });
  });
}

/**
 * Allows one binding for each harnessId, '*' included. resolveUtilities relies on this when it
 * takes the first match for a harness.
 */
export function parseBindings(value: unknown = []): HarnessBinding[] {
  if (!Array.isArray(value)) throw new TypeError('Harness bindings must be an array');
  const harnessIds = new Set<string>();
  return value.map((entry: unknown, index) => {
    const name = `Harness binding ${index}`;
    const binding = assertRecord(entry, name);
    // Returns the known constant instead of the input, which gives the strategy its type without a
    // cast.
    const strategy = BINDING_STRATEGIES.find((known) => known === binding.strategy);
    if (!strategy) throw new TypeError(`${name} strategy is invalid`);
    // The wildcard is let through before identifier, which is meant for the ids of actual
    // harnesses.
    const harnessId = binding.harnessId === '*' ? '*' : identifier(binding.harnessId, `${name} harness ID`);
    const nativeCapability = optionalText(binding.nativeCapability, 'Native capability', 120);
    const transportName = optionalText(binding.transportName, 'Transport name', 160);
    const options = given(binding.options, (record) => assertRecord(record, 'Harness binding options'));
    // Options are free-form, so this is where a secret written straight into them is refused
    // before it can be stored.
    if (options) rejectInlineSecrets(options);
    if (harnessIds.has(harnessId)) throw new TypeError(`Duplicate harness binding: ${harnessId}`);
    harnessIds.add(harnessId);
    // The clone detaches nested options from the caller's object, so a later change there cannot
    // alter the checked binding.
    return withoutAbsent({ harnessId, strategy, nativeCapability, transportName, options: structuredClone(options) });
  });
}
