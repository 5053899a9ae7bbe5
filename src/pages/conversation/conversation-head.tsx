import { Ellipsis, GitBranch } from 'lucide-react';
import { useState } from 'react';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { RenameField, threadEntries } from '../threads/thread-item.tsx';
import { Menu } from '../ui/menu.tsx';
import { useOpenThread } from './use-open-thread.ts';

export function ConversationHead() {
  const workspace = useWorkspace();
  const thread = useOpenThread();
  const [renaming, setRenaming] = useState<string | null>(null);
  const project = useSelected(workspace.projects.list, list => list?.find(each => each.id === thread?.projectId)?.name);
  if (!thread) return <header className="bar head-talk" />;
  if (renaming === thread.id) {
    return <header className="bar head-talk"><div className="col"><RenameField title={thread.title} onDone={title => { setRenaming(null); if (title && title !== thread.title) void workspace.threads.rename(thread, title); }} /></div></header>;
  }
  return (
    <header className="bar head-talk"><div className="col">
      <h1 className="cut" title={thread.title} onDoubleClick={() => setRenaming(thread.id)}>{thread.title}</h1>
      {thread.branch ? <span className="fact branch"><GitBranch className="i" />{thread.branch}</span> : <span className="fact">{project}</span>}
      <span className="push" />
      <Menu entries={threadEntries(workspace, thread, () => setRenaming(thread.id))} trigger={<button type="button" className="icon" aria-label="More"><Ellipsis className="i" /></button>} />
    </div></header>
  );
}
