/*
 * Wires Orvo to the running app and returns the executor that carries out its tools. It builds one
 * recruitment, one question router and one first run, subscribes the router to questions that the
 * chat engine reports, and registers two handlers for the interface. Tool calls reach the same
 * objects through the executor, so both ways share their state.
 */
import { assistantPrimaryModel } from '../../../lib/assistants/thread-settings.ts';
import { ORVO_ASSISTANT_ID } from '../../../lib/assistants/assistant.ts';
import type { GatewayExecutors } from '../../utilities/utility-orchestration-service/gateway-executors.ts';
import type { Assistants } from '../assistants.ts';
import { replyInGroupChat } from './group-chat-reply.ts';
import { createOrvoConversation } from './orvo-conversations.ts';
import { createOrvoExecutor } from './orvo-executor.ts';
import { OrvoFirstRun } from './orvo-first-run.ts';
import { Recruitment } from './recruitment.ts';
import { TeammateQuestions } from './teammate-questions.ts';

/** The orchestrator that the user talks with. Answers what carries its tools out. */
export function startOrvo({
  core,
  manager,
  broadcastChanged,
}: Omit<Assistants, 'executors'>): GatewayExecutors['orvo'] {
  const { ipc, chatEngine, threadManager, threadBroadcast, storage, changeSettings } = core;
  // Wrapped in a function so that the method keeps its receiver when it is passed around.
  const announceThread: (typeof threadBroadcast)['broadcastThreadUpdate'] = (thread) =>
    threadBroadcast.broadcastThreadUpdate(thread);
  const recruitment = new Recruitment({ manager, threadManager, announceThread, broadcastChanged });
  const questions = new TeammateQuestions(chatEngine);
  const firstRun = new OrvoFirstRun(chatEngine);
  // Not awaited: the engine goes on without waiting for the question to be routed.
  chatEngine.state.notifyDelegatedQuestion = (card) => void questions.routeTeammateQuestion(card);

  ipc.handle('assistant:createOrvoConversation', async () => {
    // An unreadable config only costs the last fallback; the conversation is still created.
    const config = await storage.getConfig().catch(() => undefined);
    // Orvo's own primary model comes first, then the senior engineer default, and null if neither
    // is set.
    const fallback =
      assistantPrimaryModel(manager.getAssistant(ORVO_ASSISTANT_ID)) ?? config?.agentDefaults.seniorEngineer;
    const thread = await createOrvoConversation({ threadManager, fallback: fallback ?? null });
    announceThread(thread);
    return thread;
  });
  // The handler shares one OrvoFirstRun, whose guard only works within a single instance.
  ipc.handle('assistant:startOrvoSetup', () => firstRun.start());

  return createOrvoExecutor({
    replyInGroupChat: (context, text) => replyInGroupChat({ threadManager, manager, announceThread }, context, text),
    readUserName: async () => (await storage.getConfig()).userName,
    // Answers the name from the changed settings, not the one passed in, so the model hears what
    // was stored.
    writeUserName: async (userName) => (await changeSettings({ userName })).userName,
    createAssistant: (brief, context) => recruitment.createAssistant(brief, context),
    answerTeammateQuestion: (answer, context) => questions.answerTeammateQuestion(answer, context),
  });
}
