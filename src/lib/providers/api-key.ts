/** A pasted key without the blanks around it. What has more inside was copied with something else. */
export function readApiKey(pasted: string): string {
  const key = pasted.trim();
  if (/\s/.test(key)) throw new Error('This key has a blank or a line break inside. Copy the key alone.');
  return key;
}
