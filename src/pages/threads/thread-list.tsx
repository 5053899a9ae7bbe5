/*
 * Draws the header above the threads and the list itself. The header counts what waits for
 * somebody and leads to the next one; the list holds the projects, then the chats when there are
 * any, and a footer with the app's wider actions. Both read the workspace's stores through hooks
 * and hand presses back to the workspace, so what is shown changes only when a store does.
 * FoldButton and Reach stand in the header and again in the slim strip of the list, and the two
 * fold buttons find each other by a shared name.
 */
import { FolderPlus, MessageSquarePlus, PanelLeftClose, PanelLeftOpen, Plus, Search, Settings } from 'lucide-react';
import type { ComponentProps, MouseEvent } from 'react';
import { sideChatsOf } from '../aside/side-chats.ts';
import { useSelected, useStore } from '../state/store.ts';
import { hasChats, threadsAtWork } from '../state/threads.ts';
import { callingThreads, type CardMap } from '../state/waiting.ts';
import { useWorkspace } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { Menu } from '../ui/menu.tsx';
import { useKeys } from '../ui/use-keys.ts';
import { moveThroughItems } from '../ui/move-through-items.ts';
import { putBeside, useLineOrder } from '../ui/use-line-order.ts';
import { AccountLimits } from './account-limits.tsx';
import { ChatsSection } from './chats-section.tsx';
import { ProjectSection } from './project-section.tsx';
import { Slot } from '../ui/slot.tsx';

/** Their order does not matter to a count. */
const NO_CARDS: CardMap = new Map();

export function ThreadsHead() {
  const workspace = useWorkspace();
  const ranOut = useStore(workspace.waiting.ranOut);
  const calling = useSelected(workspace.threads.known, (all) => callingThreads(all, NO_CARDS, ranOut).length);
  // Threads and side chats are counted apart and then added: 2 calling threads and 1 asking side
  // chat show 3.
  const waiting = calling + useStore(sideChatsOf(workspace).asking).length;
  const keys = useKeys();
  // At 1 this reads "needs you", at 3 "need you", and at 0 it is a whole sentence, which is why
  // the spoken label leaves the number and the key out then.
  const call = waiting === 1 ? 'needs you' : waiting ? 'need you' : 'All caught up';
  return (
    <header className="bar head-threads">
      <button
        type="button"
        className={waiting ? 'call lit' : 'call'}
        aria-label={waiting ? `${waiting} ${call} ${keys('next-waiting')}` : call}
        title={`Next one that needs you  ${keys('next-waiting')}`}
        onClick={() => {
          // With something waiting, a press goes to the next one and asks for the rail with an
          // explicit true, so that pressing again moves on instead of putting the rail away. At
          // zero there is nowhere to go, and the press is a plain toggle.
          if (waiting) {
            workspace.nextWaiting();
            workspace.navigation.toggleRail(true);
          } else workspace.navigation.toggleRail();
        }}
      >
        <b>{waiting}</b> <span>{call}</span> {waiting > 0 && <kbd>{keys('next-waiting')}</kbd>}
      </button>
      <span className="push" />
      <FoldButton label="Fold the threads" icon={PanelLeftClose} className="icon fold-threads" />
      <Reach />
      <IconButton
        label="New chat"
        icon={MessageSquarePlus}
        title="New chat, without a project"
        onClick={() => void workspace.newChat()}
      />
    </header>
  );
}

/**
 * Both fold buttons carry this as their name attribute, by which the handler below finds them.
 */
const FOLD = 'fold-threads';

/** One of the two is in sight. Whoever pressed it by key goes on at the other. */
function FoldButton(button: ComponentProps<typeof IconButton>) {
  const { navigation } = useWorkspace();
  const turn = ({ detail }: MouseEvent) => {
    navigation.toggleThreads();
    // A click made by key has a detail of 0, one made by pointer counts from 1. The timeout lets
    // the other button come into sight first. Focusing both is enough, since an element that is
    // not rendered ignores focus().
    if (!detail) setTimeout(() => document.getElementsByName(FOLD).forEach((each) => each.focus()));
  };
  // The name and the handler come after the spread, so a caller cannot replace them.
  return <IconButton {...button} name={FOLD} onClick={turn} />;
}

/** Within reach however narrow the list is. */
function Reach() {
  const workspace = useWorkspace();
  const keys = useKeys();
  // The title is read again when the place changes, because what a new thread would belong to
  // depends on it. Without an answer the general wording stands in.
  const newHere = useSelected(workspace.navigation.place, () => workspace.newHere()?.title) ?? 'New thread';
  return (
    <>
      <IconButton
        label="Search and commands"
        icon={Search}
        title={`Search and commands  ${keys('palette')}`}
        onClick={() => workspace.navigation.togglePalette(true)}
      />
      <IconButton
        label={newHere}
        icon={Plus}
        title={`${newHere}  ${keys('new-thread')}`}
        onClick={() => void workspace.newThread()}
      />
    </>
  );
}

export function ThreadList() {
  const workspace = useWorkspace();
  // Until there is a list, the column is drawn as if there were no projects.
  const projects = useStore(workspace.projects.list) ?? [];
  // The page of an assistant has its own line.
  const openId = useSelected(workspace.navigation.place, (place) => (place.sheet ? null : place.threadId));
  const busy = useSelected(workspace.threads.known, (all) => threadsAtWork(all).length);
  const chats = useSelected(workspace.threads.all, hasChats);
  const keys = useKeys();
  // Lines are told apart by `data-line`; the callback gets the moved id, the id it was dropped
  // beside, and on which side of it.
  const order = useLineOrder('section[data-line]', (id, beside, after) => {
    const project = workspace.projects.get(id);
    // An id that has no project leaves the order alone. Otherwise the moved one is put in its new
    // place among what `around` gives for it, and the result goes to `sort`.
    if (project) void workspace.projects.sort(putBeside(workspace.projects.around(project), id, beside, after));
  });
  return (
    <nav className="threads" aria-label="Threads">
      <div className="only-slim">
        <FoldButton label="Unfold the threads" icon={PanelLeftOpen} />
        <Reach />
      </div>
      <div className="scroll" onKeyDown={moveThroughItems} {...order}>
        {projects.map((project) => (
          <ProjectSection key={project.id} project={project} openId={openId} />
        ))}
        {chats && <ChatsSection openId={openId} />}
        <Slot name="ThreadsSection" props={{}} />
      </div>
      <Slot name="FooterLine" props={{}} />
      <AccountLimits />
      <footer>
        <button
          type="button"
          className="busy fact"
          title="What needs you, rests or is at work"
          onClick={() => workspace.navigation.toggleRail()}
        >
          {busy ? `${busy} ${busy === 1 ? 'agent' : 'agents'} at work` : 'No agent at work'}
        </button>
        <span className="push" />
        <Menu
          trigger={<IconButton label="Add a project" icon={FolderPlus} className="icon stays" />}
          entries={[
            { label: 'Open a folder', keys: keys('open-folder'), run: () => void workspace.openFolder() },
            { label: 'Clone a repository', run: () => workspace.asksForClone.set(true) },
            { label: 'New project', run: () => workspace.asksForNewProject.set(true) },
          ]}
        />
        <Slot name="FooterIcon" props={{}} />
        <IconButton
          label="Settings"
          icon={Settings}
          className="icon stays"
          title={`Settings  ${keys('settings')}`}
          onClick={() => workspace.navigation.openSettings()}
        />
      </footer>
    </nav>
  );
}
