import { isDeepStrictEqual } from 'node:util';
import type { UtilityDefinition, UtilityInput, UtilityScope } from '../../../lib/types/utility.ts';

const SCOPE_RANKS = { global: 0, project: 1, thread: 2 };
const MIN_MATCH_LENGTH = 3;

export function scopesEqual(left: UtilityScope, right: UtilityScope): boolean {
  return left.level === right.level && (right.level === 'global' || scopeApplies(left, right));
}

export function scopeApplies(scope: UtilityScope, place: { projectId?: string; threadId?: string }): boolean {
  if (scope.level === 'global') return true;
  return scope.projectId === place.projectId && (scope.level === 'project' || scope.threadId === place.threadId);
}

/** The narrower scope ranks higher. */
export function scopeRank(scope: UtilityScope): number {
  return SCOPE_RANKS[scope.level];
}

/** Whether installing the definition installs the existing utility again. */
export function sameUtilityIdentity(existing: UtilityDefinition, incoming: UtilityInput): boolean {
  if (existing.kind !== incoming.kind || !scopesEqual(existing.scope, incoming.scope ?? { level: 'global' }))
    return false;
  const [had, has] = [transportNames(existing), transportNames(incoming)];
  if (had.size > 0 && has.size > 0) return !had.isDisjointFrom(has);
  return existing.name.trim().toLowerCase() === incoming.name.trim().toLowerCase();
}

function transportNames({ harnessBindings = [] }: UtilityInput): Set<string> {
  return new Set(harnessBindings.flatMap(({ transportName }) => transportName ?? []));
}

/** Whether both hand their credentials to the same program or host. */
export function sameCredentialTarget(left: UtilityDefinition, right: UtilityDefinition): boolean {
  return isDeepStrictEqual(credentialTarget(left), credentialTarget(right));
}

function credentialTarget({ kind, config }: UtilityDefinition): unknown[] {
  const originOf = (url = ''): string | undefined => URL.parse(url)?.origin;
  // Behind a package runner, the arguments say which program it is.
  if (kind === 'mcp')
    return config.transport === 'stdio' ? [config.command, config.args ?? []] : [originOf(config.url)];
  return [
    'provider' in config ? config.provider : undefined,
    'endpoint' in config ? originOf(config.endpoint) : undefined,
  ];
}

/** Whether a task's text names the utility, by its name, kind or description. */
export function matchesTaskQuery({ name, kind, description }: UtilityDefinition, query = ''): boolean {
  const task = plainWords(query);
  return [name, kind, description]
    .map(plainWords)
    .some((text) => text.length >= MIN_MATCH_LENGTH && task.includes(text));
}

function plainWords(text: string): string {
  return text.toLowerCase().replace(/[_-]+/g, ' ').trim();
}

/** `Web-Search` and `web_search` are one capability. */
export function normalizeCapability(name: string): string {
  return plainWords(name).replace(/\s+/g, '_');
}
