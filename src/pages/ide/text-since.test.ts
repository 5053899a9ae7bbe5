/*
 * Checks that an answer computed for an older text still fits after the user has typed on. Each
 * test takes a text as it was asked about, turns a server's answer or a new file content into
 * changes through `TextSince`, applies them and compares the result. Mixed line ends and very
 * large tables have tests of their own.
 */
import { EditorState, type Text } from '@codemirror/state';
import { expect, test } from 'vitest';
import { TextChanges, TextSince } from './text-since.ts';

/**
 * The separator is fixed, so with `\n` a `\r` stays in the text as an ordinary character.
 */
const stateOf = (text: string, lineEnd: string): EditorState =>
  EditorState.create({ doc: text, extensions: EditorState.lineSeparator.of(lineEnd) });
/**
 * `Text` joins its lines with `\n` whatever the separator is, which is why the expectations below
 * hold for both line ends.
 */
const shown = (doc: Text): string => doc.toString();

test.each(['\n', '\r\n'])('what is typed while a server thinks stays, whatever ends the lines (%j)', (end) => {
  const asked = stateOf(['const wave = "👋👋"; add(wave);', 'done();'].join(end), end);
  const changes = new TextChanges();
  const since = changes.since(asked.doc);
  const typing = asked.update({
    changes: [
      { from: 0, insert: 'export ' },
      { from: asked.doc.length, insert: ' // typed' },
    ],
  });
  // Noted after `since` was taken, yet `since` sees it: it follows the chain of moments from its
  // own onwards.
  changes.add(typing.changes);

  // A fix answers with the whole text of then, with whatever line ends the server likes.
  const fixed = ['import { add } from "./add";', 'const wave = "👋👋"; add(wave, 1);', 'done();'].join('\r\n');
  expect(shown(typing.state.update({ changes: since.replacement(fixed) }).state.doc)).toBe(
    'import { add } from "./add";\nexport const wave = "👋👋"; add(wave, 1);\ndone(); // typed',
  );
  // An edit counts in half emoji.
  const edits = [{ range: { start: { line: 0, character: 21 }, end: { line: 0, character: 24 } }, newText: 'sum' }];
  // Each emoji takes two UTF-16 units, so `add` spans 21 to 24; counted in whole characters it
  // would begin at 19.
  expect(shown(typing.state.update({ changes: since.edits(edits) }).state.doc)).toContain('"👋👋"; sum(wave);');
  // Typing at both ends makes the one edit span the whole old text, up to the 7 characters of
  // `done();`.
  expect(since.asEdit(typing.state)).toEqual({
    range: { start: { line: 0, character: 0 }, end: { line: 1, character: 7 } },
    newText: typing.state.sliceDoc(),
  });
});

test('a file that mixes line ends keeps each of them', () => {
  const asked = stateOf('one\r\ntwo\nthree', '\n');
  const changes = new TextSince(asked.doc).replacement('one\r\n2\nthree');
  expect(shown(asked.update({ changes }).state.doc)).toBe('one\r\n2\nthree');
});

test('a large table that is written anew takes no time, and its reader keeps the place', () => {
  const rows = (run: number) =>
    Array.from({ length: 60_000 }, (_, row) => `${row},${row * run},row ${row} of run ${run}`);
  const table = stateOf(rows(3).join('\n'), '\n');
  const { from } = table.doc.line(20_000);
  const began = performance.now();
  // Every row changes; then a header, one altered row and a last line; then the table is cut
  // shortly after the reader's row.
  for (const now of [rows(4), ['id,value,note', ...rows(3).with(9, 'nine'), 'the end'], rows(5).slice(0, 20_010)]) {
    const text = now.join('\n');
    const changes = new TextSince(table.doc).replacement(text);
    expect(shown(changes.apply(table.doc))).toBe(text);
    expect(changes.mapPos(from)).toBe(text.indexOf('\n19999,') + 1);
  }
  expect(performance.now() - began).toBeLessThan(10_000);
});
