/** Of the pages that an agent opens for its own work. */
export const AGENT_TAB_PREFIX = 'browser:agent:';

/** No thread's id holds a colon, so one field can carry either. */
export function isBrowserTabId(value: unknown): value is string {
  return typeof value === 'string' && value.length <= 256 && /^browser:[A-Za-z0-9][A-Za-z0-9:._-]*$/.test(value);
}
