/** How long a working session may stay silent before its watchdog looks at it. */
export const SESSION_ACTIVITY_TIMEOUT_MS = 180_000;
/** How much longer a silent session gets that is known to work. */
export const SILENT_WORK_GRACE_MS = 300_000;
/** The end of every such extension. */
export const SILENT_STALL_CEILING_MS = 30 * 60_000;
/** How often the deadline of a card is looked at while the user is active. */
export const INACTIVITY_CHECK_INTERVAL_MS = 5_000;
/** How long an answered card waits for the end of the turn that asked. */
export const INACTIVE_QUESTION_RESUME_WAIT_MS = 5_000;
/** How many turns in a row a coordinator may end without having moved its Assignment. */
export const MAX_ASSIGNMENT_CONTINUATION_STALLS = 3;
export const IDLE_REAP_INTERVAL_MS = 60_000;
export const IDLE_PROJECT_GRACE_MS = 900_000;
export const ORPHAN_SWEEP_INTERVAL_MS = 300_000;
/** For the whole catalog probe of one driver. */
export const CATALOG_DRIVER_BUDGET_MS = 30_000;
export const CATALOG_PROBES = 4;
/** A stream log of this size is compacted when it is read. */
export const TURN_STREAM_COMPACT_BYTES = 8 * 1024 * 1024;
