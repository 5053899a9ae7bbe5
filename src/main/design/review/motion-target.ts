export interface MotionTarget {
  /** Of the element's motion block, in UTF-16 units; null when it has none. */
  styleRange: { start: number; end: number } | null;
}

/** Comments, whole scripts and styles, and opening tags, in which a quoted `>` ends nothing. */
const TOKEN =
  /<!--.*?-->|<(script|style)\b(?:"[^"]*"|'[^']*'|[^"'>])*>.*?<\/\1\s*>|<[a-z](?:"[^"]*"|'[^']*'|[^"'>])*>/gis;
const ATTRIBUTE = /\s([^\s=/>]+)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'>]+)))?/g;

export const motionBlockStart = (id: string): string => `<style data-tdl-motion="${id}">`;

/** Finds the one element that has the id, and the style that moves it. */
export function locateMotionTarget({ source, id }: { source: string; id: string }): MotionTarget {
  const blocks: { start: number; end: number }[] = [];
  let elements = 0;
  for (const { 0: token, 1: container, index } of source.matchAll(TOKEN)) {
    if (token.startsWith('<!--')) continue;
    if (container !== undefined) {
      if (token.startsWith(motionBlockStart(id))) blocks.push({ start: index, end: index + token.length });
      continue;
    }
    for (const [, name = '', double, single, plain] of token.matchAll(ATTRIBUTE))
      if (name.toLowerCase() === 'id' && (double ?? single ?? plain) === id) elements += 1;
  }
  if (elements !== 1)
    throw new Error(
      'targetId must identify exactly one element in the HTML source. Give the selected element a unique stable id first.',
    );
  const [block = null, another] = blocks;
  if (another) throw new Error('Duplicate motion blocks must be resolved before editing');
  return { styleRange: block };
}
