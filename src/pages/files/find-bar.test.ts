/*
 * Runs CodeMirror's replace-all with findBar installed and compares the whole text, so that a sign
 * replaced by mistake shows as much as a missed match.
 */
import { replaceAll, SearchQuery, setSearchQuery } from '@codemirror/search';
import { EditorState, type TransactionSpec } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';
import { expect, test } from 'vitest';
import { findBar } from './find-bar.tsx';

test.each([
  ['2 m² and ½, ① or 12', '2', '3', '3 m² and ½, ① or 13'],
  ['no, nº 5', 'no', 'sí', 'sí, nº 5'],
  ['2 m²', '²', '³', '2 m³'],
  ['Zoe\u0308’s and Zoë’s boat', "Zoë's", 'Ida’s', 'Ida’s and Ida’s boat'],
  ['oﬃce, 10\u00A0km', 'office', 'shop', 'shop, 10\u00A0km'],
])('in “%s”, replacing all “%s” by “%s” changes nothing else', (doc, search, replace, result) => {
  // Replacing needs no more than state and dispatch, so no page is built.
  const view = {
    state: EditorState.create({ doc, extensions: findBar }),
    dispatch: (change: TransactionSpec) => {
      view.state = view.state.update(change).state;
    },
  };
  // A plain query is given, so the filter in findBar has to turn it into one for words.
  view.dispatch({ effects: setSearchQuery.of(new SearchQuery({ search, replace })) });
  replaceAll(view as EditorView);
  expect(view.state.sliceDoc()).toBe(result);
});
