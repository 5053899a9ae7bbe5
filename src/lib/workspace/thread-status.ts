/** Every status a thread can be in. */
export const THREAD_STATUSES = [
  'created',
  'planning',
  'awaiting_approval',
  'spec',
  'executing',
  'working-paused',
  'interrupted',
  'completed',
  'failed',
] as const;

export type ThreadStatus = (typeof THREAD_STATUSES)[number];

/** A turn owns the thread. */
export const BUSY_THREAD_STATUSES: readonly ThreadStatus[] = ['planning', 'executing'];

/** The thread's run has come to rest. */
export const SETTLED_THREAD_STATUSES: readonly ThreadStatus[] = ['completed', 'failed', 'interrupted'];

/** The last turn ended well, though a document may wait for the user. */
export const hasEndedWell = (status: ThreadStatus): boolean => status === 'completed' || status === 'spec';

/** What a threads view groups as done; every other status ranks above these and is always listed. */
export const DONE_THREAD_STATUSES: readonly ThreadStatus[] = ['completed'];

export type ThreadNotificationKind = 'completed' | 'attention' | 'spec' | 'error';

export interface ThreadStatusPolicy {
  busy: boolean;
  settled: boolean;
  done: boolean;
  /** What kind of news a change to this status is; absent when it is none. */
  notificationKind?: ThreadNotificationKind;
}

const NOTIFICATION_KINDS: Partial<Record<ThreadStatus, ThreadNotificationKind>> = {
  awaiting_approval: 'attention',
  spec: 'spec',
  completed: 'completed',
  failed: 'error',
};

export const NOTIFIABLE_STATUSES: ReadonlySet<ThreadStatus> = new Set(
  THREAD_STATUSES.filter((status) => NOTIFICATION_KINDS[status] !== undefined),
);

export function threadStatusPolicy(status: ThreadStatus): ThreadStatusPolicy {
  const notificationKind = NOTIFICATION_KINDS[status];
  return {
    busy: BUSY_THREAD_STATUSES.includes(status),
    settled: SETTLED_THREAD_STATUSES.includes(status),
    done: DONE_THREAD_STATUSES.includes(status),
    ...(notificationKind && { notificationKind }),
  };
}

export function isThreadBusyStatus(status: ThreadStatus): boolean {
  return BUSY_THREAD_STATUSES.includes(status);
}

/** The thread has a turn, which works or waits for a person or a provider. */
export function isUnderWay(status: ThreadStatus): boolean {
  return isThreadBusyStatus(status) || status === 'awaiting_approval' || status === 'working-paused';
}

export const UNDER_WAY_STATUSES: readonly ThreadStatus[] = THREAD_STATUSES.filter(isUnderWay);

/** A running thread, or one parked on the user, is never marked unread by hand. */
export function canMarkThreadUnread(status: ThreadStatus): boolean {
  return SETTLED_THREAD_STATUSES.includes(status);
}
