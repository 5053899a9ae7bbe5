/*
 * Lists the side chats kept with one thread, and draws nothing, not even the heading, while there
 * are none. Loading writes to the workspace's threads, and the list is derived from that store.
 */
import { useEffect } from 'react';
import type { Thread } from '../../lib/types/thread.ts';
import { keptBeside } from '../state/kept-chats.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { ThreadItem } from '../threads/thread-item.tsx';
import { moveThroughItems } from '../ui/move-through-items.ts';

/** The side chats that were kept with a thread. No list of the project has them. */
export function KeptChats({ thread: { id, projectId } }: { thread: Thread }) {
  const { notices, threads } = useWorkspace();
  // Depends on the two ids and not on the thread object, so a renewed object with the same ids
  // loads nothing again.
  useEffect(() => void notices.attempt(() => threads.loadCrew({ id, projectId })), [notices, threads, id, projectId]);
  const kept = keptBeside(id, useStore(threads.all));
  if (!kept.length) return null;
  return (
    <section aria-label="Kept side chats" className="kept-chats" onKeyDown={moveThroughItems}>
      <h2>Kept with this thread</h2>
      {kept.map((chat, index) => (
        <ThreadItem key={chat.id} thread={chat} first={!index} open={false} />
      ))}
    </section>
  );
}
