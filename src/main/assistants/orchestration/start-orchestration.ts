/*
 * Connects the tools that let an agent set other threads to work with the chat engine, and returns
 * the function that carries them out. One function builds the reports and subscribes them to
 * thread updates, app start, taken-over work, archive changes and deletions. It then hands them to
 * the other, which subscribes them to finished work and settled turns and picks the handler for an
 * operation by its name. Both work on the same `owedReports` object, so the listeners and the
 * handlers share one state.
 */
import { hasEndedWell } from '../../../lib/workspace/thread-status.ts';
import { OrchestrationDispatchRepo } from '../../database/repositories/orchestration-dispatch-repo.ts';
import { inBackground } from '../../chat/chat-engine/turns/turn-signals.ts';
import type { GatewayExecutors } from '../../utilities/utility-orchestration-service/gateway-executors.ts';
import type { Assistants } from '../assistants.ts';
import { DelegationReports } from '../delegations/delegation-reports.ts';
import { delegationAuthor } from '../delegations/orvo-delegations.ts';
import { OwedReports } from './dispatch-reports.ts';
import { answerThread } from './orchestration-answer.ts';
import { continueThread, dispatchThread } from './orchestration-dispatch.ts';
import type { ListVantles, OrchestrationServices } from './orchestration-services.ts';
import { readStatus } from './orchestration-status.ts';
import { listTargets } from './orchestration-targets.ts';

/** Lets agents set other threads to work. Answers what carries their tools out. */
export function startOrchestration(
  { core, manager }: Omit<Assistants, 'executors'>,
  listVantles: ListVantles | undefined,
): GatewayExecutors['orchestration'] {
  const { chatEngine, projectManager, accountRegistry, agentSecrets, database, broadcast, threadBroadcast } = core;
  const { threadManager } = chatEngine;
  const teammates = new DelegationReports({
    threadManager,
    threadBroadcast,
    // An id that the manager does not know gives no author instead of an error.
    resolveAuthor(assistantId) {
      const assistant = manager.getAssistant(assistantId);
      return assistant && delegationAuthor(assistant);
    },
  });
  const owedReports = new OwedReports(chatEngine, teammates);
  // The engine reaches the reports through its own state, so this has to be the very object that
  // the listeners below use.
  chatEngine.state.delegations = owedReports;
  threadBroadcast.subscribeThreadCorpus({
    updated({ id, status, sessionId }) {
      // A pause counts only when its session has an issue on record. A pause without a session or
      // an issue passes silently, since there would be no message to tell.
      const issue = status === 'working-paused' && sessionId && chatEngine.sessionStatuses.get(sessionId)?.issue;
      if (issue) void owedReports.tellWait(id, issue.message);
    },
    deleted: () => undefined,
  });
  // By then the threads that go on after a start are at work again.
  core.onStart('upkeep', 'work for other threads', () => owedReports.settleLeftBehind());
  // Limited to the threads just taken over, while the call at start names none.
  chatEngine.workTakenOver.add((threadIds) => owedReports.settleLeftBehind(threadIds));
  core.hooks.archiveChanged.add(() => owedReports.tellUntold());
  // Whoever deletes a thread doesn't wait until an agent has heard of it.
  core.hooks.threadDeleted.add((_projectId, threadId) =>
    inBackground(chatEngine, 'The end of deleted work was not told', () => owedReports.settle(threadId)),
  );
  return createOrchestrationExecutor({
    chatEngine,
    projectManager,
    accounts: accountRegistry,
    secrets: agentSecrets,
    assistants: manager,
    ledger: new OrchestrationDispatchRepo(database),
    announceDispatched: (initiator) => broadcast('orchestration:dispatched', initiator),
    owedReports,
    listVantles,
  });
}

export function createOrchestrationExecutor(services: OrchestrationServices): GatewayExecutors['orchestration'] {
  const { chatEngine, owedReports } = services;
  chatEngine.workDone.add(({ id, status }) => owedReports.settle(id, status));
  // A turn that did not end well triggers nothing here. The thread's own id goes along, unlike
  // after an archive change, where no thread is singled out.
  chatEngine.turnSettled.add(async ({ id, status }) => {
    if (hasEndedWell(status)) await owedReports.tellUntold(id);
  });
  const operations = {
    targets: listTargets,
    dispatch: dispatchThread,
    status: readStatus,
    continue: continueThread,
    answer: answerThread,
  } as const;
  // The handlers share one signature, so a new operation needs only an entry in the table above.
  return (operation, input, context) => operations[operation](services, input, context);
}
