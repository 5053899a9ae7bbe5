/*
 * Runs in a worker: it takes a text with its language and posts back flat pieces, each with at
 * most one of a few kinds.
 */
import { common, createLowlight } from 'lowlight';
import type { Piece, Source } from './pieces.ts';

const lowlight = createLowlight(common);

/** A few kinds of words are told apart; more colours would say less. */
const KINDS: Record<string, string> = {
  'hljs-keyword': 'key',
  'hljs-built_in': 'key',
  'hljs-literal': 'key',
  'hljs-selector-tag': 'key',
  'hljs-name': 'key',
  'hljs-section': 'key',
  'hljs-meta': 'key',
  'hljs-string': 'str',
  'hljs-regexp': 'str',
  'hljs-attr': 'str',
  'hljs-symbol': 'str',
  'hljs-addition': 'str',
  'hljs-number': 'num',
  'hljs-deletion': 'num',
  'hljs-comment': 'rem',
  'hljs-quote': 'rem',
};

type Node = ReturnType<typeof lowlight.highlight>['children'][number];

// Each message gets one answer without an id, so the sender has to know which text it belongs to.
addEventListener('message', ({ data }: MessageEvent<Source>) => postMessage(piecesOf(data)));

/**
 * A language such as "TSX {1,3}" is looked up as "tsx". An unregistered one returns the whole text
 * as a single piece without a kind.
 */
function piecesOf({ text, language }: Source): Piece[] {
  const name = language.toLowerCase().split(/[\s,{]/, 1)[0] ?? '';
  return lowlight.registered(name)
    ? lowlight.highlight(name, text).children.flatMap((node) => flatten(node))
    : [{ text }];
}

/**
 * The innermost known class wins; an element whose classes are not in KINDS passes on the kind
 * around it.
 */
function flatten(node: Node, kind?: string): Piece[] {
  if (node.type === 'text') return [{ text: node.value, ...(kind && { kind }) }];
  if (node.type !== 'element') return [];
  const classes = node.properties.className;
  const own = Array.isArray(classes) ? classes.map((name) => KINDS[String(name)]).find(Boolean) : undefined;
  return node.children.flatMap((child) => flatten(child, own ?? kind));
}
