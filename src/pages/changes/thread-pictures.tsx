/*
 * Shows the pictures of a thread as small previews, in the order they are received, under a
 * heading with their number.
 */
import type { Thread } from '../../lib/types/thread.ts';
import { Picture } from '../conversation/markdown/picture.tsx';
import { useWorkspace } from '../state/workspace.ts';
import { useAnswer } from '../ui/use-answer.ts';

/** What the thread's agents have drawn and photographed, newest first. */
export function ThreadPictures({ thread }: { thread: Thread }) {
  const { api } = useWorkspace();
  // Only the value is taken, so a failed reading is as silent as one under way.
  const pictures = useAnswer(
    thread.id,
    () => api.invoke('agent:listArtifacts', thread.projectId, thread.id),
    thread.status,
  )?.value;
  // Covers no answer and an empty list alike.
  if (!pictures?.length) return null;
  return (
    <section aria-label="Pictures">
      <h2>
        Pictures<span className="fact">{pictures.length}</span>
      </h2>
      <div className="files">
        {pictures.map(({ id, url, filename }) => (
          <Picture key={id} source={url} name={filename} small />
        ))}
      </div>
    </section>
  );
}
