/** The first whole JSON object in a text. */
export function extractJsonObject(text: string): string | undefined {
  const start = text.indexOf('{');
  let depth = 0;
  let isInString = false;
  for (let at = start; at !== -1 && at < text.length; at++) {
    const character = text[at];
    // Skips the escaped character too, so the quote in `\"` doesn't end the string.
    if (character === '\\') at += 1;
    else if (character === '"') isInString = !isInString;
    else if (character === '{' && !isInString) depth += 1;
    else if (character === '}' && !isInString) {
      depth -= 1;
      if (depth === 0) return text.slice(start, at + 1);
    }
  }
  // Reached without any `{`, or when the first one is never closed.
  return undefined;
}
