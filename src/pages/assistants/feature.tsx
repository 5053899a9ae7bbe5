/*
 * Gathers what assistants add to the app into one Feature object: sections, dialogs, a page, rows
 * for tool calls and entries for the command list. Most views are wrapped in later, so their
 * modules are imported separately from this one. Commands come in two sorts, a fixed one and those
 * computed from the current list of assistants. The helpers below the object decide what "new"
 * means at the present place and turn an assistant's menu into flat commands.
 */
import { assistantIsOrvo, assistantKnowledgeComplete } from '../../lib/assistants/assistant.ts';
import { ASSISTANT_SPACE_ID } from '../../lib/types/thread.ts';
import type { Command, Feature } from '../feature.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace, type Workspace } from '../state/workspace.ts';
import { later } from '../ui/later.tsx';
import type { MenuEntry } from '../ui/menu.tsx';
import { AssistantWords } from './assistant-words.tsx';
import { assistantEntries } from './assistant-entries.ts';
import { assistantsOf } from './assistants.ts';
import { dispatchedOf } from './dispatched.ts';
import { saidByAssistant } from './said-words.ts';
import { HandOverRow, isHandOver } from './hand-over-row.tsx';

const ThreadOwner = later(async () => (await import('./thread-owner.tsx')).ThreadOwner, { ahead: true });
const DispatchedRuns = later(async () => (await import('./dispatched-runs.tsx')).DispatchedRuns);
const RecapOffer = later(async () => (await import('./recap-card.tsx')).RecapOffer);

/** Helpers that the user sets up once, and Orvo, who hands work on to them. */
export const assistants: Feature = {
  ThreadsSection: later(async () => (await import('./assistants-section.tsx')).AssistantsSection, { ahead: true }),
  Overlay: later(async () => (await import('./assistant-dialogs.tsx')).AssistantDialogs),
  ThreadHead: function HeadOfThread({ thread }) {
    // Selects only this thread's count from the shared map. A thread that isn't in the map counts
    // as 0, which leaves out the menu of dispatched runs and its import.
    const number = useSelected(dispatchedOf(useWorkspace()).counts, (counts) => counts.get(thread.id) ?? 0);
    return (
      <>
        {thread.assistantId !== undefined && <ThreadOwner thread={thread} />}
        {number > 0 && <DispatchedRuns thread={thread} number={number} />}
      </>
    );
  },
  newHere,
  Offers: ({ thread }) => thread.assistantId !== undefined && <RecapOffer thread={thread} />,
  answers: [
    { takes: ({ projectId }) => projectId === ASSISTANT_SPACE_ID, Words: AssistantWords, said: saidByAssistant },
  ],
  toolRows: [{ takes: isHandOver, Row: HandOverRow }],
  pages: [
    {
      id: 'assistant',
      keepsThreads: true,
      besideRail: true,
      Page: later(async () => (await import('./assistant-page.tsx')).AssistantPage, { ahead: true }),
    },
  ],
  commands: [
    {
      title: 'New assistant',
      also: 'set up schedule agent helper',
      run: (workspace) => assistantsOf(workspace).begun.set(true),
    },
  ],
  // Reads the list as it stands at the moment of the call, without subscribing to it. Before the
  // list has a value there are no such commands.
  commandsNow: (workspace) =>
    (assistantsOf(workspace).list.get()?.value ?? []).flatMap((assistant) => [
      {
        title: assistant.name,
        where: 'Assistant',
        also: `open ${assistant.description ?? ''}`,
        run: () => assistantsOf(workspace).open(assistant),
      },
      ...(assistantKnowledgeComplete(assistant)
        ? [
            {
              title: `${assistant.name}: Knowledge`,
              where: 'Assistant',
              also: 'instructions history versions',
              // The page's subject is the assistant's id, a space and the tab. newHere takes the
              // id back out by splitting at that space, so both have to keep to this form.
              run: () => workspace.navigation.openPage('assistant', `${assistant.id} knowledge`),
            },
          ]
        : []),
      ...ofMenu(assistant.name, assistantEntries(workspace, assistant)),
    ]),
};

/** On an assistant's page and in its conversations, what is new is for the assistant. */
function newHere(workspace: Workspace) {
  const { sheet } = workspace.navigation.place.get();
  const isPage = sheet?.kind === 'page' && sheet.page === 'assistant';
  // On the assistant page, a subject of "a1 knowledge" gives "a1". Any other open sheet gives
  // undefined, even if a conversation of an assistant is the current thread; that thread counts
  // only when no sheet is open.
  const id = isPage ? sheet.subject?.split(' ')[0] : sheet ? undefined : workspace.currentThread()?.assistantId;
  if (id === undefined) return undefined;
  const assistants = assistantsOf(workspace);
  const assistant = assistants.get(id);
  // An id that is no longer in the list, or an assistant whose knowledge isn't complete, gets no
  // offer of its own.
  if (!assistant || !assistantKnowledgeComplete(assistant)) return undefined;
  return assistantIsOrvo(assistant)
    ? { title: 'New conversation with Orvo', run: () => assistants.newOrvoConversation() }
    : { title: `New task for ${assistant.name}`, run: () => assistants.talk(assistant) };
}

/**
 * Flattens nested menus into commands whose titles hold the whole path. For an assistant Ada with
 * an entry Move that contains Up, the inner call gives "Ada: Up", and the replacement turns it
 * into "Ada: Move Up".
 */
function ofMenu(name: string, entries: readonly MenuEntry[]): Command[] {
  return entries.flatMap(({ label, disabled, entries: further, run }) => {
    if (further)
      return ofMenu(name, further).map((command) => ({
        ...command,
        title: command.title.replace(': ', `: ${label} `),
      }));
    // An entry that is disabled or has nothing to run yields no command.
    return run && !disabled ? [{ title: `${name}: ${label}`, where: 'Assistant', run: () => run() }] : [];
  });
}
