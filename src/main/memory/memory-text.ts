import { createHash } from 'node:crypto';
import { memoryTitleFrom } from '../../lib/memory/memory-title.ts';
import { holdsKnownKey } from '../../lib/secrets/redaction.ts';
import { cutText } from '../../lib/text-bounds.ts';
import { MEMORY_LIMITS } from '../../lib/types/memory.ts';
import { SAFE_ENTITY_ID } from '../../lib/validation.ts';

export const MAX_ID_LENGTH = 128;
/** Shorter labels were chosen, not cut. */
const SLICED_LABEL_LENGTH = 40;

/** A password or key that stands behind its name. */
const NAMED_SECRETS = [
  /\bbearer\s+(?=\S*\d)[\w.~+/=-]{16,}/i,
  /\b(?:password|passwd|(?:api|secret|access)[ _-]?key|client[ _-]?secret|(?:auth|access)[ _-]?token)\b["']?\s*(?:[:=]|\bis\b)\s*["']?(?=[^\s"']*\d)[^\s"']{8,}/i,
  // In Japanese, “パスワードはargon2idで…” only begins like it.
  /(?:mot de passe|passwort|kennwort|contraseña|пароль|パスワード|كلمة (?:المرور|السر))["»」”]?\s*(?:[:：=—–]|-\s|\b(?:est|ist|es)\b|は|هي)\s*["'«“「]?\s*(?=[!-~]*\d)[!-~]{8,}(?![!-~]|で[^す]|[をとが])/i,
];

export function holdsSecret(text: string): boolean {
  return holdsKnownKey(text) || NAMED_SECRETS.some((pattern) => pattern.test(text));
}

/** Two texts that differ only in letter case and white space say the same. */
export function normalizeText(text: string): string {
  return text.replace(/\s+/g, ' ').trim().toLowerCase();
}

/** Labels were once cut in the middle of a word. */
export function repairSlicedTitle(label: string, content: string): string {
  if (label.length < SLICED_LABEL_LENGTH) return label;
  const text = content.replace(/\s+/g, ' ').trim();
  const isSliced = text.startsWith(label) && /^\w\w/.test(text.slice(label.length - 1));
  return isSliced ? memoryTitleFrom(content) : label;
}

/** Stands on one line of the file. */
export function singleLine(label: string): string {
  return cutText(label.replace(/\s+/g, ' ').trim(), MEMORY_LIMITS.maxLabelCharacters);
}

export function sha256(text: string): string {
  return createHash('sha256').update(text, 'utf8').digest('hex');
}

export function isSafeMemoryId(id: string): boolean {
  return id.length <= MAX_ID_LENGTH && SAFE_ENTITY_ID.test(id);
}

/** `memory-<time>-<hash>`; a moment later where two of one label are made at once. */
export function newMemoryId(prefix: string, text: string, now: number, taken: readonly { id: string }[]): string {
  const hash = sha256(text).slice(0, 8);
  let time = now;
  while (taken.some(({ id }) => id === `${prefix}-${time}-${hash}`)) time += 1;
  return `${prefix}-${time}-${hash}`;
}
