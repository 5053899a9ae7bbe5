/*
 * Colours code for display: lowlight parses the text into a tree, and draw turns that into React
 * nodes, with spans just for the classes that KINDS lists.
 */
import { common, createLowlight } from 'lowlight';
import type { ReactNode } from 'react';

const lowlight = createLowlight(common);

/** A few kinds of words are told apart; more colours would say less. */
const KINDS: Record<string, string> = {
  'hljs-keyword': 'key', 'hljs-built_in': 'key', 'hljs-literal': 'key', 'hljs-selector-tag': 'key', 'hljs-name': 'key', 'hljs-section': 'key', 'hljs-meta': 'key',
  'hljs-string': 'str', 'hljs-regexp': 'str', 'hljs-attr': 'str', 'hljs-symbol': 'str', 'hljs-addition': 'str',
  'hljs-number': 'num', 'hljs-deletion': 'num', 'hljs-comment': 'rem', 'hljs-quote': 'rem',
};

type Piece = ReturnType<typeof lowlight.highlight>['children'][number];

export function highlight(text: string, language: string): ReactNode {
  // The name ends at the first space, comma or brace, so `TS {1,3}` becomes `ts`. A language that
  // lowlight does not know leaves the text uncoloured.
  const name = language.toLowerCase().split(/[\s,{]/, 1)[0] ?? '';
  return lowlight.registered(name) ? draw(lowlight.highlight(name, text).children) : text;
}

function draw(pieces: readonly Piece[]): ReactNode {
  return pieces.map((piece, index) => {
    if (piece.type === 'text') return piece.value;
    if (piece.type !== 'element') return null;
    const classes = piece.properties.className;
    const kind = Array.isArray(classes) ? classes.map(name => KINDS[String(name)]).find(Boolean) : undefined;
    // An element without a kind loses its span but not its children, so no text inside it goes
    // missing.
    return kind ? <span key={index} className={kind}>{draw(piece.children)}</span> : draw(piece.children);
  });
}
