/*
 * Draws the sidebar section for threads filed under the inbox project id, with a heading, two
 * buttons and the same line list that projects can use. The open thread's id comes from the parent
 * and is passed on to the lines.
 */
import { MessageSquare, Plus, Search } from 'lucide-react';
import { INBOX_PROJECT_ID } from '../../lib/types/thread.ts';
import { useWorkspace } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { ThreadLines, useThreadOrder } from './thread-lines.tsx';
import { useThreadSearch } from './use-thread-search.ts';

/** Conversations without a project stand below all projects. */
export function ChatsSection({ openId }: { openId: string | null }) {
  const workspace = useWorkspace();
  // One search object serves both sides: the button opens it and the lines below draw from it, so
  // both must get the same one.
  const search = useThreadSearch(INBOX_PROJECT_ID);
  return (
    <section aria-label="Chats" {...useThreadOrder()}>
      <div className="project">
        <MessageSquare className="i look" aria-hidden />
        <h2 title="Conversations without a project">
          <span className="name">Chats</span>
        </h2>
        <span className="doings">
          <IconButton label="Search chats" icon={Search} onClick={search.open} />
          <IconButton label="New chat" icon={Plus} onClick={() => void workspace.newChat()} />
        </span>
      </div>
      <ThreadLines projectId={INBOX_PROJECT_ID} where="chats" search={search} openId={openId} />
    </section>
  );
}
