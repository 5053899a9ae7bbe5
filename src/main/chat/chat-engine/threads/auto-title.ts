import { cutText } from '../../../../lib/text-bounds.ts';

const FALLBACK_TITLE_MAX = 60;
/** A first message of this length says in a glance what its thread is about. */
const SHORT_MESSAGE_MAX = 40;

/** A title from the first message itself, or an empty text. */
export function deriveTitleFromText(text: string): string {
  const line =
    text
      .split('\n')
      .map((candidate) => candidate.replace(/^[#>\-*`\s]+/, '').trim())
      .find(Boolean) ?? '';
  return cutText(line.replaceAll('`', '').replace(/\s+/g, ' ').trim(), FALLBACK_TITLE_MAX).trimEnd();
}

export function shouldRequestModelTitle(message: string): boolean {
  const text = message.trim();
  return text.length > SHORT_MESSAGE_MAX || text.includes('\n');
}
