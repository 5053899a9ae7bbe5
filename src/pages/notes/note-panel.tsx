/*
 * Reads the note of a thread, then edits it in local state and stores it without a save button. A
 * pause in typing, leaving the field, leaving the page and unmounting all end in `save`, which
 * compares `text` with `saved` and so sends nothing twice once a save is done.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import type { Thread } from '../../lib/types/thread.ts';
import { useWorkspace } from '../state/workspace.ts';
import { WorkingLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';

const SAVE_MS = 800;

/** The person's own notes beside a thread. No agent reads them. */
export function NotePanel({ thread }: { thread: Thread }) {
  const { api } = useWorkspace();
  const answer = useAnswer(thread.id, () => api.invoke('note:get', thread.projectId, thread.id));
  if (!answer) return <div className="dock-state"><WorkingLine>Reading your note</WorkingLine></div>;
  return <Note thread={thread} body={answer.value?.body ?? ''} />;
}

function Note({ thread, body }: { thread: Thread; body: string }) {
  const { api, notices } = useWorkspace();
  const [text, setText] = useState(body);
  const [saved, setSaved] = useState(body);
  const save = useEffectEvent(async () => {
    // This also covers the timer that starts on mount, before anything is typed.
    if (text === saved) return;
    const done = await notices.attempt(async () => {
      if (text.trim()) await api.invoke('note:save', thread.projectId, thread.id, text);
      else await api.invoke('note:delete', thread.projectId, thread.id);
      return true;
    });
    // `text` is the one this call has sent. Whatever was typed meanwhile still differs from
    // `saved` and goes out with the next save.
    if (done) setSaved(text);
  });
  useEffect(() => {
    // Each change clears the timer before it: keys at 0, 300 and 600 ms give one save at 1400 ms.
    const timer = setTimeout(() => void save(), SAVE_MS);
    return () => clearTimeout(timer);
  }, [text]);
  useEffect(() => {
    const leave = () => void save();
    addEventListener('pagehide', leave);
    // Unmounting clears the pending timer too, so the last words typed within `SAVE_MS` are stored
    // by this call.
    return () => { removeEventListener('pagehide', leave); leave(); };
  }, []);
  return <textarea className="note-text" aria-label="Your note on this thread" placeholder="Only you read what stands here." value={text} onChange={event => setText(event.target.value)} onBlur={() => void save()} />;
}
