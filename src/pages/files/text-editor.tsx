import { isolateHistory } from '@codemirror/commands';
import { LanguageDescription } from '@codemirror/language';
import { languages } from '@codemirror/language-data';
import { getChunks, getOriginalDoc, unifiedMergeView, updateOriginalDoc } from '@codemirror/merge';
import { Compartment, EditorState, Text, Transaction } from '@codemirror/state';
import { basicSetup, EditorView } from 'codemirror';
import { useEffect, useEffectEvent, useRef } from 'react';
import { EditorConnection } from '../ide/editor-connection.ts';
import { ideOf } from '../ide/ide.ts';
import { TextSince } from '../ide/text-since.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import type { EditedFile, EditedFiles } from './edited-files.ts';
import { editorLook } from './editor-look.ts';
import type { AddedText } from './file-body.tsx';
import { findBar } from './find-bar.tsx';
import { indentation } from './indentation.ts';
import { lineEndIn } from './joined-texts.ts';
import { nameOf } from './path-names.ts';
import { rowEdges } from './row-edges.ts';
import { isByTab } from '../ui/text-fields.ts';
import type { WorkFolder } from './work-folder.ts';

const language = new Compartment();
const lineEnds = new Compartment();
const otherVersion = new Compartment();
const languageServers = new Compartment();

interface Props {
  files: EditedFiles;
  path: string;
  file: EditedFile & { saved: NonNullable<EditedFile['saved']> };
  /** Language servers work in a project's folder. */
  folder: WorkFolder | undefined;
}

/** The text of one file. What was typed, the cursor and the steps back are there again when the reader returns. */
export default function TextEditor({ files, path, file, folder }: Props) {
  const workspace = useWorkspace();
  const host = useRef<HTMLDivElement>(null);
  const editor = useRef<EditorView | null>(null);
  const { saved, theirs } = file;

  const start = useEffectEvent(
    // An editor that was here a moment ago has left its state there, not in what is drawn.
    () => files.all.get().get(path)?.editor ?? withText(stateOf((theirs ?? saved).content, path), file.recovered),
  );
  /** Whoever writes elsewhere does not do so into the file that comes beside it; whoever looks through the tree goes on there. */
  const takesFocus = useEffectEvent((isPlaceChosen = false) => {
    const at = document.activeElement;
    // The tree has the keyboard, too, once the list is drawn anew in which a place was chosen.
    if (!isPlaceChosen && at?.closest('[role=tree]')) return false;
    // Nor does a file that could not be saved take the keyboard from the question in front of it.
    if (at?.closest('[role=alertdialog]')) return false;
    // What is typed for the search below would replace the text.
    if (ideOf(workspace).searchCalled.get() || at?.closest('.ide [role=search]')) return false;
    // Nor do the arrows that pass its tab on the way to another end in the text.
    return workspace.navigation.dockFocus.get() || !at?.closest('.composer, .palette, [role=tab]');
  });
  const save = (view: EditorView, over?: typeof theirs) =>
    void files
      .save(path, view.state.sliceDoc(), over)
      .then((isSaved) => isSaved && workspace.notices.say(`${nameOf(path)} is saved.`));
  const onSave = useEffectEvent((view: EditorView) => save(view));
  const onSaveMine = useEffectEvent((view: EditorView) => save(view, theirs));

  useEffect(() => {
    if (!host.current) return;
    let current = true;
    const state = start();
    const view = new EditorView({
      state,
      parent: host.current,
      // Of a chapter's last words, nobody sees at its first that they are there.
      scrollTo: EditorView.scrollIntoView(state.selection.main.head, { y: 'center' }),
      dispatchTransactions: (transactions, own) => {
        own.update(transactions);
        const isOther = ({ docChanged, effects, startState }: Transaction) =>
          docChanged ||
          startState.lineBreak !== own.state.lineBreak ||
          effects.some((effect) => effect.is(updateOriginalDoc));
        // Keeping one's own passage changes what it is compared with.
        if (transactions.some(isOther)) files.keep(path, own.state, getChunks(own.state)?.chunks.length === 0);
      },
    });
    editor.current = view;
    const closed = files.opened(path, view);
    view.contentDOM.setAttribute('aria-label', `Text of ${path}`);
    view.contentDOM.tabIndex = 0;
    // The browser has just put the cursor at the beginning. On a busy computer the editor would hear of it too late.
    view.contentDOM.addEventListener('focus', (event) => {
      view.update([]);
      view.setTabFocusMode(isByTab(event) ? Infinity : 0);
    });
    view.contentDOM.addEventListener('pointerdown', () => view.setTabFocusMode(0));
    // The other version is only drawn. Whoever clicks there and writes would do so nowhere, so the cursor stands beside it.
    view.contentDOM.addEventListener('click', ({ target }) => {
      const other = target instanceof Element && target.closest('.cm-deletedLine');
      if (other && getSelection()?.isCollapsed) view.dispatch({ selection: { anchor: view.posAtDOM(other) } });
    });
    view.contentDOM.addEventListener('save-file', () => onSave(view));
    view.contentDOM.addEventListener('save-mine', () => onSaveMine(view));
    view.contentDOM.addEventListener('add-text', ({ detail }: CustomEvent<AddedText>) => add(view, detail));
    if (takesFocus()) view.focus();
    void LanguageDescription.matchFilename(languages, path.split('/').at(-1) ?? path)
      ?.load()
      .then(
        (support) => {
          if (current) view.dispatch({ effects: language.reconfigure(support) });
        },
        () => undefined,
      );
    return () => {
      current = false;
      view.dispatch({ effects: languageServers.reconfigure([]) });
      closed();
      view.destroy();
    };
  }, [path, files]);

  const ide = ideOf(workspace);
  const goToTarget = useEffectEvent(() => {
    const view = editor.current;
    const target = ide.target.get();
    if (!view || target?.path !== path) return;
    ide.target.set(null);
    const { line, character } = target;
    const anchor = new TextSince(view.state.doc).offsetThen({ line: line - 1, character });
    // An editor that gets the focus afterwards may take the place where the browser has put it.
    if (takesFocus(true)) view.focus();
    view.dispatch({ selection: { anchor }, effects: EditorView.scrollIntoView(anchor, { y: 'center' }) });
  });
  useEffect(() => {
    goToTarget();
    return ide.target.subscribe(() => goToTarget());
  }, [ide, path]);

  const isIdeMode = useSelected(ide.places, () => folder !== undefined && ide.isOn(folder.place));
  useEffect(() => {
    const view = editor.current;
    if (!isIdeMode || !view || !folder) return;
    const connection = new EditorConnection(workspace, view, folder, path);
    view.dispatch({ effects: languageServers.reconfigure(connection.extension) });
    connection.open();
    return () => {
      connection.close();
      if (view.dom.isConnected) view.dispatch({ effects: languageServers.reconfigure([]) });
    };
  }, [workspace, isIdeMode, folder, path]);

  useEffect(() => {
    const view = editor.current;
    const other = theirs?.isGone ? undefined : theirs?.offered;
    view?.dispatch({
      effects: otherVersion.reconfigure(
        other === undefined ? [] : unifiedMergeView({ original: other, mergeControls: chunkButton, gutter: false }),
      ),
    });
    // Tab then leads to the buttons between the lines.
    view?.setTabFocusMode(other !== undefined);
    // What there is to choose may lie far from where somebody writes.
    const first = view && getChunks(view.state)?.chunks[0];
    if (first) view.dispatch({ effects: EditorView.scrollIntoView(Math.max(0, first.fromB - 1), { y: 'start' }) });
  }, [theirs, path]);

  return <div ref={host} className="text-editor" />;
}

/** Of a passage that differs: `accept` leaves the text in the editor as it is, `reject` brings the other in. */
function chunkButton(choice: 'accept' | 'reject', act: (event: MouseEvent) => void): HTMLElement {
  const button = document.createElement('button');
  button.type = 'button';
  button.textContent = choice === 'accept' ? 'Keep mine' : 'Take theirs';
  button.addEventListener('mousedown', act);
  // Whoever comes by keys and sees nothing hears which words they keep or take.
  button.addEventListener('focus', () => {
    const editor = button.closest<HTMLElement>('.cm-editor');
    const view = editor && EditorView.findFromDOM(editor);
    const at = view?.posAtDOM(button) ?? 0;
    const chunk = view && getChunks(view.state)?.chunks.find(({ toB }) => at <= toB);
    if (!chunk) return;
    const { fromA, endA, fromB, endB } = chunk;
    button.ariaDescription =
      (choice === 'accept' ? view.state.sliceDoc(fromB, endB) : getOriginalDoc(view.state).sliceString(fromA, endA)) ||
      'Nothing';
  });
  // Keys make clicks without a count.
  button.addEventListener('click', (event) => event.detail === 0 && act(event));
  return button;
}

/** Writes it at the end, on lines of its own, with the words selected that are to be replaced. */
function add(view: EditorView, { text, words }: AddedText): void {
  const { length } = view.state.doc;
  const insert = length > 0 ? `\n\n${text}` : text;
  const anchor = length + insert.indexOf(words);
  view.dispatch({
    changes: { from: length, insert },
    selection: { anchor, head: anchor + words.length },
    scrollIntoView: true,
  });
  view.focus();
}

/** A whole text that is put in place of another. Whoever reads on keeps the place, and whoever steps back undoes what they did, not what others wrote. */
const ofOthers = EditorState.transactionFilter.of((put) => {
  const isJoined = put.isUserEvent('join');
  if (!isJoined && !put.isUserEvent('replace')) return put;
  const { doc, lineBreak } = put.startState;
  const text = put.newDoc.sliceString(0, undefined, lineBreak);
  const end = lineEndOf(text);
  return {
    changes: new TextSince(doc).replacement(Text.of(text.split(end))),
    effects: end === lineBreak ? [] : lineEnds.reconfigure(EditorState.lineSeparator.of(end)),
    annotations: isJoined ? Transaction.addToHistory.of(false) : isolateHistory.of('full'),
  };
});

/** Whatever ends the lines stays as it is in the file. */
const lineEndOf = (text: string): string => lineEndIn(text) ?? '\n';

function stateOf(content: string, path: string): EditorState {
  return EditorState.create({
    doc: content,
    extensions: [
      lineEnds.of(EditorState.lineSeparator.of(lineEndOf(content))),
      // Whatever ended the lines where they were copied.
      EditorView.clipboardInputFilter.of((text, { lineBreak }) => text.replace(/\r?\n/g, lineBreak)),
      findBar,
      rowEdges,
      basicSetup,
      indentation(content, path),
      EditorView.lineWrapping,
      editorLook,
      language.of([]),
      otherVersion.of([]),
      languageServers.of([]),
      ofOthers,
    ],
  });
}

/** Undoing it leads back to the text of the file. The cursor stands behind the last words that the file doesn't have. */
function withText(state: EditorState, text: string | undefined): EditorState {
  if (text === undefined) return state;
  const changes = state.changes(new TextSince(state.doc).replacement(state.toText(text)));
  let anchor = 0;
  changes.iterChangedRanges((_from, _to, _fromNow, toNow) => {
    anchor = toNow;
  });
  return state.update({ changes, selection: { anchor } }).state;
}
