import { common, createLowlight } from 'lowlight';
import type { ReactNode } from 'react';

const lowlight = createLowlight(common);

/** A few kinds of words are told apart; more colours would say less. */
const KINDS: Record<string, string> = {
  'hljs-keyword': 'key', 'hljs-built_in': 'key', 'hljs-literal': 'key', 'hljs-selector-tag': 'key', 'hljs-name': 'key', 'hljs-section': 'key', 'hljs-meta': 'key',
  'hljs-string': 'str', 'hljs-regexp': 'str', 'hljs-attr': 'str', 'hljs-symbol': 'str', 'hljs-addition': 'str',
  'hljs-number': 'num', 'hljs-deletion': 'num', 'hljs-comment': 'rem', 'hljs-quote': 'rem',
};

/** Some words of a line, and what kind they are. */
export interface Piece {
  text: string;
  kind?: string;
}

type Node = ReturnType<typeof lowlight.highlight>['children'][number];

export function highlight(text: string, language: string): ReactNode {
  return piecesOf(text, language).map((piece, index) => (piece.kind ? <span key={index} className={piece.kind}>{piece.text}</span> : piece.text));
}

/** The pieces of each line; words that run over several lines, such as comments, are cut at their ends. */
export function highlightLines(text: string, language: string): Piece[][] {
  const lines: Piece[][] = [[]];
  for (const piece of piecesOf(text, language)) {
    for (const [index, part] of piece.text.split('\n').entries()) {
      if (index) lines.push([]);
      if (part) lines.at(-1)?.push({ ...piece, text: part });
    }
  }
  return lines;
}

function piecesOf(text: string, language: string): Piece[] {
  const name = language.toLowerCase().split(/[\s,{]/, 1)[0] ?? '';
  return lowlight.registered(name) ? lowlight.highlight(name, text).children.flatMap(node => flatten(node)) : [{ text }];
}

function flatten(node: Node, kind?: string): Piece[] {
  if (node.type === 'text') return [{ text: node.value, ...(kind && { kind }) }];
  if (node.type !== 'element') return [];
  const classes = node.properties.className;
  const own = Array.isArray(classes) ? classes.map(name => KINDS[String(name)]).find(Boolean) : undefined;
  return node.children.flatMap(child => flatten(child, own ?? kind));
}
