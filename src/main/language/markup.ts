import { isRecord } from '../../lib/validation.ts';

/** Documentation comes as a text, as marked-up text, as code in a language, or as a list of these. */
export function markupText(value: unknown): string {
  if (typeof value === 'string') return value.trim();
  if (Array.isArray(value)) return value.map(markupText).filter(Boolean).join('\n\n');
  if (!isRecord(value) || typeof value['value'] !== 'string') return '';
  const { language } = value;
  return typeof language === 'string' ? `\`\`\`${language}\n${value['value']}\n\`\`\`` : value['value'].trim();
}

const GAP = '\0';

/**
 * What a snippet inserts before anybody fills in its gaps: `log(${1:message})$0` becomes `log(message)`. The caret goes
 * to the first gap that is empty, with some of the text behind it.
 */
export function plainSnippet(snippet: string): { text: string; behindCaret: number } {
  let at = 0;
  const read = (isNested: boolean): string => {
    let text = '';
    while (at < snippet.length) {
      const character = snippet.charAt(at);
      if (isNested && character === '}') break;
      at += 1;
      if (character === '\\' && /[$}\\]/.test(snippet.charAt(at))) text += snippet.charAt(at++);
      else if (character === '$') text += readGap();
      else text += character;
    }
    return text;
  };
  const readGap = (): string => {
    const name = /^\w+/.exec(snippet.slice(at))?.[0];
    if (name) {
      at += name.length;
      return GAP;
    }
    const gap = /^\{\w+/.exec(snippet.slice(at))?.[0];
    if (!gap) return '$';
    at += gap.length;
    const sign = snippet.charAt(at);
    let text = GAP;
    if (sign === ':') {
      at += 1;
      text = read(true);
    } else if (sign === '|') {
      const end = snippet.indexOf('|}', at + 1);
      // The first of its choices.
      text = /^(?:\\.|[^,|\\])*/.exec(snippet.slice(at + 1, end === -1 ? undefined : end))?.[0] ?? '';
      text = text.replace(/\\(.)/g, '$1');
      at = end === -1 ? snippet.length : end + 1;
    } else if (sign === '/') {
      // A transformation of something that nobody has typed yet.
      read(true);
    }
    at += 1;
    return text;
  };
  const [before = '', ...behind] = read(false).split(GAP);
  const rest = behind.join('');
  return { text: before + rest, behindCaret: rest.replaceAll('\r\n', '\n').length };
}
