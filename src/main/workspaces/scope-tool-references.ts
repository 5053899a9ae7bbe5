/*
 * Finds the scope that an agent means on a board already loaded, and throws if there is no single
 * answer. resolveScope does the search; the other two functions build on it and add a condition,
 * either that the scope is not the Default one or that it has a managed worktree.
 */
import { DEFAULT_SCOPE_BUCKET_ID, isManagedScopeRoot } from '../../lib/types/scope.ts';
import type { ScopeBoard, ScopeBucket, ScopeTarget, WorktreeScopeRoot } from '../../lib/types/scope.ts';

// How agents name scopes. Every refusal says what would work instead.

/** By id, or by name whatever its letter case; the caller's own scope when nothing is named. */
export function resolveScope(
  { buckets }: ScopeBoard,
  reference: string | undefined,
  callerScopeId: string,
): ScopeBucket {
  const byId = (id: string): ScopeBucket | undefined => buckets.find((bucket) => bucket.id === id);
  if (reference === undefined) {
    // The caller's scope may have left the board, in which case the Default scope steps in.
    const own = byId(callerScopeId) ?? byId(DEFAULT_SCOPE_BUCKET_ID);
    if (!own) throw new Error('The project has no scope to act on');
    return own;
  }
  // An id wins over a name, so a scope that is named like another's id cannot shadow it.
  const exact = byId(reference);
  if (exact) return exact;
  const named = buckets.filter(({ name }) => name.trim().toLowerCase() === reference.toLowerCase());
  const [only, ...others] = named;
  if (only === undefined) {
    throw new Error(
      `No scope matches “${reference}”. Available scopes: ${buckets.map(({ id, name }) => `${name} (${id})`).join(', ')}`,
    );
  }
  // “Api” fits both “api” and “API”; guessing could hit the wrong one, so the ids are listed.
  if (others.length > 0)
    throw new Error(
      `Multiple scopes are named “${reference}”. Pass the scope id instead: ${named.map(({ id }) => id).join(', ')}`,
    );
  return only;
}

/** `verb` is the past participle of what is to happen. */
export function resolveCustomScope(
  board: ScopeBoard,
  reference: string | undefined,
  callerScopeId: string,
  verb: string,
): ScopeBucket {
  const bucket = resolveScope(board, reference, callerScopeId);
  // Checked after resolving, so it also catches a caller in the Default scope who named none.
  if (bucket.id === DEFAULT_SCOPE_BUCKET_ID)
    throw new Error(`The Default scope cannot be ${verb}. Pass the id or name of another scope as scope.`);
  return bucket;
}

export interface ManagedTarget {
  target: ScopeTarget;
  bucket: ScopeBucket;
  root: WorktreeScopeRoot;
}

/**
 * Returns the root separately, already narrowed to a worktree root, so callers need not check it
 * again.
 */
export function requireManagedTarget(
  projectId: string,
  board: ScopeBoard,
  reference: string | undefined,
  callerScopeId: string,
): ManagedTarget {
  const bucket = resolveScope(board, reference, callerScopeId);
  const { root } = bucket;
  if (!isManagedScopeRoot(root)) throw new Error(`The scope “${bucket.name}” has no managed worktree to act on`);
  return { target: { projectId, scopeBucketId: bucket.id }, bucket, root };
}
