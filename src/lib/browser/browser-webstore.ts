const ID = '[a-p]{32}';
const WHOLE = new RegExp(`^${ID}$`);
const IN_QUERY = new RegExp(`[?&]id=(${ID})(?:[&#]|$)`);
const IN_PATH = new RegExp(`/(${ID})(?:[/?#]|$)`);

/** An extension's id is drawn from its publisher's key, so every extension has one of this form. */
const isWebstoreExtensionId = (text: string): boolean => WHOLE.test(text);

export const isExtensionId = (value: unknown): value is string =>
  typeof value === 'string' && isWebstoreExtensionId(value);

/** The id in what the user pasted: itself, or a store page's address. Null when there is none. */
export function webstoreExtensionIdFromInput(raw: string): string | null {
  const text = raw.trim();
  return isWebstoreExtensionId(text) ? text : (IN_QUERY.exec(text)?.[1] ?? IN_PATH.exec(text)?.[1] ?? null);
}
