/*
 * Shows the person's own messages of one thread in a searchable chooser and moves the conversation
 * to the one picked. The inner component is mounted only while `conversation.choosing` is set, so
 * the messages are asked for when the list opens. Closing sets that store back to false, which
 * unmounts the list and drops its query.
 */
import { useState } from 'react';
import { plainText } from '../../lib/search/words.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { Chooser, type Hit } from '../palette/chooser.tsx';
import type { Conversation } from '../state/conversation.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { moment } from '../ui/times.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { useNow } from '../ui/use-now.ts';

/** Everything the person wrote in the thread, newest first, to go back to. */
export function JumpList({ thread, conversation }: { thread: Thread; conversation: Conversation }) {
  return useStore(conversation.choosing) && <Messages thread={thread} conversation={conversation} />;
}

function Messages({ thread, conversation }: { thread: Thread; conversation: Conversation }) {
  const { api, notices } = useWorkspace();
  const [query, setQuery] = useState('');
  const now = useNow(60_000);
  const answer = useAnswer(thread.id, () => api.invoke('thread:loadUserMessages', thread.projectId, thread.id));
  const wanted = plainText(query.trim());
  // Query and message both pass through `plainText`, so they are compared in the same form. The
  // search covers the whole message but the title is its first line alone, so a hit may not show
  // the words typed. `toReversed` copies, which leaves the loaded answer in its own order.
  const hits = (answer?.value ?? [])
    .toReversed()
    .filter(({ content, isAction }) => !isAction && plainText(content).includes(wanted))
    .map(({ id, content, createdAt }): Hit => ({
      id: `message-${id}`,
      group: 'Your messages',
      title: content.trim().split('\n', 1)[0] ?? '',
      keys: moment(createdAt, now),
      run: () => void notices.attempt(() => conversation.goTo(id)),
    }));
  return (
    <Chooser
      label="Go to a message"
      placeholder="Find one of your messages"
      nothing={answer ? (answer.failure ?? 'You wrote nothing like that here.') : 'Reading your messages'}
      query={query}
      onQuery={setQuery}
      hits={hits}
      onClose={() => conversation.choosing.set(false)}
    />
  );
}
