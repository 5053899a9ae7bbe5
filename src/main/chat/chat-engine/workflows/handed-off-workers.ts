/*
 * Works out which workers of a thread can be taken up again and hands them to the driver of its
 * session. The workers passed in are tried first, and a roster file in storage stands in when none
 * of them qualifies. Only when there is someone to resume is the driver resolved, given the cards
 * from the thread's messages and then told to resume. A failure in one of these steps ends in a
 * dev log entry instead of reaching the caller.
 */
import { errorText } from '../../../../lib/error-text.ts';
import type { AgentDriver } from '../../../../lib/types/driver.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import type { HandedOffWorker, ResumableWorker } from '../../../../lib/types/thread-transfer.ts';
import { isRecord } from '../../../../lib/validation.ts';
import { textOf } from '../../../../lib/wire-readers.ts';
import { withoutAbsent } from '../../../../lib/without-absent.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { sessionRuntime } from '../sessions/session-registry.ts';

/** Lets the thread's harness go on with the workers that ran inside it elsewhere. Never fails: what stays away is told to the agent. */
export async function publishHandedOffWorkers(
  host: ChatEngine,
  thread: Thread,
  released: readonly HandedOffWorker[],
): Promise<void> {
  const { projectId, id: threadId, sessionId } = thread;
  if (!sessionId) return;
  // Only a nested worker with a session file can be resumed, so others drop out here. Its label
  // becomes the purpose.
  const resumable = released.flatMap(({ agentId, label, kind, sessionFile, modelId, thinkingLevel, prompt }) =>
    kind === 'nested' && sessionFile
      ? [withoutAbsent({ agentId, purpose: label, sessionFile, modelId, thinkingLevel, prompt })]
      : [],
  );
  // The two sources are not merged: one qualifying worker is enough for the roster file not to be
  // read.
  const workers = resumable.length > 0 ? resumable : await liveWorkerRoster(host, sessionId);
  host.log.info('Handed-off worker roster', { projectId, threadId, workers: workers.length });
  if (workers.length === 0) return;
  try {
    const { harnessId, accountId } = sessionRuntime(host, thread, sessionId);
    const { driver, projectPath } = await host.units.turns.resolve(projectId, harnessId, threadId, accountId);
    // The cards must be there before the resume, hence the await. A failed prefill is caught
    // inside and does not stop the resume.
    await prefillSubagentCards(host, thread, driver, projectPath);
    await driver.resumeHandedOffWorkers?.(projectPath, sessionId, workers);
  } catch (error) {
    host.log.dev('Handed-off worker publication failed:', { projectId, threadId, error: errorText(error) });
  }
}

/** The harness then goes on with the cards that the thread shows already. */
export async function prefillSubagentCards(
  host: ChatEngine,
  { projectId, id: threadId, sessionId }: Thread,
  driver: AgentDriver,
  projectPath: string,
): Promise<void> {
  // Tested before the messages are loaded, so that nothing is read for a driver that takes no
  // cards.
  if (!sessionId || !driver.prefillSubagentCards) return;
  try {
    const messages = await host.threadManager.loadMessages(projectId, threadId);
    const cards = messages.flatMap(({ parts }) => parts.filter((part) => part.type === 'subagent'));
    if (cards.length > 0) driver.prefillSubagentCards(projectPath, sessionId, cards);
  } catch (error) {
    host.log.dev('Sub-agent card prefill skipped:', { threadId, error: errorText(error) });
  }
}

/** The workers that the session's harness last reported as running. */
export async function liveWorkerRoster(host: ChatEngine, sessionId: string): Promise<ResumableWorker[]> {
  try {
    const text = await host.storage.readRaw(`drivers/pi/core-tools/${sessionId}/live-subagents.json`);
    // Missing or empty text counts as no roster. Malformed JSON throws, and the catch below turns
    // it into an empty list.
    const roster: unknown = text ? JSON.parse(text) : undefined;
    const workers = isRecord(roster) && Array.isArray(roster['workers']) ? roster['workers'].filter(isRecord) : [];
    return workers.flatMap((worker) => {
      const [agentId, sessionFile] = [textOf(worker, 'agentId'), textOf(worker, 'sessionFile')];
      // An entry without both values is left out alone: of three entries, one of them lacking its
      // session file, two workers remain.
      if (!agentId || !sessionFile) return [];
      return [
        withoutAbsent({
          agentId,
          sessionFile,
          purpose: textOf(worker, 'purpose') ?? 'sub-agent',
          childSessionId: textOf(worker, 'childSessionId'),
          modelId: textOf(worker, 'modelId'),
          thinkingLevel: textOf(worker, 'thinkingLevel'),
          prompt: textOf(worker, 'prompt'),
        }),
      ];
    });
  } catch (error) {
    host.log.dev('Live worker roster read failed:', { sessionId, error: errorText(error) });
    return [];
  }
}
