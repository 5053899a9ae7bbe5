/*
 * Gives a dialog's page a frozen `dialog` object whose calls go to fixed channels: `question` and
 * `list` wait for an answer, `fit` and `answer` only send. Without a transport nothing is defined.
 */
import {
  DIALOG_CHANNELS,
  type DialogBridge,
  type DialogQuestion,
  type FolderListing,
} from '../lib/windows/shell-dialog.ts';
import { connect } from './transport.ts';

const transport = connect();
if (transport) {
  const dialog: DialogBridge = {
    // The program's own answers, in the form that both sides share.
    question: () => transport.invoke(DIALOG_CHANNELS.question) as Promise<DialogQuestion>,
    list: (path) => transport.invoke(DIALOG_CHANNELS.list, path) as Promise<FolderListing>,
    fit: (height) => transport.send(DIALOG_CHANNELS.fit, height),
    answer: (answer) => transport.send(DIALOG_CHANNELS.answer, answer),
  };
  // Defined this way, the property can't be reassigned or deleted by the page's scripts.
  Object.defineProperty(globalThis, 'dialog', { value: Object.freeze(dialog) });
}
