/*
 * Offers the commands of a conversation: stopping, queueing, retrying and summarising turns,
 * writing and attaching, and moving between messages. Commands that act on a thread are wrapped by
 * onThread, while the others ask showsConversation and reach the composer or the open conversation
 * through the workspace. A typed `/compact` is caught by holdMessage and takes the same path as
 * the summarise command. The pickers below the message become commands through commandsNow, as far
 * as their buttons are found.
 */
import type { Thread } from '../../lib/types/thread.ts';
import { followLeftWords } from '../cards/left-words.ts';
import type { Command, Feature } from '../feature.ts';
import { showsConversation } from '../state/conditions.ts';
import { canSendNext } from '../state/outbox.ts';
import { isAtWork } from '../state/threads.ts';
import type { Workspace } from '../state/workspace.ts';
import { canSummarise } from './can-summarise.ts';

/** By the names of their buttons below the message. */
const PICKERS = {
  Agent: 'the agent',
  Model: 'the model',
  Thinking: 'the thinking level',
  Permissions: 'the permissions',
  Account: 'the account',
  Files: 'which files this chat may use',
};

/** Agents know it from windows of their own. As a message it reaches few of them, and says nothing to a model. */
const SUMMARISE = '/compact';

export const conversation: Feature = {
  start: (workspace) => void followLeftWords(workspace),
  commands: [
    {
      id: 'stop-turn',
      title: 'Stop the running turn',
      keys: 'Mod .',
      ...onThread({ when: isAtWork, run: (thread, workspace) => void workspace.stopTurn(thread) }),
    },
    {
      title: 'Send the message when this turn has ended',
      also: 'queue next',
      ...onThread({
        when: (thread, { drafts }) => canSendNext(thread, drafts.of(thread).get()),
        run: (thread, { outbox }) => void outbox.send(thread, true),
      }),
    },
    {
      title: 'Try the turn again',
      also: 'retry',
      ...onThread({
        when: ({ status }) => status === 'failed' || status === 'working-paused',
        // The conversation is read when the command runs; if none is open, nothing is retried.
        run: (_thread, { open, notices }) => void notices.attempt(async () => open.get()?.conversation.retry()),
      }),
    },
    {
      title: 'Summarise this conversation for the agent',
      also: 'compact context',
      ...onThread({
        when: canSummarise,
        run: summarise,
      }),
    },
    {
      id: 'write-message',
      title: 'Write a message',
      keys: 'Mod L',
      when: showsConversation,
      run: ({ composer, navigation }) => {
        navigation.writes();
        composer.current?.focus();
      },
    },
    {
      id: 'attach-files',
      title: 'Attach files',
      also: 'picture image',
      keys: 'Mod U',
      when: showsConversation,
      run: ({ composer }) => composer.current?.attach(),
    },
    {
      id: 'find-message',
      title: 'Go to one of your messages',
      also: 'jump',
      keys: 'Mod Shift M',
      when: showsConversation,
      run: ({ open }) => open.get()?.conversation.choosing.set(true),
    },
    {
      id: 'message-above',
      title: 'Go to your message above',
      keys: 'Alt PageUp',
      repeats: true,
      when: showsConversation,
      // The number is a step from the present place: -1 goes up, 1 goes down.
      run: ({ open }) => open.get()?.conversation.jump.set({ by: -1 }),
    },
    {
      id: 'message-below',
      title: 'Go to your message below',
      keys: 'Alt PageDown',
      repeats: true,
      when: showsConversation,
      run: ({ open }) => open.get()?.conversation.jump.set({ by: 1 }),
    },
  ],
  holdMessage(workspace, thread, text) {
    const draft = workspace.drafts.of(thread).get();
    // NFKC turns full-width characters into plain ones, so `／compact ` counts as the command,
    // while `/compact now` does not. A draft that replaces something is left alone, and so is a
    // thread that cannot be summarised now.
    if (text.normalize('NFKC').trim() !== SUMMARISE || draft.replaces || !canSummarise(thread, workspace)) return false;
    // Only the text is emptied; files, references and whatever else the draft holds stay. The
    // answer below is true at once and does not wait for the request.
    workspace.drafts.change(thread, { ...draft, text: '' });
    summarise(thread, workspace);
    return Promise.resolve(true);
  },
  commandsNow: ({ composer }) =>
    Object.entries(PICKERS).flatMap(([name, what]) => {
      // The button is looked up while the list is made, and `run` clicks that same element. Its
      // text tells the present choice, and a picker without a button yields no command.
      const button = composer.current?.picker(name);
      const run = () => {
        button?.focus();
        button?.click();
      };
      return button ? [{ title: `Choose ${what}`, where: button.textContent, also: 'change switch', run }] : [];
    }),
};

function onThread({
  when,
  run,
}: {
  when: (thread: Thread, workspace: Workspace) => boolean;
  run: (thread: Thread, workspace: Workspace) => void;
}): Pick<Command, 'when' | 'run'> {
  return {
    when(workspace) {
      // Looked up here and again in `run`, as another thread, or none, may be current by the time
      // the command runs.
      const thread = workspace.currentThread();
      return thread !== undefined && when(thread, workspace);
    },
    run(workspace) {
      const thread = workspace.currentThread();
      if (thread) run(thread, workspace);
    },
  };
}

function summarise({ projectId, id }: Thread, { api, notices }: Workspace): void {
  void notices.attempt(() => api.invoke('agent:compactSession', projectId, id));
}
