import { Transaction } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';

/**
 * The browser puts the cursor at the beginning of an editor that gets the focus.
 * On a busy computer the editor hears of that late, and would take it for the person's choice.
 */
export function followChosenCursor({ contentDOM }: EditorView): (transaction: Transaction) => boolean {
  let hasActed = false;
  contentDOM.addEventListener('focus', () => (hasActed = false));
  for (const act of ['keydown', 'pointerdown', 'beforeinput'])
    contentDOM.addEventListener(act, () => (hasActed = true), { capture: true });
  return (transaction) =>
    hasActed ||
    transaction.docChanged ||
    transaction.newSelection.main.to > 0 ||
    transaction.annotation(Transaction.userEvent) !== 'select';
}
