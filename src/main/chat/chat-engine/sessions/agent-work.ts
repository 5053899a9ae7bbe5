import type { Work } from '../../../../lib/types/work.ts';
import { runsOnVantle } from '../../../../lib/vantles/vantle.ts';
import { isThreadBusyStatus, isUnderWay } from '../../../../lib/workspace/thread-status.ts';
import { ThreadRepo, type ThreadUnderWay } from '../../../database/repositories/thread-repo.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { threadsInTurn } from './session-activity.ts';

/** The turns of all threads, their sub-agents, side chats that answer, and answers that the disk had no room for yet. */
export function agentWork(host: ChatEngine): Work[] {
  const { database, sessionRegistry, sessionStatuses, state, units } = host;
  if (!database.isOpen()) return [];
  const spokenTo = new Set(Array.from(host.onTheWay, ({ threadId }) => threadId));
  // One that was told to try again works on without its thread's turn.
  const retried = new Set(units.subagents.retriedAtWork().map(({ threadId }) => threadId));
  const inTurn = threadsInTurn(host).union(retried);
  const atWork = inTurn.union(spokenTo);
  const chats = [...state.temporaryChats.values()].filter(
    ({ sessionId }) => sessionStatuses.get(sessionId)?.state === 'working',
  );
  const unsaved = [...new Set(state.unsavedAnswers.values())].flatMap(
    (sessionId) => sessionRegistry.get(sessionId) ?? [],
  );
  const threads = new ThreadRepo(database).listUnderWay([
    ...atWork,
    ...[...chats, ...unsaved].map(({ threadId }) => threadId),
  ]);
  const beside = (kind: 'agent' | 'answer', found: { threadId: string }[]): Work[] =>
    found.flatMap(({ threadId }) =>
      threads
        .filter(({ thread }) => thread.id === threadId)
        .map((thread) => ({ kind, ...named(thread), endsWith: 'app' })),
    );
  return [
    ...threads
      .filter(({ thread }) => isUnderWay(thread.status) || atWork.has(thread.id))
      .map((found) => turnOf(host, found, inTurn.has(found.thread.id), spokenTo.has(found.thread.id))),
    ...beside('agent', chats),
    ...beside('answer', unsaved),
  ];
}

const named = ({ thread: { id, title }, projectName }: ThreadUnderWay) => ({ name: title, threadId: id, projectName });

/** What other instances run is known from the database alone. */
function turnOf(
  { state: { instances, vantleChat }, units }: ChatEngine,
  found: ThreadUnderWay,
  isInTurn: boolean,
  isSpokenTo: boolean,
): Work {
  const {
    thread: { id, status, settings },
    ownerPid,
  } = found;
  const isAtWork = isInTurn || isSpokenTo || isThreadBusyStatus(status);
  // One that has just begun may have no owner yet; beside other instances it has one from the start. What is said to a turn
  // of another instance waits for that one to read it.
  const mayBeOwn = () => !instances.hasOtherLiveInstance() && !units['turns-send-prompt'].isLeftBehind(id);
  const isOwn = isInTurn || (ownerPid === null ? isSpokenTo || mayBeOwn() : ownerPid === process.pid);
  // Until its agent has begun there, it is brought there from here.
  const goesOnThere = runsOnVantle(settings) && !isSpokenTo && !units['turns-send-prompt'].isStarting(id);
  const asksHere = isAtWork && goesOnThere && !instances.hasOtherLiveInstance() && vantleChat?.asksHere(id);
  return {
    kind: isAtWork ? 'agent' : 'waiting',
    ...named(found),
    endsWith: isAtWork && isOwn && !goesOnThere ? 'app' : 'nothing',
    ...(asksHere && { asksHere }),
  };
}
