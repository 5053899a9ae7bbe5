import { useEffect, useRef, useState } from 'react';
import type { SessionStatus } from '../../lib/types/session.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { runsOnVantle } from '../../lib/vantles/vantle.ts';
import { brokeOff } from '../../lib/workspace/thread-needs.ts';
import { settingsOfTurn } from '../../lib/workspace/turn-model.ts';
import { newestBeginning } from '../changes/changes-of-turns.ts';
import type { Changes } from '../changes/changes.ts';
import type { WaitingCard } from '../state/cards.ts';
import type { AnswerForm } from '../feature.ts';
import type { Conversation } from '../state/conversation.ts';
import { sentenceOf } from '../state/notices.ts';
import { goesOnAt } from '../state/pauses.ts';
import { useSelected } from '../state/store.ts';
import { isAtWork } from '../state/threads.ts';
import { useWorkspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { useLate } from '../ui/state-line.tsx';
import { useNow } from '../ui/use-now.ts';
import { heardAnswer } from './heard-words.ts';
import { endOf, goesOnInWords } from './told-below.ts';
import type { Turn } from './turns.ts';

/** What follows from the line is heard behind it. */
export const BEHIND_LINE_MS = 600;
/** An obstacle that passes sooner is none. */
const OBSTACLE_MS = 3_000;

/** For those who hear the window: one line when the agent begins, asks or comes to rest. The line in view changes all the time. */
export function SpokenLine({
  thread,
  conversation,
  changes,
  turn,
  said,
}: {
  thread: Thread;
  conversation: Conversation;
  changes: Changes;
  turn: Turn | undefined;
  said: AnswerForm['said'];
}) {
  const files = useSelected(changes.turns, (turns) => {
    const messageId = turn && newestBeginning(turn, changes.prompts.get());
    return turns?.find(({ sourceMessageId }) => sourceMessageId === messageId)?.changes.length ?? 0;
  });
  const { threads, notices, settings } = useWorkspace();
  // What becomes of a turn that the app's own end cut short is found out a moment after the start.
  const isKnown = useSelected(threads.known, () => threads.withTurn(thread) === thread);
  const words = isKnown ? wordsFor(thread, files, turn, said) : '';
  const issue = useSelected(conversation.status, (status) => status?.issue);
  // The app decides on it once the turn is paused.
  const again = useSelected(settings.config, (config) => issue?.autoResumeAt && goesOnAt(thread, issue, config)) ?? 0;
  const now = useNow(thread.status === 'working-paused' ? 60_000 : null);
  // The message below has the keyboard in every thread. One that has finished is as it was left.
  const [opened] = useState(() => [thread.title, thread.status !== 'completed' && words].filter(Boolean).join(': '));
  useEffect(() => notices.say(opened, 'open thread'), [notices, opened]);
  // What stood there when the thread was opened is no news. Nor is the end of the turn before one that begins or was deleted.
  const { statusAt } = thread;
  const askedAt = turn?.ask?.message.createdAt ?? 0;
  const [known, setKnown] = useState({ statusAt, askedAt });
  if (askedAt !== known.askedAt) setKnown({ statusAt: isAtWork(thread) ? known.statusAt : statusAt, askedAt });
  const isNews = statusAt !== known.statusAt;
  const then = goesOnInWords(thread, issue, again, now);
  useEffect(() => {
    if (!then) return;
    const timer = setTimeout(() => notices.say(then, 'goes on'), BEHIND_LINE_MS);
    return () => clearTimeout(timer);
  }, [notices, then]);
  useReach(thread, conversation, words);
  return <Spoken words={isNews ? words : ''} />;
}

/** What keeps the agent from its provider, or the app from the agent's machine, and the end of that. */
function useReach(thread: Thread, conversation: Conversation, words: string): void {
  const { notices } = useWorkspace();
  const obstacle = useSelected(conversation.status, (status) =>
    isAtWork(thread) ? obstacleIn(status, runsOnVantle(settingsOfTurn(thread))) : '',
  );
  const isGoingOn = isAtWork(thread);
  const told = useRef('');
  useEffect(() => {
    if (!isGoingOn) told.current = '';
    if (obstacle === told.current) return;
    const timer = setTimeout(() => {
      told.current = obstacle;
      notices.say(obstacle || words, 'reach');
    }, OBSTACLE_MS);
    return () => clearTimeout(timer);
  }, [notices, isGoingOn, obstacle, words]);
}

/** Its first sentence: how long it has lasted, which follows, changes all the time. */
function obstacleIn(status: SessionStatus | null | undefined, isElsewhere: boolean): string {
  const note = isElsewhere ? status?.note : undefined;
  const text = note ?? (status?.state === 'waiting' ? status.issue?.message : undefined);
  return text ? sentenceOf(text.split(/(?<=\.) /, 1)[0]) : '';
}

/** The card behind one that was answered is news, though the agent stands still as before. */
export function useNextCard([card]: readonly WaitingCard[], words: string): void {
  const { notices } = useWorkspace();
  const id = card?.id;
  const known = useRef(id);
  useEffect(() => {
    if (id && known.current && id !== known.current) notices.say(words, 'next card');
    known.current = id;
  }, [notices, id, words]);
}

/** Stands there before its words do: what comes with them is not heard. An open dialog silences a status that isn't marked as live. */
export const Spoken = ({ words }: { words: string }) => (
  <p className="spoken" role="status" aria-live="polite">
    {words && <Settled key={words}>{words}</Settled>}
  </p>
);

/** The files of a turn are known a moment after its end. */
const Settled = ({ children }: { children: string }) => useLate() && children;

export function wordsFor(
  thread: Thread,
  files: number,
  turn: Turn | undefined,
  said: AnswerForm['said'] = String,
): string {
  // What the program itself said follows in lines of its own.
  const reason = thread.lastError?.split('\n', 1)[0];
  const left = files > 0 ? ` with ${count(files, 'changed file')}` : '';
  switch (thread.status) {
    case 'planning':
    case 'executing':
      return 'The agent is at work.';
    case 'awaiting_approval':
      return 'The agent asks you something.';
    case 'spec':
      return 'The agent has something for you to review.';
    case 'completed':
      // A failure that was put aside, or is tried again in a moment.
      if (endOf(turn)) return '';
      return thread.waitsFor && thread.waitsFor !== 'user'
        ? ''
        : `The agent has finished${left}. ${turn ? heardAnswer(turn, said) : ''}`.trim();
    case 'working-paused':
      return because('The turn is paused.', endOf(turn)?.text ?? reason);
    case 'interrupted':
      return brokeOff(thread) ? because(`The turn broke off${left}.`, reason) : `The turn was stopped${left}.`;
    case 'failed':
      return because(`The turn failed${left}.`, reason);
    default:
      return '';
  }
}

const because = (words: string, reason: string | undefined): string =>
  reason ? `${words} ${sentenceOf(reason)}` : words;
