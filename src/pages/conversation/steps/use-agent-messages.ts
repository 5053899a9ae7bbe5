/*
 * Joins a sub-agent's stored messages with the parts and deltas that arrive as events. While it
 * runs, a clock ticks every five seconds and its value goes to useAnswer with the request for the
 * stored messages; the events meanwhile collect in a map of their own. Both are merged on each
 * render.
 */
import { useEffect, useState } from 'react';
import type { Thread } from '../../../lib/types/thread.ts';
import { isEngineEvent } from '../../state/cards.ts';
import { type LiveMessages, mergeMessages, type Messages, withDelta, withPart } from '../../state/live-messages.ts';
import { useWorkspace } from '../../state/workspace.ts';
import { useAnswer } from '../../ui/use-answer.ts';
import { useNow } from '../../ui/use-now.ts';

/** A harness sends a sub-agent's words one by one only while somebody keeps asking for them. */
const ASK_AGAIN_MS = 5_000;
const NOTHING: LiveMessages = new Map();

/** What a sub-agent has said and done, growing while it works. */
export function useAgentMessages(
  thread: Pick<Thread, 'id' | 'projectId'> | null | undefined,
  session: string,
  running: boolean,
): Messages {
  const { api } = useWorkspace();
  const [live, setLive] = useState(NOTHING);
  const now = useNow(running ? ASK_AGAIN_MS : null);
  const stored = useAnswer(
    session,
    async () => (thread ? api.invoke('agent:loadSessionMessages', thread.projectId, thread.id, session) : []),
    running && now,
  );
  useEffect(
    () =>
      api.on('agent:event', (event) => {
        // Events of other sessions come through the same channel, so those without this session's
        // id are dropped.
        if (!isEngineEvent(event) || !('sessionId' in event) || event.sessionId !== session) return;
        // The updater form builds on the latest map, so events that arrive before the next render
        // don't overwrite each other.
        if (event.type === 'message.part.updated') setLive((known) => withPart(known, event.part, Date.now()));
        if (event.type === 'message.part.delta') setLive((known) => withDelta(known, event));
      }),
    [api, session],
  );
  return mergeMessages(stored?.value ?? [], live);
}
