/** The bytes of a digest that is written in hexadecimal or base64; null for what is neither. */
export function digestBytes(value: string): Buffer | null {
  const text = value.trim();
  if (text === '') return null;
  if (text.length % 2 === 0 && /^[0-9a-f]+$/i.test(text)) return Buffer.from(text, 'hex');
  const plain = text.replaceAll('-', '+').replaceAll('_', '/');
  const padded = plain.padEnd(Math.ceil(plain.length / 4) * 4, '=');
  return /^[A-Za-z0-9+/]+={0,2}$/.test(padded) ? Buffer.from(padded, 'base64') : null;
}

/** Whether two digests tell of the same bytes, however each is written. */
export function digestMatches(left: string, right: string): boolean {
  const [a, b] = [left.trim(), right.trim()];
  if (a === '' || b === '') return false;
  if (a === b) return true;
  const [aBytes, bBytes] = [digestBytes(a), digestBytes(b)];
  return aBytes !== null && bBytes !== null && aBytes.equals(bBytes);
}
