/*
 * Draws one assistant as a button in the left column, with its menu around it. The mark, the tone
 * and the short fact come from a face: that of the main conversation if there is one, otherwise
 * one worked out from threads, missed runs and skipped runs. Clicks and keys go to the shared
 * Assistants object, whose stores in turn redraw the line.
 */
import { Pin } from 'lucide-react';
import { assistantIsBuiltin, assistantIsOrvo } from '../../lib/assistants/assistant.ts';
import type { Assistant } from '../../lib/types/assistant.ts';
import { chordOf } from '../state/shortcuts.ts';
import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { isAtWork, type ShownThread } from '../state/threads.ts';
import { ContextMenu } from '../ui/menu.tsx';
import { Mark } from '../ui/mark.tsx';
import { useNow } from '../ui/use-now.ts';
import { unattendedOf } from '../unattended/unattended.ts';
import { assistantEntries, DOWN, UP } from './assistant-entries.ts';
import { faceOfAssistant, faceOfConversation } from './assistant-face.ts';
import { AssistantMark } from './assistant-mark.tsx';
import { assistantsOf } from './assistants.ts';

/**
 * One shared empty list, so that the selector below gives the same value each time there are no
 * cards. A fresh array would look like a change.
 */
const NO_CARDS = [] as const;

/** An assistant in the left column. */
export function AssistantItem({
  assistant,
  threads,
  main,
  open,
  first,
}: {
  assistant: Assistant;
  /** All that it does and did. */
  threads: readonly ShownThread[];
  /** The conversation that stands for the assistant, if it is one to talk with. */
  main: ShownThread | undefined;
  open: boolean;
  /**
   * The first line stays in the tab order even if no assistant is open; otherwise the Tab key
   * could reach none of these buttons.
   */
  first: boolean;
}) {
  const workspace = useWorkspace();
  const assistants = assistantsOf(workspace);
  const { id, name, description, pinned } = assistant;
  // While a thread is at work the face shows how long it has been so, which needs a new time each
  // second. Otherwise a minute will do.
  const now = useNow(threads.some(isAtWork) ? 1_000 : 60_000);
  const missed = useStore(unattendedOf(workspace).missed);
  const skipped = useStore(assistants.skipped);
  // Undefined until the previews are loaded, which the pointer sets off by entering the button;
  // the title leaves the quote out until then.
  const said = useSelected(assistants.previews, (previews) => previews.get(id));
  const cards = useSelected(workspace.waiting.cards, (all) => (main && all.get(main.id)) ?? NO_CARDS);
  const face = main
    ? faceOfConversation(main, cards, now)
    : faceOfAssistant(assistant, { threads, missed, skipped, now });
  // Assistants.around gives a built-in or pinned assistant no neighbours to change places with, so
  // its line gets neither the drag attributes nor the arrow chords.
  const isMovable = !assistantIsBuiltin(assistant) && !pinned;
  return (
    <ContextMenu entries={() => assistantEntries(workspace, assistant)}>
      <button
        type="button"
        className={['item', face.tone].filter(Boolean).join(' ')}
        title={[name, face.label, description, said && `“${said}”`].filter(Boolean).join('\n')}
        onPointerEnter={() => void assistants.loadPreviews()}
        aria-current={open || undefined}
        tabIndex={open || first ? 0 : -1}
        {...(isMovable && { draggable: true, 'data-line': id, 'data-among': 'assistants' })}
        onClick={() => assistants.open(assistant)}
        onKeyDown={(event) => {
          const chord = chordOf(event, workspace.api.windowInfo.platform);
          if (chord === 'F2' && !assistantIsOrvo(assistant)) assistants.edited.set({ id, kind: 'rename' });
          else if (isMovable && (chord === UP || chord === DOWN))
            void assistants.step(assistant, chord === UP ? -1 : 1);
          else return;
          // Reached by the chords handled above. Other keys have returned before this, so Enter,
          // Space and Tab keep their usual effect on a button.
          event.preventDefault();
        }}
      >
        <Mark name={face.mark} {...(face.label && { label: face.label })} />
        <span className="name">{name}</span>
        <AssistantMark assistant={assistant} />
        {pinned && !assistantIsBuiltin(assistant) && <Pin className="i kept" role="img" aria-label="Pinned" />}
        <span className="fact">{face.fact}</span>
      </button>
    </ContextMenu>
  );
}
