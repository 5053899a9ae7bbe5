import { marked } from 'marked';
import type { PageApi } from '../lib/ipc/page-api.ts';
import { whileIdle } from './state/while-idle.ts';

const MARKDOWN =
  '# A\n\nA *b* **c** `d` ~~e~~ [f](g) <h>\nA\n\n- a\n- b\n\n1. a\n\n> a\n\n```a\nb\n```\n\n| a |\n|---|\n| b |\n';

/** Does behind the first picture what would make the first answer on the screen, and the first word that is typed, take twice as long as all others. */
export async function warmUp({ spellcheck }: PageApi): Promise<void> {
  await whileIdle(() => Promise.all([...document.fonts].map((font) => font.load())));
  // Patterns are compiled when they are first used, once more when they are used again, and apart for texts with wider letters.
  for (const text of [MARKDOWN, `${MARKDOWN}’`]) await whileIdle(() => marked.lexer(text.repeat(2)));
  // The first question fetches the list of words.
  await whileIdle(() => spellcheck.isMisspelled('a'));
}
