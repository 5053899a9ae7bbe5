import { Ellipsis } from 'lucide-react';
import { useCallback, useLayoutEffect, useRef } from 'react';
import { withoutApiAccess } from '../../lib/assignment/api-access.ts';
import { isAsk } from '../../lib/conversation/asks.ts';
import { cutText } from '../../lib/text-bounds.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { agentName } from '../harnesses/harness-facts.ts';
import { isEmpty, type Draft } from '../state/drafts.ts';
import { saysTheSame } from '../state/says-the-same.ts';
import { useSelected } from '../state/store.ts';
import { isAtWork } from '../state/threads.ts';
import { useWorkspace, type Workspace } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { Menu, type MenuEntry } from '../ui/menu.tsx';
import { draftOf } from './draft-of.ts';
import { wordsOf } from './heard-words.ts';
import { askOf, type Ask, type Turn } from './turns.ts';

/** As much of an answer as stands above a reply to it. */
const QUOTE_LENGTH = 500;
const NAME_LENGTH = 80;

const MORE = <IconButton label="More for this message" icon={Ellipsis} title="More" />;

type AskedTurn = Turn & { ask: Ask };

/** What can be done with a message of the person's and all that followed it. */
export function AskActions({ turn }: { turn: AskedTurn }) {
  const workspace = useWorkspace();
  const busy = useSelected(workspace.threads.all, () => isBusy(workspace.currentThread()));
  // The turn changes with every word of its answer, and only an open menu needs to know.
  const newest = useRef(turn);
  useLayoutEffect(() => {
    newest.current = turn;
  });
  const entries = useCallback(() => entriesOf(workspace, newest.current, busy), [workspace, busy]);
  return <Menu entries={entries} trigger={MORE} />;
}

const isBusy = (thread: Thread | undefined): boolean => !thread || isAtWork(thread) || thread.userInputLocked;

/** What somebody may have changed of a message that they took up. */
const partsOf = ({ text, files, comments }: Draft) => [text, files, comments];

export function entriesOf(workspace: Workspace, turn: AskedTurn, busy: boolean): MenuEntry[] {
  const { drafts, harnesses, notices, outbox, threads } = workspace;
  const thread = workspace.currentThread();
  const conversation = workspace.open.get()?.conversation;
  if (!thread || !conversation) return [];
  const { message, text } = turn.ask;
  // The question hides the conversation, and whoever hears the window had nothing but the name of the menu.
  const name = `“${cutText(wordsOf(turn.ask).replace(/\s+/g, ' '), NAME_LENGTH, '…')}”`;
  const again: Draft = { ...draftOf(turn.ask, thread), replaces: message.id };
  const said = turn.items.flatMap((item) => (item.kind === 'text' ? [item.text] : []));
  const stays = `Files that were changed stay as they are.${thread.waitsFor === 'agents' ? ' Agents that still work for it are stopped.' : ''}`;
  const toComposer = () => workspace.composer.current?.focus();
  /** The message was deleted with what had the keyboard, unless the person has gone on elsewhere meanwhile. */
  const goOn = () =>
    requestAnimationFrame(() => {
      if (document.activeElement === document.body) toComposer();
    });
  const write = (draft: Draft) => {
    drafts.change(thread, draft);
    // The entry of the menu takes the focus once it has been pressed.
    setTimeout(toComposer);
  };
  const writeAnew = () => {
    const now = drafts.of(thread).get();
    const taken = conversation.shown.get().messages.find(({ id }) => id === now.replaces);
    const asSent = taken && draftOf(askOf(taken), thread);
    // One that was taken up and left as it was stands in the conversation.
    const before = asSent && saysTheSame(partsOf(asSent), partsOf(now)) ? now.before : now;
    write({ ...again, ...(before && !isEmpty(before) && { before }) });
  };
  const reply = () => {
    // Another agent may be chosen by now.
    const answer = conversation.shown.get().messages.find(({ id }) => id === turn.lastId);
    const harnessId = answer?.harnessId ?? thread.settings?.harnessId;
    const speakerName = agentName(harnesses.rows.get(), harnessId ?? '', 'the agent');
    write({
      ...drafts.of(thread).get(),
      replaces: undefined,
      answers: { messageId: turn.lastId, speakerName, excerpt: said.at(-1)?.slice(0, QUOTE_LENGTH) ?? '' },
    });
  };
  const isLast = () => {
    const load = conversation.load.get();
    const last = conversation.shown.get().messages.findLast(isAsk);
    return last?.id === message.id && !(load.state === 'ready' && load.hasNewer);
  };
  const sendAgain = () => {
    const send = () => void outbox.sendAgain(thread, again);
    const last = isLast();
    if (last && said.length === 0) return send();
    workspace.asked.set({
      title: 'Send it again?',
      text: `Its answer ${last ? 'goes' : 'and everything after it go'} for good. Files that were changed stay as they are.`,
      confirm: 'Send it again',
      run: send,
    });
  };
  const remove = (label: string, text: string, run: () => Promise<unknown>, apart = false): MenuEntry => ({
    label: `${label}…`,
    // One on its way has to be stopped, or its agent gets it all the same.
    disabled: busy || !conversation.isStored(message.id),
    apart,
    run: () =>
      workspace.asked.set({
        title: `${label}?`,
        text: `${text} ${stays}`,
        confirm: 'Delete',
        run: () =>
          void notices
            .attempt(() => notices.whileSlow('deletion', 'The agents are forgetting what you delete.', run))
            .then(goOn),
      }),
  });
  const removeTurns = async (mode: 'single' | 'up') => {
    await workspace.api.invoke('agent:deleteMessages', thread.projectId, thread.id, message.id, mode);
    await conversation.read();
  };
  return [
    { label: 'Copy the message', run: () => void navigator.clipboard.writeText(withoutApiAccess(text)) },
    { label: 'Reply to the answer', disabled: said.length === 0 || thread.userInputLocked, run: reply },
    { label: 'Write it anew', disabled: busy, apart: true, run: writeAnew },
    { label: 'Send it again', disabled: busy, run: sendAgain },
    {
      label: 'Go on from here in a new thread',
      // What the agent is writing is not kept yet.
      disabled: busy && !conversation.isStored(turn.lastId),
      run: () => {
        const isAll = isLast();
        const hasGoneOn = workspace.navigation.watch();
        void threads.fork(thread, { messageId: turn.lastId }).then((fork) => {
          if (fork && workspace.openMade(fork, hasGoneOn) && !isAll)
            notices.add({ kind: 'info', message: 'The conversation goes on from there. Files stay as they are now.' });
        });
      },
    },
    remove(
      'Delete from here on',
      `${name} and everything after it go for good.`,
      () => conversation.deleteFrom(message.id),
      true,
    ),
    remove('Delete only this', `${name} and its answer go for good.`, () => removeTurns('single')),
    remove('Delete up to here', `${name}, its answer and everything before them go for good.`, () => removeTurns('up')),
  ];
}
