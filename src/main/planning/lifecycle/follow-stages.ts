/*
 * Listens for stages that wait to begin and starts the matching writer, draft request or
 * Achievement loop. The thread is read afresh for each of them, since its settings and session are
 * needed. Errors of any stage end in the one handler at the bottom, which logs them and marks the
 * lifecycle as failed.
 */
import { errorText } from '../../../lib/error-text.ts';
import type { EngineeringLifecycleStage } from '../../../lib/types/planning/lifecycle.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import type { Planning } from '../planning.ts';
import type { AchievementLoop } from '../audits/achievement-loop.ts';
import type { ChatEngineBrainstorm } from '../brainstorm/chat-engine-brainstorm.ts';
import type { ChatEnginePrd } from '../prd/chat-engine-prd.ts';
import type { ChatEngineSpec } from '../specs/chat-engine-spec.ts';

interface Writers {
  brainstorm: Pick<ChatEngineBrainstorm, 'beginBrainstorm'>;
  prd: Pick<ChatEnginePrd, 'generatePrd'>;
  spec: Pick<ChatEngineSpec, 'beginSpecification'>;
  achievement: Pick<AchievementLoop, 'begin'>;
}

/** Begins the work of a stage that an Achievement run reaches by itself, or that the user has tried again. */
export function followStages(
  host: ChatEngine,
  { prds, assignmentPartners }: Pick<Planning, 'prds' | 'assignmentPartners'>,
  { brainstorm, prd, spec, achievement }: Writers,
): void {
  const { engineeringLifecycle: lifecycle, threadManager, log, state } = host;

  const begin = async (projectId: string, threadId: string, stage: EngineeringLifecycleStage): Promise<unknown> => {
    const thread = await threadManager.getThread(projectId, threadId);
    // Thrown inside the promise, so missing settings fail the stage like an error of the writer
    // itself.
    if (!thread?.settings) throw new Error('Sr. Engineer settings are missing');
    const { settings, sessionId = '' } = thread;
    switch (stage) {
      case 'brainstorm':
        return brainstorm.beginBrainstorm(projectId, threadId);
      case 'prd':
        // The entry has to be chosen before the requirements are generated. A workflow past that
        // choice keeps the one it has.
        if (prds.ensureWorkflow(projectId, threadId).stage === 'choice_pending')
          prds.chooseEntry(projectId, threadId, 'start_prd');
        return prd.generatePrd(projectId, threadId);
      case 'spec':
        return spec.beginSpecification(projectId, threadId);
      case 'assignment':
        // No instructions are passed, as no agent's words stand behind this request. Assignment
        // mode is set on a copy of the settings.
        return assignmentPartners.drafts.requestAssignmentDraft(
          projectId,
          threadId,
          { ...settings, assignmentMode: true },
          undefined,
          sessionId,
        );
      case 'achievement':
        return achievement.begin(thread);
    }
  };

  // The handler turns a failure into a state of the thread, so the promise given back does not
  // reject because a stage could not begin.
  lifecycle.stageWaits.add((projectId, threadId, stage) =>
    begin(projectId, threadId, stage).catch((error: unknown) => {
      log.error('An engineering stage could not begin', { threadId, stage, error: errorText(error) });
      // What the end of the app cut short goes on after the next start.
      if (!state.isClosing) lifecycle.fail(projectId, threadId, errorText(error));
    }),
  );
}
