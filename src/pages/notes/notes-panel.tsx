import type { Thread } from '../../lib/types/thread.ts';
import { useWorkspace } from '../state/workspace.ts';
import { KeptText } from '../ui/kept-text.tsx';
import { WorkingLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import './notes.css';

/** What the person writes beside a thread, for no agent to read. */
export function NotesPanel({ thread }: { thread: Thread }) {
  const { api } = useWorkspace();
  const answer = useAnswer(thread.id, () => api.invoke('note:get', thread.projectId, thread.id));
  if (!answer)
    return (
      <div className="dock-state">
        <WorkingLine>Reading your notes</WorkingLine>
      </div>
    );
  const save = (text: string): Promise<unknown> =>
    text.trim()
      ? api.invoke('note:save', thread.projectId, thread.id, text)
      : api.invoke('note:delete', thread.projectId, thread.id);
  return (
    <div className="scroll notes">
      <section aria-label="Note">
        <h2>Note</h2>
        <KeptText
          label="Your note on this thread"
          placeholder="Only you read what stands here."
          text={answer.value?.body ?? ''}
          save={save}
        />
      </section>
    </div>
  );
}
