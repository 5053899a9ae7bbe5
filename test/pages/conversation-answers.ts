import type { AgentMessage, UnreadMark } from '../../src/lib/types/agent-message.ts';
import type { Thread } from '../../src/lib/types/thread.ts';
import { makeThread } from './fixtures.ts';
import type { Handlers, StandIn } from './stand-in.ts';

/** What can be done with the messages of a thread. */
export function conversationAnswers(standIn: StandIn): Handlers {
  const { world } = standIn;
  // One list serves every temporary chat, whatever its id. The handlers hold on to this very
  // array, so it is emptied in place and never replaced.
  const aside: AgentMessage[] = [];
  // The messages go into a new array because closing the chat empties the shared one, which would
  // otherwise empty the kept thread too. The id is numbered by the threads that exist before this
  // one is added.
  const keepAside = (projectId: string): Thread => {
    const thread = makeThread(projectId, `from-aside-${world.threads.length}`, 'What 409 means', 'completed', 0);
    world.threads.push(thread);
    world.messages[thread.id] = [...aside];
    return thread;
  };
  // Leads from a fork's id to the thread it was taken from. Only the fork handler fills it, so
  // other threads have no origin and get null.
  const parents = new Map<string, Thread>();
  // The fallback is a fresh array that belongs to nobody: good for reading, but a message pushed
  // into it would be lost.
  const messagesOf = (threadId: string) => world.messages[threadId] ?? [];
  // The mark is what tells the two callers apart: a steering message carries 'step', one meant to
  // be sent next carries 'turn'.
  const keepUnread = (projectId: string, threadId: string, text: string, id: string, unread: UnreadMark) => {
    const now = Date.now();
    const parts = [{ type: 'text' as const, id: `${id}-text`, messageID: id, text }];
    const message = { id, role: 'user' as const, createdAt: now, completedAt: now, parts, unread };
    (world.messages[threadId] ??= []).push(message);
    standIn.emit('thread:messagesChanged', projectId, threadId);
    return message;
  };
  return {
    'thread:loadMessagesAround': (_projectId, id, messageId, limit = 40) => {
      const all = messagesOf(id);
      const at = all.findIndex((message) => message.id === messageId);
      // With a limit of 40 and the message at index 50, this takes 30 up to but not including 70.
      // At index 5 it takes 0 to 25, so a window at the start is shorter and isn't filled up from
      // the other side.
      const [from, to] = [Math.max(0, at - limit / 2), at + limit / 2];
      return { messages: all.slice(from, to), hasOlder: from > 0, hasNewer: to < all.length };
    },
    'thread:loadUserMessages': (_projectId, id) =>
      messagesOf(id)
        .filter(({ role }) => role === 'user')
        .map(({ id: messageId, createdAt, parts }) => ({
          id: messageId,
          createdAt,
          isAction: false,
          content: parts.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('\n'),
        })),
    'agent:deleteMessages': (projectId, id, messageId, mode) => {
      const all = messagesOf(id);
      const at = all.findIndex((message) => message.id === messageId);
      // A message is deleted together with the answers that follow it, up to the next message of
      // the user. Take u1 a1 u2 a2 u3 and delete at u2: 'up' leaves u3, 'down' leaves u1 a1, and
      // any other mode leaves u1 a1 u3.
      const next = all.findIndex(({ role }, index) => index > at && role === 'user');
      // An unknown message id leaves the messages as they are, though the event below is still
      // sent.
      world.messages[id] =
        at < 0
          ? all
          : [...all.slice(0, mode === 'up' ? 0 : at), ...(mode === 'down' || next < 0 ? [] : all.slice(next))];
      standIn.emit('thread:messagesChanged', projectId, id);
      return world.messages[id];
    },
    'agent:hasMessage': (_projectId, id, messageId) => messagesOf(id).some((message) => message.id === messageId),
    'agent:sendInstead': async (replaces, ...prompt) => {
      // The deletion has to be over before the prompt is sent, since it removes everything from
      // the replaced message to the end. The first two prompt arguments are the project and the
      // thread.
      await standIn.invoke('agent:deleteMessages', prompt[0], prompt[1], replaces, 'down');
      return (await standIn.invoke('agent:sendPrompt', ...prompt)) as AgentMessage;
    },
    'agent:listCommands': () => [
      {
        id: 'c1',
        harnessId: 'claude-code',
        name: 'review',
        source: 'command',
        description: 'Review the changes that are not committed yet',
      },
      {
        id: 'c2',
        harnessId: 'claude-code',
        name: 'release-notes',
        source: 'skill',
        description: 'Write the notes of the next release',
      },
      {
        id: 'c3',
        harnessId: 'claude-code',
        name: 'compact',
        source: 'command',
        description: 'Summarise the conversation so far',
      },
    ],
    'thread:fork': (projectId, id, title, _checkpoint, messageId, target) => {
      // A target puts the fork into another project than its parent.
      const thread = makeThread(target ?? projectId, `fork-${world.threads.length}`, title, 'completed', 0);
      world.threads.push(thread);
      const parent = world.threads.find((each) => each.id === id);
      if (parent) parents.set(thread.id, parent);
      // The message itself is included, hence the + 1. An unknown or absent id copies the whole
      // conversation. The deep clone keeps later changes to one thread's messages out of the
      // other's.
      const last = messagesOf(id).findIndex((message) => message.id === messageId);
      world.messages[thread.id] = structuredClone(last < 0 ? messagesOf(id) : messagesOf(id).slice(0, last + 1));
      return thread;
    },
    'thread:forkOrigin': (_projectId, id) => {
      const parent = parents.get(id);
      return parent
        ? { parentProjectId: parent.projectId, parentThreadId: parent.id, parentTitle: parent.title }
        : null;
    },
    'thread:exportTranscript': () => ({
      path: '/home/maria/code/ledger-api/.tdl/transcripts/webhooks.md',
      location: 'project',
    }),
    'shell:revealPath': () => true,
    // The agent is always in the middle of a step.
    'agent:steerPrompt': (projectId, threadId, text, _attachments, { userMessageId = 'steered' } = {}) => ({
      message: keepUnread(projectId, threadId, text, userMessageId, 'step'),
      held: true,
    }),
    'agent:sendNext': (projectId, threadId, text, _attachments, { userMessageId = 'next' } = {}) =>
      keepUnread(projectId, threadId, text, userMessageId, 'turn'),
    'agent:discardSteer': (projectId, threadId, userMessageId) => {
      world.messages[threadId] = messagesOf(threadId).filter(({ id }) => id !== userMessageId);
      standIn.emit('agent:event', { type: 'steer.discarded', sessionId: `session-${threadId}`, userMessageId });
      standIn.emit('thread:messagesChanged', projectId, threadId);
      return true;
    },
    'agent:touchTemporaryChat': () => ({ active: true, expiresAt: Date.now() + 60_000, sessionId: 'session-aside' }),
    'agent:deleteTemporaryMessages': (_projectId, _threadId, _chatId, id) => {
      aside.splice(aside.findIndex((message) => message.id === id));
      return aside;
    },
    'agent:sendTemporaryPrompt': async (
      _projectId,
      _threadId,
      chatId,
      _settings,
      text,
      _files,
      _references,
      _context,
      id = 'asked',
    ) => {
      // Goes out before the answer exists, under the same part and message ids as the final
      // answer, whose text begins with these words.
      standIn.emit('agent:event', {
        type: 'message.part.updated',
        sessionId: 'session-aside',
        part: { type: 'text', id: 'aside-text', messageID: 'aside-answer', text: 'It is the status code' },
      });
      // A prompt that starts this way makes the agent ask back before it answers.
      if (text.startsWith('Ask me')) {
        const question = {
          requestId: 'card-aside',
          sessionId: 'session-aside',
          questions: [{ prompt: 'Which of them?', options: ['The first', 'The second'] }],
        };
        // Stored before the event is emitted, so that whoever hears of the question can already
        // find it. It is filed under the chat's id, not the thread's.
        world.questions[chatId] = [
          {
            ...question,
            projectId: 'ledger-api',
            threadId: 'webhooks',
            createdAt: Date.now(),
            activeQuestionIndex: 0,
            answers: [[]],
            interactedQuestionIndexes: [],
          },
        ];
        standIn.emit('agent:event', { type: 'question.asked', ...question });
        // Looks every 10 milliseconds whether an answer has been recorded among the calls. The
        // prompt stays pending until then, and an answer to any question counts.
        while (!standIn.calls.some(({ channel }) => channel === 'agent:answerQuestion'))
          await new Promise((resolve) => setTimeout(resolve, 10));
      }
      await new Promise((resolve) => setTimeout(resolve, 50));
      // Dated 50 milliseconds back, the length of the pause above, so that the question sorts
      // before its answer.
      const asked = {
        id,
        role: 'user' as const,
        origin: 'user' as const,
        createdAt: Date.now() - 50,
        parts: [{ type: 'text' as const, id: `${id}-text`, messageID: id, text }],
      };
      const answer = {
        id: 'aside-answer',
        role: 'assistant' as const,
        createdAt: Date.now(),
        parts: [
          {
            type: 'text' as const,
            id: 'aside-text',
            messageID: 'aside-answer',
            text: 'It is the status code for **“I have it already”**. The sender treats it as delivered.',
          },
        ],
      };
      // Both are added only now, so loading the conversation during the wait shows neither of
      // them.
      aside.push(asked, answer);
      return answer;
    },
    'agent:loadTemporaryConversation': () => aside,
    'agent:closeTemporaryChat': () => void aside.splice(0),
    'temporary-chat:convertToThread': keepAside,
    'temporary-chat:attachToThread': (projectId, threadId) =>
      Object.assign(keepAside(projectId), { coordinatorThreadId: threadId }),
  };
}
