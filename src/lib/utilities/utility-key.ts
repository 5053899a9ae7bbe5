const MAX_KEY_LENGTH = 64;

/** The name under which a harness knows a utility; harnesses take no other characters. */
export function utilityKey(name: string): string {
  return (
    name
      .replace(/[^A-Za-z0-9_]+/g, '-')
      .replace(/^-+|-+$/g, '')
      .slice(0, MAX_KEY_LENGTH)
      .replace(/-+$/, '') || 'utility'
  );
}

/** The key, or the key with the first number from 2 on that is free. */
export function freeUtilityKey(key: string, taken: { has(key: string): boolean }, separator: '-' | '_' = '-'): string {
  if (!taken.has(key)) return key;
  for (let number = 2; ; number++) {
    const numbered = `${key}${separator}${number}`;
    if (!taken.has(numbered)) return numbered;
  }
}
