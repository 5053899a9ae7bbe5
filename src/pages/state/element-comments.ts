import type { InspectorTarget } from '../../lib/types/browser/inspector.ts';
import type { PromptReference } from '../../lib/types/prompt-reference.ts';
import { isRecord } from '../../lib/validation.ts';

/** What the writer says of one element of a page in the browser. */
export interface ElementComment {
  id: string;
  words: string;
  target: Pick<InspectorTarget, 'selector' | 'frame' | 'url' | 'tag' | 'text' | 'html' | 'ancestors'>;
  /** The file that the page comes from, where it is one of a design. */
  file?: string;
}

const LONGEST_LABEL = 100;
const LONGEST_NAME = 40;

/** "button “Pay now”". */
export function nameOfElement({ tag, text }: ElementComment['target']): string {
  const said = text.length > LONGEST_NAME ? `${text.slice(0, LONGEST_NAME)}…` : text;
  return said ? `${tag} “${said}”` : tag;
}

/** As the agent is told of it. */
export function toReference({ id, words, target, file }: ElementComment): PromptReference {
  const { selector, frame, url, html, ancestors } = target;
  const facts = [
    `Element: ${selector}`,
    frame && `In the frame: ${frame}`,
    file && `File: ${file}`,
    `Page: ${url}`,
    ancestors.length > 0 && `Inside: ${ancestors.join(', ')}`,
    `Markup: ${html}`,
  ];
  return {
    id,
    kind: 'element',
    label: `the page, ${nameOfElement(target)}`.slice(0, LONGEST_LABEL),
    text: facts.filter(Boolean).join('\n'),
    comment: words,
  };
}

/** The comment that an agent was told of; nothing for what else a message can point at. */
export function commentOf({ id, kind, label, text, comment }: PromptReference): ElementComment[] {
  const [, tag, said = ''] = /^the page, (\S+)(?: “([^]*?)”?)?$/.exec(label) ?? [];
  const fact = (name: string) => new RegExp(`^${name}: (.*)$`, 'm').exec(text)?.[1];
  const [, html = ''] = /^Markup: ([^]*)$/m.exec(text) ?? [];
  const [frame, file] = [fact('In the frame'), fact('File')];
  if (kind !== 'element' || !tag || comment === undefined) return [];
  const target = {
    selector: fact('Element') ?? '',
    url: fact('Page') ?? '',
    tag,
    text: said,
    html,
    ancestors: fact('Inside')?.split(', ') ?? [],
    ...(frame && { frame }),
  };
  return [{ id, words: comment, target, ...(file && { file }) }];
}

/** A message may consist of comments alone; these are its words then. */
export const wordsOfComments = (comments: readonly ElementComment[] = []): string =>
  comments.map(({ words }) => words).join('\n\n');

export function isElementComment(value: unknown): value is ElementComment {
  if (!isRecord(value) || typeof value.id !== 'string' || typeof value.words !== 'string') return false;
  const { target } = value;
  return (
    isRecord(target) &&
    ['selector', 'url', 'tag', 'text', 'html'].every((field) => typeof target[field] === 'string') &&
    Array.isArray(target.ancestors)
  );
}
