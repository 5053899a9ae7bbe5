import { indentLess, indentMore } from '@codemirror/commands';
import { indentUnit } from '@codemirror/language';
import type { Extension, StateCommand } from '@codemirror/state';
import { keymap } from '@codemirror/view';

/** Their languages want tabs, also in a file that has no such line yet. */
const WITH_TABS = /(?:^|\/)(?:GNU)?makefile$|\.(?:mk|go)$/i;

/** One step of indentation in a text: what its lines are most often further in than those above them. */
export function stepOf(text: string, path: string): string {
  const steps = new Map<string, number>();
  let above = '';
  for (const [, space = ''] of text.matchAll(/^([\t ]*)\S/gm)) {
    const step = space.startsWith(above) ? space.slice(above.length) : '';
    // A single space is that of a comment's stars.
    if (/^(?:\t| {2,8})$/.test(step)) steps.set(step, (steps.get(step) ?? 0) + 1);
    above = space;
  }
  const [most] = [...steps].sort(([, a], [, b]) => b - a);
  return most?.[0] ?? (WITH_TABS.test(path) ? '\t' : '  ');
}

/** Before the first word of a line, and with words selected, the whole line moves; within it a gap is written. */
const goIn: StateCommand = (target) => {
  const { state, dispatch } = target;
  const isWithin = state.selection.ranges.every(({ empty, from }) => {
    const line = state.doc.lineAt(from);
    return empty && /\S/.test(line.text.slice(0, from - line.from));
  });
  if (!isWithin) return indentMore(target);
  dispatch(state.update(state.replaceSelection(state.facet(indentUnit)), { scrollIntoView: true, userEvent: 'input' }));
  return true;
};

export const indentation = (text: string, path: string): Extension => [
  indentUnit.of(stepOf(text, path)),
  keymap.of([{ key: 'Tab', run: goIn, shift: indentLess }]),
];
