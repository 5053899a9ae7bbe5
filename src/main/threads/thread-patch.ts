import type { AuthoredWorkKind, Thread, ThreadSettings } from '../../lib/types/thread.ts';
import { withoutAbsent } from '../../lib/without-absent.ts';
import { withAuthoredWorkKind } from '../database/thread-row.ts';

type Always =
  | 'title'
  | 'titleSource'
  | 'providerId'
  | 'workingDirectory'
  | 'lastActivity'
  | 'read'
  | 'archived'
  | 'userInputLocked'
  | 'engineering'
  | 'independentAuditInitialized';
type Clearable =
  | 'scopeBucketId'
  | 'boundScope'
  | 'featureSlug'
  | 'authoredWorkKind'
  | 'authoredWorkKinds'
  | 'dispatchOrigin'
  | 'parkReason'
  | 'runBase'
  | 'assignmentId'
  | 'assignmentRole'
  | 'assignmentTaskId'
  | 'coordinatorThreadId'
  | 'achievementRole'
  | 'achievementGoal'
  | 'auditorThreadId'
  | 'assistantId'
  | 'assistantIconType'
  | 'assistantIcon'
  | 'assistantTaskId'
  | 'scheduleOverride'
  | 'scheduled'
  | 'lastRunAt'
  | 'lastDispatchedAt'
  | 'lastSuccessAt'
  | 'lastOutcome'
  | 'groupParticipants'
  | 'groupTitle';

/** What `updateThread` changes. A field that is absent or undefined stays; null clears one that can be empty. */
export type ThreadPatch = Partial<Pick<Thread, Always>> & { [Field in Clearable]?: Thread[Field] | null } & {
  assistantGettingStarted?: boolean;
  implementationBrainstorm?: { id: string; version: number } | null;
};

export function patchedThread(stored: Thread, patch: ThreadPatch): Thread {
  const { assistantGettingStarted, implementationBrainstorm, ...fields } = patch;
  const given = Object.entries(fields)
    .filter(([, value]) => value !== undefined)
    .map(([field, value]) => [field, value ?? undefined]);
  return {
    ...stored,
    ...Object.fromEntries(given),
    ...(assistantGettingStarted !== undefined && { assistantGettingStarted: assistantGettingStarted || undefined }),
    ...(implementationBrainstorm !== undefined && {
      settings: withoutAbsent({ ...stored.settings, implementationBrainstorm: implementationBrainstorm ?? undefined }),
    }),
  };
}

/** The session a thread is in now, added to those it has entered; the same thread when that changes nothing. */
export function withAuthoredWork(stored: Thread, kind: AuthoredWorkKind): Thread {
  const authoredWorkKinds = withAuthoredWorkKind(stored.authoredWorkKinds, kind);
  if (stored.authoredWorkKind === kind && authoredWorkKinds.length === stored.authoredWorkKinds?.length) return stored;
  return { ...stored, authoredWorkKind: kind, authoredWorkKinds, updatedAt: Date.now() };
}

/**
 * New settings replace the old ones whole, except for what the app itself noted there: a change of model must not
 * resume a run that the user stopped.
 */
export function replacedSettings(stored: ThreadSettings | undefined, next: ThreadSettings): ThreadSettings {
  const { stoppedByUserAt, lastStopAt, implementationBrainstorm, formerDirectories, orvoIntroAskedAt } = stored ?? {};
  return withoutAbsent({
    ...next,
    stoppedByUserAt,
    lastStopAt,
    implementationBrainstorm,
    formerDirectories,
    orvoIntroAskedAt: next.orvoIntroAskedAt ?? orvoIntroAskedAt,
  });
}
