/*
 * Starts a dialog window: it waits for the question from the bridge, takes the window's title from
 * it, and draws a message box or a file chooser by its kind. Nothing is drawn until the question
 * has come.
 */
import { createRoot } from 'react-dom/client';
import type { DialogBridge } from '../../lib/windows/shell-dialog.ts';
import '../styles/index.css';
import './dialog.css';
import { leaveCompositionsAlone } from '../ui/compositions.ts';
import { FileChooser } from './file-chooser.tsx';
import { MessageBox } from './message-box.tsx';

declare global {
  /** Given by the program to the windows of its dialogs. */
  var dialog: DialogBridge;
}

leaveCompositionsAlone();
const question = await dialog.question();
document.title = question.title;
const root = document.getElementById('root');
if (root)
  createRoot(root).render(
    question.kind === 'message' ? <MessageBox question={question} /> : <FileChooser question={question} />,
  );
