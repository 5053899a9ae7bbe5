/*
 * Shows the note of one thread in the dock, where `KeptText` does the editing and gets `read` and
 * `save` from here. The panel first waits for the answer of `useAnswer`, and puts a message in
 * place of the field if that failed. A request for the keyboard comes in through
 * `navigation.dockFocus`, which is handed on as `autoFocus` and then reset.
 */
import { useEffect } from 'react';
import type { Thread } from '../../lib/types/thread.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { KeptText } from '../ui/kept-text.tsx';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import './notes.css';

/** What the person writes beside a thread, for no agent to read. */
export function NotesPanel({ thread }: { thread: Thread }) {
  const workspace = useWorkspace();
  const { api, navigation } = workspace;
  // A thread without a note reads as an empty text, the same as a field nobody has written in.
  const read = async () => (await api.invoke('note:get', thread.projectId, thread.id))?.body ?? '';
  const answer = useAnswer(thread.id, read);
  const isCalled = useStore(navigation.dockFocus);
  const isRead = answer !== null;
  useEffect(() => {
    // The request has to outlast the loading, as there is no field to focus until then. Effects
    // run after the render is committed, so the field has already been mounted with `autoFocus`
    // true when this resets it. A failed read uses the request up as well.
    if (isRead) navigation.dockFocus.set(false);
  }, [navigation, isCalled, isRead]);
  if (!answer)
    return (
      <div className="dock-state">
        <WorkingLine>Reading your notes</WorkingLine>
      </div>
    );
  // An empty field would take the place of the note that can't be read.
  if (answer.failure !== undefined)
    return (
      <div className="dock-state">
        <StateLine mark="fail">Your note could not be read. {answer.failure}</StateLine>
      </div>
    );
  // A text of nothing but white space deletes the note, so no blank note is stored.
  const save = (text: string): Promise<unknown> =>
    text.trim()
      ? api.invoke('note:save', thread.projectId, thread.id, text)
      : api.invoke('note:delete', thread.projectId, thread.id);
  return (
    <div className="scroll notes">
      <section className="own-note" aria-label="Note">
        <h2>Note</h2>
        <KeptText
          id={`note ${thread.id}`}
          label="Your note on this thread"
          placeholder="Only you read what stands here."
          text={answer.value}
          read={read}
          save={save}
          autoFocus={isCalled}
        />
      </section>
    </div>
  );
}
