/** What starts work by itself, as far as the app's life in the background depends on it. */
export interface WorkSchedulers {
  retryScheduler: { hasPendingRetryBefore(deadline: number): boolean } | null;
  assistantScheduler: {
    listMissedRuns(): unknown[];
    nextDueAt(now: number): number | null;
    hasTaskOnTheClock(): boolean;
  } | null;
  heartbeatScheduler: { hasHeartbeatOnTheClock(): boolean } | null;
  followUpService: { nextDueAt(): number | null } | null;
  handoffBus: { hasPendingHandoff(): boolean } | null;
}
