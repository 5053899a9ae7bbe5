import { deriveTitleFromText } from '../../lib/conversation/title-of-text.ts';
import { DEFAULT_SCOPE_BUCKET_ID } from '../../lib/types/scope.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { isRemoteVantleId } from '../../lib/vantles/vantle.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { DETACHED_HEAD } from '../state/projects.ts';
import { useSelected } from '../state/store.ts';
import { unsavedWorkOf } from '../state/unsaved.ts';
import { useWorkspace, type Workspace } from '../state/workspace.ts';
import { Pick } from '../ui/pick.tsx';
import { useUnsaved } from '../ui/use-unsaved.ts';
import { notCommittedIn, someOf } from './scope-facts.ts';

const CHOICES = [
  { value: 'shared', label: 'Shared files', note: 'The project’s folder, where other threads work, too' },
  { value: 'own', label: 'Own files', note: 'A branch and a folder for this thread, which disturbs no other' },
] as const;

const keyOf = ({ id }: Thread): string => `own files ${id}`;

/** A thread that has not begun can still work anywhere. */
const canMove = ({ status, settings, scopeBucketId = DEFAULT_SCOPE_BUCKET_ID, userInputLocked }: Thread): boolean =>
  status === 'created' &&
  scopeBucketId === DEFAULT_SCOPE_BUCKET_ID &&
  !userInputLocked &&
  !isRemoteVantleId(settings?.vantleId);

/** Whether a new thread works beside the others or among them. */
export function OwnFilesPick({ thread }: { thread: Thread }) {
  const { projects, scopes } = useWorkspace();
  const left = notCommittedIn(useSelected(scopes.sources, (sources) => sources.get(thread.projectId)));
  const branch = useSelected(projects.branches, (branches) => branches.get(thread.projectId));
  const { content, change } = useUnsaved<true>(keyOf(thread));
  // Its branch starts from the one that the project's folder is on. Once chosen, it holds while that isn't known, as after a start.
  const isOffered = content !== null || (branch !== undefined && branch !== DETACHED_HEAD);
  if (!canMove(thread) || !isOffered) return null;
  return (
    <Pick
      label="Files"
      choices={CHOICES.map((choice) =>
        choice.value === 'own' && left.length > 0
          ? { ...choice, note: `${choice.note}. Without what is not committed: ${someOf(left)}` }
          : choice,
      )}
      onOpen={() => void scopes.readSource(thread.projectId)}
      value={content ? 'own' : 'shared'}
      onChange={(files) => change(files === 'own' ? true : null)}
    >
      <b>{content ? 'Own files' : 'Files'}</b>
    </Pick>
  );
}

/** By thread: the files that are being made for it. */
const makingOf = perWorkspace(() => new Map<string, Promise<boolean>>());

/** Gives the thread the files that its reader wants for it. Answers whether its first message has to wait, as they could not be made. */
export function makeOwnFiles(workspace: Workspace, thread: Thread, text: string): false | Promise<boolean> {
  if (!unsavedWorkOf(workspace).all.get().has(keyOf(thread)) || !canMove(thread)) return false;
  const making = makingOf(workspace);
  const isHeld = making.get(thread.id) ?? make(workspace, thread, text).finally(() => making.delete(thread.id));
  making.set(thread.id, isHeld);
  return isHeld;
}

async function make(workspace: Workspace, thread: Thread, text: string): Promise<boolean> {
  const { scopes, threads } = workspace;
  const { projectId, title } = thread;
  const notices = workspace.notices.in({ projectId, threadId: thread.id });
  const name = (thread.titleSource === 'default' && deriveTitleFromText(text)) || title;
  const scope = await notices.attempt(() =>
    notices.whileSlow('own files', 'Its files are being made.', () =>
      scopes.create(projectId, name, scopes.usualWorktree(projectId)),
    ),
  );
  if (!scope) return true;
  await threads.moveToScope(thread, scope.id);
  if (threads.get(thread.id)?.scopeBucketId !== scope.id) return true;
  unsavedWorkOf(workspace).put(keyOf(thread), null);
  return false;
}
