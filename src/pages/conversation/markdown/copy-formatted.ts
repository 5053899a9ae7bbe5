import { Marked } from 'marked';
import { escapeHtml } from '../../../lib/formats/html.ts';
import { EVERY_SCRIPT } from './every-script.ts';
import { isLineBreak } from './markdown-blocks.ts';

/** HTML in a text stays text, and what lies in the project can't be reached from elsewhere. */
const writer = new Marked({
  tokenizer: EVERY_SCRIPT,
  renderer: {
    html: ({ raw }) => (isLineBreak(raw) ? '<br>' : escapeHtml(raw)),
    image: ({ text }) => escapeHtml(text),
    // Mails drop fields.
    checkbox: ({ checked }) => (checked ? '☑ ' : '☐ '),
    link({ href, tokens }) {
      return /^(https?|mailto):/i.test(href) ? false : this.parser.parseInline(tokens);
    },
  },
});

/** A mail takes it with its headings and tables, an editor as it was written. */
export async function copyFormatted(text: string): Promise<void> {
  await navigator.clipboard.write([new ClipboardItem({ 'text/plain': text, 'text/html': await writer.parse(text) })]);
}
