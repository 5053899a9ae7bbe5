/** Lets the agent of a thread install utilities. */
export const UTILITY_TAG = '@tdl-utility';
/** Lets the agent of a thread steer the app and other threads. */
export const ORCHESTRATION_TAG = '@tdl-hey';

/** As a word of its own, in any case: not in an address, a path or a longer name. */
export function hasTag(text: string, tag: string): boolean {
  return new RegExp(`(?<![\\w@./-])${tag}(?![\\w/-]|\\.\\w)`, 'i').test(text);
}
