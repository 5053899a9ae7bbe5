/** Delivered in place of a result that cannot be read. */
export const INVALID_RESULT_TEXT =
  'The assistant finished, but its result could not be read. Run it again to get the result.';

const RESULT_TAGS = ['assistant_result', 'assistant_detail'] as const;
const ANY_RESULT_TAG = /<\/?assistant_(?:result|detail)>/i;
const URGENCY_TAG = /<urgency>[^<]*<\/urgency>\s*|^\s*\[urgency:[^\]\n]*\]\s*/gi;

export function hasResultTag(text: string): boolean {
  return ANY_RESULT_TAG.test(text);
}

/**
 * The part of an assistant's reply that is meant for the user: what stands in its last result element, which the end of
 * the text also closes, or all of a reply that has none. While the reply streams, nothing shows before a result opens.
 */
export function assistantResultText(raw: string, streaming = false): string {
  const opened = lastOpening(raw);
  if (opened) {
    const result = withoutUrgency(resultAfter(raw.slice(opened.end), `</${opened.tag}>`));
    return result || (streaming ? '' : INVALID_RESULT_TEXT);
  }
  if (streaming) return '';
  if (hasResultTag(raw)) return INVALID_RESULT_TEXT;
  return withoutUrgency(raw.trim());
}

function lastOpening(text: string): { tag: string; end: number } | undefined {
  const openings = RESULT_TAGS.map((tag) => ({ tag, start: text.lastIndexOf(`<${tag}>`) }))
    .filter(({ start }) => start !== -1)
    .toSorted((left, right) => right.start - left.start);
  const latest = openings[0];
  return latest && { tag: latest.tag, end: latest.start + latest.tag.length + 2 };
}

function resultAfter(text: string, closing: string): string {
  const end = text.indexOf(closing);
  if (end !== -1) return text.slice(0, end).trim();
  const result = text.trim();
  const lastAngle = result.lastIndexOf('<');
  const endsInPartialClosing = lastAngle !== -1 && closing.startsWith(result.slice(lastAngle));
  return endsInPartialClosing ? result.slice(0, lastAngle).trim() : result;
}

function withoutUrgency(text: string): string {
  return text.replace(URGENCY_TAG, '').trim();
}
