import { DESIGN_TAG, opensSession, VIDEO_TAG } from '../../lib/gateway/message-tags.ts';
import type { AuthoredWorkKind, Thread } from '../../lib/types/thread.ts';
import { useWorkspace, type Workspace } from '../state/workspace.ts';

export const NOTHING: Readonly<Record<AuthoredWorkKind, string>> = {
  design: 'The screens that agents design appear here, to be looked at and commented on.',
  video: 'The films that agents make appear here, to be played and cut.',
};

/** Begins the message that an agent takes as the wish for one; its reader says what they want. */
async function begin(workspace: Workspace, kind: AuthoredWorkKind, projectId: string, asked?: Thread): Promise<void> {
  const thread = asked ?? (await workspace.newThread(projectId));
  if (!thread) return;
  const tag = kind === 'video' ? VIDEO_TAG : DESIGN_TAG;
  const { text } = workspace.drafts.of(thread).get();
  const end = opensSession(text, tag) ? text.length : workspace.drafts.add(thread, `${tag} `);
  // Its composer may have to be drawn first.
  if (workspace.currentThread()?.id === thread.id) requestAnimationFrame(() => workspace.composer.current?.focus(end));
}

/** Without a thread, a new one is asked. */
export function AskForWork({
  kind,
  projectId,
  thread,
}: {
  kind: AuthoredWorkKind;
  projectId: string;
  thread?: Thread;
}) {
  const workspace = useWorkspace();
  return (
    <button type="button" className="plain" onClick={() => void begin(workspace, kind, projectId, thread)}>
      {kind === 'video' ? 'Ask for a video' : 'Ask for a design'}
    </button>
  );
}
