/** Lets the agent of a thread install utilities. */
export const UTILITY_TAG = '@tdl-utility';
/** Lets the agent of a thread steer the app and other threads. */
export const ORCHESTRATION_TAG = '@tdl-hey';
/** Opens a session in which the agent designs screens, or films. */
export const DESIGN_TAG = '@tdl-design';
export const VIDEO_TAG = '@tdl-video';

/** As a word of its own, in any case: not in an address, a path or a longer name. */
export function hasTag(text: string, tag: string): boolean {
  return tagPattern(tag).test(text);
}

/** Whether the text ends inside a quotation, as English or „German“ sets it. A mark behind a digit stands for inches. */
function hasOpenDoubleQuote(text: string): boolean {
  let isStraightOpen = false;
  let curly = '';
  for (const { 0: quote, index } of text.matchAll(/\\.|["„“”]/gs)) {
    if (quote === '"') isStraightOpen = !isStraightOpen && !/\d/.test(text.charAt(index - 1));
    else if (quote === '„' || (quote === '“' && curly !== '„')) curly = quote;
    else if (quote === '“' || quote === '”') curly = '';
  }
  return isStraightOpen || curly !== '';
}

/** Who quotes a tag speaks about it and opens nothing. */
export function opensSession(text: string, tag: typeof DESIGN_TAG | typeof VIDEO_TAG): boolean {
  return [...text.matchAll(tagPattern(tag))].some(({ index }) => !hasOpenDoubleQuote(text.slice(0, index)));
}

function tagPattern(tag: string): RegExp {
  return new RegExp(`(?<![\\w@./-])${tag}(?![\\w/-]|\\.\\w)`, 'gi');
}
