/*
 * Draws what surrounds a planning document: the buttons in its head and the one bar below it.
 * `DocumentBar` picks a single state from the thread, the decision and the version shown, and
 * hands over to `Asked`, `AgentAtWork` or `DecideBar`. `Asked` and `AgentAtWork` read cards, times
 * and the auditor from the workspace themselves, so they need no more than the thread, and a page
 * without a document can use them too.
 */
import { Ellipsis, ExternalLink, Pencil } from 'lucide-react';
import type { ReactNode } from 'react';
import type { Thread } from '../../lib/types/thread.ts';
import { showInFolder } from '../state/show-in-folder.ts';
import { useSelected } from '../state/store.ts';
import { isAtWork } from '../state/threads.ts';
import { markOfCard } from '../state/waiting.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Decide, UnderWay } from '../ui/patterns/frame.tsx';
import { IconButton } from '../ui/icon-button.tsx';
import { Mark } from '../ui/mark.tsx';
import { Menu, type MenuEntry } from '../ui/menu.tsx';
import { clock } from '../ui/times.ts';
import { useNow } from '../ui/use-now.ts';
import { DecideBar } from './answers.tsx';
import type { Decision } from './decisions.ts';
import { useAuditor } from './auditor.ts';

/** At the right of a document's head. */
export function DocumentActions({
  onEdit,
  openInEditor,
  revealInFiles,
  more = [],
}: {
  /** Absent for what can only be read. */
  onEdit?: (() => void) | undefined;
  /** Both answer the path of the document's file. */
  openInEditor: () => Promise<string>;
  revealInFiles: () => Promise<string>;
  more?: readonly MenuEntry[];
}) {
  const { api, notices } = useWorkspace();
  // The path has to be there before `showInFolder` can be called. A rejection passes through
  // `reveal` to `notices.attempt`, and no folder is asked for.
  const reveal = async () => showInFolder(api, await revealInFiles());
  return (
    <>
      {onEdit && (
        <button type="button" className="quiet" onClick={onEdit}>
          <Pencil className="i" />
          Edit
        </button>
      )}
      <button
        type="button"
        className="quiet roomy"
        title="Opens a copy. What you change there is not taken over."
        onClick={() => void notices.attempt(openInEditor)}
      >
        <ExternalLink className="i" />
        Open in editor
      </button>
      <Menu
        entries={[{ label: 'Show its file', run: () => void notices.attempt(reveal) }, ...more]}
        trigger={<IconButton label="More for this document" icon={Ellipsis} />}
      />
    </>
  );
}

/** What stands below a document: that it is old, that an agent is at it, or what is to be decided. */
export function DocumentBar({
  thread,
  decision,
  isWriting,
  what,
  old,
}: {
  thread: Thread;
  decision: Decision | undefined;
  isWriting: boolean;
  /** What the agent does. */
  what: string;
  /**
   * Given only while an older version is shown: with version 3 of 5 the line names 3, and the
   * button calls `show(5)`.
   */
  old?: { version: number; newest: number; show: (version: number) => void } | undefined;
}): ReactNode {
  // The order of these checks is the rule. An old version comes first, so that nobody decides on a
  // text that is no longer the newest, whatever the thread is doing.
  if (old)
    return (
      <div className="under-way">
        <Mark name="todo" label="An old version" />
        <span className="cut">Version {old.version} can only be read.</span>
        <span className="push" />
        <button type="button" className="quiet" onClick={() => old.show(old.newest)}>
          Show version {old.newest}
        </button>
      </div>
    );
  // This goes before `isWriting`: a thread that waits for an answer shows the question, even if
  // its document counts as being written.
  if (thread.status === 'awaiting_approval') return <Asked thread={thread} />;
  if (isWriting) return <AgentAtWork thread={thread} what={what} />;
  // A decision wins over the general sign of work below it, so that sign shows only when nothing
  // is left to decide.
  if (decision) return <DecideBar decision={decision} />;
  // What was decided here may have set it to work, as on an approved specification.
  return isAtWork(thread) && <AgentAtWork thread={thread} what="The agent is at work" />;
}

/** Nothing goes on until the person has answered in the conversation. */
export function Asked({ thread }: { thread: Thread }) {
  const { navigation, waiting } = useWorkspace();
  // Only the first card of the thread counts. Without a card, or with one that is not a question,
  // the bar has no note but can still be answered.
  const card = useSelected(waiting.cards, (all) => all.get(thread.id)?.[0]);
  return (
    <Decide
      question="The Sr. Engineer needs you."
      note={card?.kind === 'question' ? card.request.questions[0]?.prompt : undefined}
      mark={markOfCard(card)}
    >
      <button type="button" className="primary" onClick={() => navigation.openWaiting(thread.id)}>
        Answer
      </button>
    </Decide>
  );
}

export function AgentAtWork({ thread, what }: { thread: Thread; what: ReactNode }) {
  const workspace = useWorkspace();
  const now = useNow(1_000);
  const auditor = useAuditor(thread);
  // While an auditor has a thread of its own, the time and the conversation are those of that
  // thread, otherwise of the one passed in. Stop asks `auditor.stop` first and turns to `stopTurn`
  // on the passed thread if that is absent or gives back `null` or `undefined`.
  const agent = auditor.thread ?? thread;
  return (
    <UnderWay what={what}>
      <span className="fact">{clock(now - agent.statusAt)}</span>
      <button type="button" className="quiet" onClick={() => workspace.navigation.openThread(agent.id)}>
        Show the conversation
      </button>
      <button type="button" className="quiet" onClick={() => void (auditor.stop?.() ?? workspace.stopTurn(thread))}>
        Stop
      </button>
    </UnderWay>
  );
}
