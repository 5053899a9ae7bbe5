/*
 * Builds the one extension array that gives a CodeMirror editor its look. The highlighter only
 * puts one of four class names, key, str, num or rem, on pieces of text, so their colours must
 * come from the page's own stylesheet. The theme takes its colours and fonts from CSS variables,
 * so an editor follows whatever values the page sets, without being built anew.
 */
import { bidiIsolates, HighlightStyle, syntaxHighlighting } from '@codemirror/language';
import { EditorView } from '@codemirror/view';
import { tags } from '@lezer/highlight';

/** The same few kinds of words as everywhere else in the window. */
const words = HighlightStyle.define([
  {
    tag: [tags.keyword, tags.tagName, tags.heading, tags.meta, tags.atom, tags.bool, tags.self, tags.null],
    class: 'key',
  },
  { tag: [tags.string, tags.regexp, tags.attributeName, tags.url, tags.link], class: 'str' },
  { tag: tags.number, class: 'num' },
  { tag: [tags.comment, tags.quote], class: 'rem' },
]);

/**
 * CodeMirror scopes these selectors to the editor, and `&` stands for its outermost element. The
 * selection layer's z-index needs !important because CodeMirror writes that value inline, where no
 * plain rule overrides it. Lying above the lines, the layer must let clicks through and stay
 * mostly transparent, or the text could be neither clicked nor read. The top panel floats over the
 * text instead of pushing it down: in an editor 600px wide it grows to 568px at most, which leaves
 * 16px at either side.
 */
const surfaces = EditorView.theme({
  '&': { height: '100%', color: 'var(--ink)', font: 'var(--t-code-small)' },
  '&.cm-focused': { outline: 'none' },
  '.cm-scroller': { font: 'inherit' },
  '.cm-content': { padding: '4px 0', caretColor: 'var(--ink)' },
  '.cm-line': { padding: '0 8px 0 4px' },
  '.cm-gutters': { color: 'var(--ink-3)', backgroundColor: 'transparent', border: '0' },
  '.cm-lineNumbers .cm-gutterElement': { minWidth: '36px', padding: '0 8px 0 0' },
  '.cm-gutter.cm-foldGutter': { display: 'none !important' },
  '.cm-activeLine, .cm-activeLineGutter': { backgroundColor: 'var(--hover)' },
  '.cm-cursor': { borderLeft: '2px solid var(--ink)' },
  // Above the lines, whose own colours would hide it.
  '.cm-selectionLayer': { zIndex: '1 !important', pointerEvents: 'none' },
  '&.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground, .cm-selectionBackground': {
    background: 'color-mix(in srgb, var(--ink) 16%, transparent)',
  },
  '.cm-selectionMatch, .cm-searchMatch': { backgroundColor: 'transparent', outline: '1px solid var(--line-strong)' },
  '.cm-searchMatch-selected': { backgroundColor: 'var(--selected)' },
  '.cm-panels, .cm-tooltip': {
    color: 'var(--ink)',
    backgroundColor: 'var(--float)',
    border: '0',
    boxShadow: 'var(--shadow)',
  },
  '.cm-panels.cm-panels-top': {
    position: 'absolute',
    left: 'auto',
    right: '16px',
    maxWidth: 'calc(100% - 32px)',
    borderRadius: '0 0 var(--radius-float) var(--radius-float)',
  },
  '.cm-textfield': {
    font: 'var(--t-ui)',
    color: 'var(--ink)',
    background: 'var(--page)',
    border: '1px solid var(--edge)',
    borderRadius: 'var(--radius)',
  },
  '.cm-button': {
    font: 'var(--t-ui)',
    color: 'var(--ink)',
    background: 'none',
    border: '1px solid var(--edge)',
    borderRadius: 'var(--radius)',
  },
  '&.cm-focused .cm-matchingBracket': { backgroundColor: 'var(--selected)' },
  '.cm-tooltip-autocomplete ul li[aria-selected]': { color: 'var(--ink)', background: 'var(--selected)' },
  '.cm-changedLine': { backgroundColor: 'var(--add-line) !important' },
  '.cm-changedText': { background: 'var(--add-word) !important' },
  '.cm-deletedChunk': { backgroundColor: 'var(--del-line) !important', paddingLeft: '4px' },
  '.cm-deletedChunk .cm-deletedText, .cm-deletedText': { background: 'var(--del-word) !important' },
  // On a line of their own: beside the text they would cover it.
  '.cm-deletedChunk .cm-chunkButtons': { position: 'static !important', textAlign: 'right' },
  '.cm-chunkButtons button': {
    font: 'var(--t-note)',
    color: 'var(--ink) !important',
    background: 'var(--float) !important',
    border: '1px solid var(--edge) !important',
    borderRadius: 'var(--radius)',
    padding: '0 8px !important',
  },
});

/**
 * As it is not registered as a fallback, this highlighter replaces those that are. The isolates
 * keep right-to-left text within a string or comment from reordering the code around it, where the
 * language's parser marks such pieces.
 */
export const editorLook = [surfaces, syntaxHighlighting(words), bidiIsolates()];
