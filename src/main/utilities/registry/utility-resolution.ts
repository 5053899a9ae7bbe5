/*
 * Selects utilities from a list that the caller has already read, either for a search or for one
 * turn of a harness. Each has a parser or an assertion to run first on outside input, since the
 * selecting functions trust their argument types. A search filters by exact values and sorts by
 * name; a resolution also weighs scope, activation and bindings, and its order decides which
 * utility wins a capability.
 */
import type { ResolvedUtility, Utility, UtilityKind, UtilitySearchOptions } from '../../../lib/types/utility.ts';
import { assertRecord, given } from '../../../lib/validation.ts';
import { boundedString, identifier } from './utility-fields.ts';
import { matchesTaskQuery, normalizeCapability, scopeApplies, scopeRank, scopesEqual } from './utility-matching.ts';
import { isUtilityKind, parseScope } from './utility-record.ts';

/**
 * A threadId needs its projectId beside it; assertResolutionContext refuses one alone.
 */
export interface UtilityResolutionContext {
  /**
   * A binding for this very id is preferred to the wildcard binding.
   */
  harnessId: string;
  projectId?: string;
  threadId?: string;
  /** What the harness supplies itself. */
  nativeCapabilities?: readonly string[];
  /**
   * Takes in on-demand utilities whatever the query says. Without it, only those that the query
   * names join the 'always' ones.
   */
  includeOnDemand?: boolean;
  /** A task's text; the on-demand utilities that it names are included. */
  query?: string;
}

/** Kinds that are a capability even when their binding names none. */
const CAPABILITY_KINDS: ReadonlySet<UtilityKind> = new Set(['web_search', 'web_fetch', 'computer_use']);

const byName = (left: Utility, right: Utility): number => left.name.localeCompare(right.name);

/**
 * Absent filters stay undefined, which searchUtilities reads as no restriction.
 */
export function parseSearchOptions(value: unknown): UtilitySearchOptions {
  const { query, enabled, kinds, scope } = assertRecord(value, 'Utility search options');
  const text = given(query, (words) => boundedString(words, 'Utility search query', 0, 500));
  if (enabled !== undefined && typeof enabled !== 'boolean')
    throw new TypeError('Utility search enabled filter must be a boolean');
  // An empty array is valid and differs from undefined: it matches no kind, so the search finds
  // nothing.
  if (kinds !== undefined && !(Array.isArray(kinds) && kinds.every(isUtilityKind)))
    throw new TypeError('Utility search kinds are invalid');
  return { query: text, enabled, kinds, scope: given(scope, parseScope) };
}

/**
 * A utility must pass all the filters, but the query needs to occur in only one of name,
 * description and kind. The scope must be equal, not merely applicable: a search for a thread does
 * not return global utilities.
 */
export function searchUtilities(
  utilities: readonly Utility[],
  { query = '', enabled, kinds, scope }: UtilitySearchOptions,
): Utility[] {
  const words = query.toLowerCase();
  return utilities
    .filter(
      (utility) =>
        (kinds === undefined || kinds.includes(utility.kind)) &&
        (enabled === undefined || utility.enabled === enabled) &&
        (scope === undefined || scopesEqual(utility.scope, scope)) &&
        [utility.name, utility.description, utility.kind].some((text) => text.toLowerCase().includes(words)),
    )
    .toSorted(byName);
}

/**
 * Checks only and returns nothing, so the caller goes on with its own object. It takes unknown
 * because the declared type does not bind what arrives at run time.
 */
export function assertResolutionContext(value: unknown): void {
  const context = assertRecord(value, 'Utility resolution context');
  const { nativeCapabilities = [], includeOnDemand = false } = context;
  identifier(context.harnessId, 'Harness ID');
  const projectId = given(context.projectId, (id) => identifier(id, 'Project ID'));
  const threadId = given(context.threadId, (id) => identifier(id, 'Thread ID'));
  if (threadId && !projectId) throw new TypeError('Thread utility resolution requires a project ID');
  if (!Array.isArray(nativeCapabilities) || nativeCapabilities.some((name) => typeof name !== 'string'))
    throw new TypeError('Native capabilities must be an array of strings');
  if (typeof includeOnDemand !== 'boolean') throw new TypeError('includeOnDemand must be a boolean');
}

/** Each capability is offered once: by the harness itself, else by the utility of the narrowest scope. */
export function resolveUtilities(utilities: readonly Utility[], context: UtilityResolutionContext): ResolvedUtility[] {
  // Starts with what the harness supplies, so those capabilities are taken before the first
  // utility is looked at. Names are normalized here and below, which lets 'Web-Fetch' block
  // web_fetch.
  const claimed = new Set(context.nativeCapabilities?.map(normalizeCapability));
  return utilities
    .filter((utility) => utility.enabled && scopeApplies(utility.scope, context))
    .filter(
      (utility) =>
        utility.activation === 'always' || context.includeOnDemand || matchesTaskQuery(utility, context.query),
    )
    .toSorted((left, right) => scopeRank(right.scope) - scopeRank(left.scope) || byName(left, right))
    .flatMap((utility) => {
      // A specific binding replaces the wildcard one entirely; the two are not merged.
      const bindingFor = (id: string) => utility.harnessBindings.find(({ harnessId }) => harnessId === id);
      const binding = bindingFor(context.harnessId) ?? bindingFor('*');
      // Leaves before anything is claimed, so a utility that this harness cannot use does not
      // block a broader one with the same capability.
      if (!binding) return [];
      const capability = normalizeCapability(
        binding.nativeCapability ?? (CAPABILITY_KINDS.has(utility.kind) ? utility.kind : ''),
      );
      // The list is sorted by now, so the first to claim is the one of the narrowest scope, then
      // the first by name. Utilities without a capability, such as most skills, do not compete,
      // and any number of them pass.
      if (capability !== '' && claimed.has(capability)) return [];
      claimed.add(capability);
      return [{ utility, binding }];
    });
}
