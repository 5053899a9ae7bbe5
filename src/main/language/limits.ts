/** What the limits on the servers' input and output are counted in. The longest document fits twice, in bytes. */
export const MAX_BYTES = 2 * 1024 * 1024;
/** A server may load a large project before it answers its first request. */
export const REQUEST_TIMEOUT_MS = 30_000;
export const INTELLIGENCE_TIMEOUT_MS = 10_000;
