import { cutText } from '../text-bounds.ts';

const TITLE_MAX = 60;

/** A title from a message itself, or an empty text. */
export function deriveTitleFromText(text: string): string {
  const line =
    text
      .split('\n')
      .map((candidate) => candidate.replace(/^[#>\-*`\s]+/, '').trim())
      .find(Boolean) ?? '';
  return cutText(line.replaceAll('`', '').replace(/\s+/g, ' ').trim(), TITLE_MAX).trimEnd();
}
