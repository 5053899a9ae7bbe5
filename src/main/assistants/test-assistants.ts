/*
 * Sets up a test chat engine with an assistant manager and the authoring unit on top.
 * testAssistants adds the project row, builds the manager on the engine's database and threads,
 * then builds the authoring unit from both and registers it with the engine. The returned helpers
 * create assistants and tasks with defaults, so a test states only what matters to it. owedReports
 * builds report objects on the same engine and manager.
 */
import type { CreateAssistantInput } from '../../lib/types/assistant.ts';
import { ASSISTANT_SPACE_ID, type Thread, type ThreadSettings } from '../../lib/types/thread.ts';
import { type TestEngine, testEngine } from '../chat/chat-engine/test-engine.ts';
import type { AgentDriver } from '../../lib/types/driver.ts';
import { AssistantManager } from './assistant-manager.ts';
import { DelegationReports } from './delegations/delegation-reports.ts';
import { delegationAuthor } from './delegations/orvo-delegations.ts';
import { OwedReports } from './orchestration/dispatch-reports.ts';
import { ChatEngineAssistantAuthoring } from './authoring/chat-engine-assistant-authoring.ts';

export interface TestAssistants extends AsyncDisposable {
  chat: TestEngine;
  manager: AssistantManager;
  authoring: ChatEngineAssistantAuthoring;
  /** What the windows were told of. */
  told: string[];
  addTask(assistantId: string, settings?: ThreadSettings, thread?: Partial<Thread>): Promise<Thread>;
  addAssistant(input?: Partial<CreateAssistantInput>): string;
}

/** The conversation engine with the unit of the assistants. */
export async function testAssistants(drivers: AgentDriver[] = []): Promise<TestAssistants> {
  const chat = await testEngine(drivers);
  const { database, threadManager, storage } = chat.engine;
  // addTask files its threads under this project id by default, so the row is there before a task
  // is made.
  database.run(
    'INSERT INTO projects (id, name, path, thread_limit, created_at, updated_at) VALUES (?, ?, ?, 70, 0, 0)',
    ASSISTANT_SPACE_ID,
    'Assistant',
    storage.root,
  );
  const manager = new AssistantManager({ database, threadManager, configRoot: storage.root });
  // The returned object holds this same array, so later broadcasts show up in it too, in the order
  // they came.
  const told: string[] = [];
  const authoring = new ChatEngineAssistantAuthoring(chat.engine, manager, {
    broadcastChanged: () => void told.push('assistants'),
    broadcastCheckpoint: () => void told.push('checkpoint'),
  });
  chat.engine.addUnits({ 'assistant-authoring': authoring });
  return {
    chat,
    manager,
    authoring,
    told,
    addAssistant: (input) => manager.createAssistant({ name: 'Kim', knowledge: 'Count the letters.', ...input }).id,
    // thread is spread last and so wins over the defaults, the assistantId and settings arguments
    // included.
    addTask: (assistantId, settings = {}, thread = {}) =>
      threadManager.createThread({
        projectId: ASSISTANT_SPACE_ID,
        providerId: 'test',
        title: 'Letters',
        assistantId,
        settings,
        ...thread,
      }),
    [Symbol.asyncDispose]: () => chat[Symbol.asyncDispose](),
  };
}

/** As each start of the app makes them. */
export const owedReports = ({ chat: { engine }, manager }: Pick<TestAssistants, 'chat' | 'manager'>): OwedReports =>
  new OwedReports(
    engine,
    new DelegationReports({
      threadManager: engine.threadManager,
      threadBroadcast: { broadcastThreadUpdate: () => {} },
      // The id has to be one the manager knows, as the ! checks nothing at run time.
      resolveAuthor: (id) => delegationAuthor(manager.getAssistant(id)!),
    }),
  );
