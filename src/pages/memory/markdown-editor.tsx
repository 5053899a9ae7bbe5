/*
 * Edits one memory file in CodeMirror, with saving, taking back and adding an entry. CodeMirror
 * holds the text, and each change to it is copied into the unsaved state, which is null while the
 * text equals what is saved. Saving hands the text to the caller; a new saved text then flows back
 * into the editor, unless something unsaved stands there. The view is made once on mounting and
 * destroyed on leaving.
 */
import { LanguageDescription } from '@codemirror/language';
import { languages } from '@codemirror/language-data';
import { Compartment, EditorState } from '@codemirror/state';
import { keymap } from '@codemirror/view';
import { basicSetup, EditorView } from 'codemirror';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { MEMORY_ENTRY_MARKER } from '../../lib/types/memory.ts';
import { editorLook } from '../files/editor-look.ts';
import { sentenceOf } from '../state/notices.ts';
import { Mark } from '../ui/mark.tsx';
import { useUnsaved } from '../ui/use-unsaved.ts';

/**
 * Lets the language be put in once it has loaded, without building the editor state again.
 */
const language = new Compartment();
const NEW_ENTRY = `${MEMORY_ENTRY_MARKER}\n## Title\n\nWhat agents are to remember.`;

/** A memory file as it lies on the disk. What was refused stays in the editor, with the reason. */
export function MarkdownEditor({
  id,
  saved,
  onSave,
}: {
  id: string;
  saved: string;
  onSave: (markdown: string) => Promise<void>;
}) {
  const host = useRef<HTMLDivElement>(null);
  const editor = useRef<EditorView | null>(null);
  const [unsaved, setUnsaved] = useUnsaved<string>(`Memory file ${id}`);
  const text = unsaved ?? saved;
  const [refusal, setRefusal] = useState<string>();
  const save = () => {
    const sent = editor.current?.state.doc.toString() ?? text;
    void onSave(sent).then(
      () => {
        setRefusal(undefined);
        // Typing may go on while the save runs. The text counts as saved only if it is still the
        // one that was sent; newer words stay unsaved.
        if (editor.current?.state.doc.toString() === sent) setUnsaved(null);
      },
      (error: unknown) => setRefusal(sentenceOf(error)),
    );
  };
  // The editor is built once, but its handlers must see the latest props and state. Plain closures
  // would go on saving and comparing with those of the first render.
  const saveByKey = useEffectEvent(save);
  const start = useEffectEvent(() => text);
  // Typing back to the saved text counts as no change, and the button to take back goes away.
  const write = useEffectEvent((next: string) => setUnsaved(next === saved ? null : next));

  useEffect(() => {
    if (!host.current) return;
    const view = new EditorView({
      parent: host.current,
      state: EditorState.create({
        doc: start(),
        extensions: [
          keymap.of([
            {
              key: 'Mod-s',
              preventDefault: true,
              run: () => {
                saveByKey();
                // True tells CodeMirror that the key is dealt with, so that no later binding gets
                // it.
                return true;
              },
            },
          ]),
          basicSetup,
          EditorView.lineWrapping,
          EditorView.updateListener.of(({ docChanged, state }) => {
            if (docChanged) write(state.doc.toString());
          }),
          editorLook,
          language.of([]),
        ],
      }),
    });
    view.contentDOM.setAttribute('aria-label', 'Memory file');
    editor.current = view;
    // The language may arrive after the view is destroyed, and must not be dispatched to it then.
    let isOpen = true;
    void LanguageDescription.matchFilename(languages, 'memory.md')
      ?.load()
      .then((support) => {
        if (isOpen) view.dispatch({ effects: language.reconfigure(support) });
      });
    return () => {
      isOpen = false;
      view.destroy();
    };
  }, []);

  // The update listener hears this change too. Showing the saved text therefore also sets the
  // unsaved text to null, which is why takeBack does not do it.
  const show = (markdown: string) => {
    const view = editor.current;
    view?.dispatch({ changes: { from: 0, to: view.state.doc.length, insert: markdown } });
  };
  // The file is written in its own form, and others may write it too. Nothing that is being typed is replaced.
  const follow = useEffectEvent(() => {
    // Where the editor holds the saved text already, replacing it would only cost the reader the
    // place of the cursor.
    if (unsaved === null && editor.current?.state.doc.toString() !== saved) show(saved);
  });
  useEffect(() => follow(), [saved]);
  const takeBack = () => {
    show(saved);
    setRefusal(undefined);
  };

  const addEntry = () => {
    const view = editor.current;
    if (!view) return;
    const { length } = view.state.doc;
    const insert = length > 0 ? `\n\n${NEW_ENTRY}` : NEW_ENTRY;
    // Positions count in the document after the change. In a file of 100 characters the title lies
    // at 100 plus its place in the insert; it is selected, so that typing replaces it.
    const title = length + insert.indexOf('Title');
    view.dispatch({
      changes: { from: length, insert },
      selection: { anchor: title, head: title + 'Title'.length },
      scrollIntoView: true,
    });
    view.focus();
  };
  return (
    <div className="memory-file">
      <div className="toolbar">
        {refusal ? (
          <span className="cut" role="alert" title={refusal}>
            <Mark name="fail" /> {refusal}
          </span>
        ) : (
          <span className="fact cut">Each entry begins with its mark and a title.</span>
        )}
        <span className="push" />
        <button type="button" className="quiet" onClick={addEntry}>
          Add an entry
        </button>
        {unsaved !== null && (
          <button type="button" className="quiet" onClick={takeBack}>
            Take back
          </button>
        )}
        <button type="button" className="primary" disabled={text === saved} onClick={save}>
          Save
        </button>
      </div>
      <div ref={host} className="memory-text-editor" />
    </div>
  );
}
