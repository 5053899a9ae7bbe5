import type { CloseRequest } from '../../src/lib/types/work.ts';
import { endsWithApp, quitWords } from '../../src/lib/workspace/work-words.ts';
import type { Journal } from './journal.ts';
import type { World } from './world.ts';

// What a person is asked before a window closes for good, held against what ends with it.

/** What went on as the window was closed. More may begin before the question is read. */
export interface Closing {
  /** Sessions. */
  atWork: ReadonlySet<string>;
  servers: Journal['servers'];
}

/** As the page asks, with what the app found under way. Answers whether there was anything to agree to. */
export async function agreeToLeave(
  world: World,
  { work }: CloseRequest,
  { atWork, servers }: Closing,
): Promise<boolean> {
  const { services } = world;
  const ending = work.filter(endsWithApp);
  const words = quitWords(work);
  console.log(`the person reads "${words}"`);
  const { journal } = computer;
  journal.isAnswerLost ||= work.some(({ kind }) => kind === 'answer');
  const foreign = await world.workspace.api.invoke('thread:listForeignRuns');
  for (const sessionId of atWork) {
    const { threadId } = services.chatEngine.sessionRegistry.get(sessionId) ?? {};
    const thread = services.chatEngine.threadManager.findThread(threadId ?? '');
    if (thread && !work.some((each) => each.threadId === threadId && each.kind !== 'server'))
      journal.unaskedEnd ??= `Nobody was asked about ${thread.title}, whose agent is ${thread.status}`;
  }
  for (const { kind, threadId, name } of ending)
    if (kind === 'agent' && foreign.some((each) => each.threadId === threadId))
      journal.unaskedEnd ??= `${name} was said to end, and goes on in another window`;
  for (const { pid, command, app } of servers)
    if (computer.servers.has(pid) && ending.some(({ name }) => name === command) !== (app === computer.pid))
      journal.unaskedEnd ??= `"${command}" of ${app} is running, and ${computer.pid} asked "${words}"`;
  return words !== '';
}

export const LEAVING_TRUTHS = {
  *'whoever closes the app is asked about all that ends with it, and nothing else'() {
    if (computer.journal.unaskedEnd) yield computer.journal.unaskedEnd;
  },
};
