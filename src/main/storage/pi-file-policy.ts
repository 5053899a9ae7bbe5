import { DEFAULT_BUNDLED_PI_FILE_PATTERNS } from '../../lib/types/app-config.ts';
import { isRecord } from '../../lib/validation.ts';

const MAX_PATTERNS = 128;
const MAX_PATTERN_LENGTH = 256;

/** Which files count as sensitive, and whether agents ask before they touch one. */
export interface BundledPiFilePolicy {
  enabled: boolean;
  patterns: string[];
}

export function validateBundledPiFilePatterns(value: unknown): string[] {
  if (!Array.isArray(value) || value.length > MAX_PATTERNS)
    throw new TypeError(`Use at most ${MAX_PATTERNS} protected file patterns`);
  const patterns = value.map((entry: unknown) => {
    if (typeof entry !== 'string') throw new TypeError('Protected file patterns must be text');
    if (!isPattern(entry))
      throw new TypeError(`Protected file patterns must contain 1 to ${MAX_PATTERN_LENGTH} printable characters`);
    return entry.trim();
  });
  return [...new Set(patterns)];
}

/** The policy of a stored value. A damaged one protects: it never switches protection off, and what can be read of its list stays. */
export function bundledPiFilePolicy(stored: unknown): BundledPiFilePolicy {
  try {
    if (Array.isArray(stored)) return { enabled: true, patterns: validateBundledPiFilePatterns(stored) };
    if (isRecord(stored) && typeof stored['enabled'] === 'boolean') {
      return { enabled: stored['enabled'], patterns: validateBundledPiFilePatterns(stored['patterns']) };
    }
  } catch {
    // Falls back to the defaults below.
  }
  const listed = isRecord(stored) ? stored['patterns'] : stored;
  const readable = Array.isArray(listed) ? listed.filter(isPattern) : [];
  const patterns = new Set([...DEFAULT_BUNDLED_PI_FILE_PATTERNS, ...readable.map((pattern) => pattern.trim())]);
  return { enabled: true, patterns: [...patterns].slice(0, MAX_PATTERNS) };
}

const isPattern = (entry: unknown): entry is string =>
  typeof entry === 'string' &&
  entry.trim() !== '' &&
  entry.trim().length <= MAX_PATTERN_LENGTH &&
  !hasControlCharacter(entry);

function hasControlCharacter(text: string): boolean {
  return Array.from(text, (character) => character.charCodeAt(0)).some((code) => code < 32 || code === 127);
}
