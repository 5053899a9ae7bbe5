import { designCapabilityDocs } from '../../../lib/capability-docs/design.ts';
import { isSessionOpen } from '../../../lib/gateway/gateway-tools.ts';
import { prototypeCdnPolicyFromConfig } from '../../../lib/planning/prototype-origins.ts';
import type { AuthoredWorkKind } from '../../../lib/types/thread.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import type { AuthoredWorkSession } from '../../chat/chat-engine/engine-services.ts';
import type { FirstUse } from '../../core/first-use.ts';
import type { StartedPlanning } from '../../planning/planning.ts';
import type {
  OperationDescriptor,
  UtilityCapability,
} from '../../utilities/utility-orchestration-service/gateway-executors.ts';
import type { UtilityTurnState } from '../../utilities/utility-orchestration-service/turn-state.ts';
import { designGroupBriefing, executeDesignGroupOperation } from '../groups/design-groups.ts';
import { designOperations } from '../preview/design-operations.ts';
import type { Work } from '../service/start-work.ts';
import type { Studio } from '../studio.ts';
import { createDesignAssignmentExecutor } from './design-delegation.ts';
import {
  designSessionBriefing,
  designSessionContinuation,
  videoSessionBriefing,
  videoSessionContinuation,
} from './session-texts.ts';
import {
  authoredWorkCheckpointTool,
  authoredWorkCritiqueTool,
  authoredWorkHistoryTools,
  delegateTool,
  designMotionTools,
  generateMediaTool,
  workGroupTools,
} from './shared-operations.ts';

export interface Sessions {
  /** What a turn is told of the session that its thread holds. */
  instructionFor(session: AuthoredWorkSession): Promise<string>;
  /** What an activation of `tdl:design` answers. */
  describeDesign(turn: UtilityTurnState): Promise<UtilityCapability>;
  runDesign(turn: UtilityTurnState, operation: string, input: UnknownRecord): Promise<unknown>;
}

/** What agents are told and may do while they design or film. */
export function startSessions(studio: Studio, work: Work, planning: FirstUse<StartedPlanning> | undefined): Sessions {
  const { core, workRoots, workGroups, designs, experts } = studio;
  const { sessions, histories } = work;
  const operations = designOperations(studio, {
    record: ({ projectId, threadId }, shown) =>
      sessions.recordPreview({ projectId, threadId, ...shown, kind: 'design' }),
    checkpoint: ({ projectId, threadId }, { directory, entry, label }) =>
      histories.checkpoint(projectId, threadId, { directory, entry, label }, 'design'),
  });
  const delegate = createDesignAssignmentExecutor({
    experts: ({ threadId }) => experts.effectiveFor(threadId),
    async run(request) {
      if (!planning) throw new Error('Assigned models cannot be asked: planning is not available');
      return (await planning.get()).assignmentRun.runDesignAssignment(request);
    },
  });

  const grouping = (projectId: string): string => designGroupBriefing(workGroups, projectId);

  /** Which folder the thread works in, then how to work. */
  const playbook = async (projectId: string, threadId: string): Promise<string> => {
    const [current, available, config] = await Promise.all([
      designs.forThreadViaWorker(threadId),
      experts.effectiveFor(threadId),
      core.storage.getConfig(),
    ]);
    const note = current
      ? `\nThe current ${current.kind} is in ${JSON.stringify(current.directory)}. Continue editing this folder. An individual save-path change affects only this folder. The project save root controls new work. Use the current recorded path rather than paths in older messages.\n`
      : '';
    const docs = designCapabilityDocs(
      prototypeCdnPolicyFromConfig(config),
      available,
      workRoots.currentWorkRoots(projectId),
    );
    return note + docs;
  };

  const tools = (projectId: string): OperationDescriptor[] => [
    ...operations.tools,
    authoredWorkCheckpointTool(),
    ...authoredWorkHistoryTools(),
    ...workGroupTools(),
    authoredWorkCritiqueTool(),
    ...designMotionTools(),
    generateMediaTool(workRoots.currentWorkRoots(projectId)),
    delegateTool(),
  ];

  /** Turns whose agent opened the session by itself. */
  const opened = new WeakSet<UtilityTurnState>();
  const openingFor = (turn: UtilityTurnState): string => {
    const { projectId, threadId, designSession } = turn.request;
    if (opened.has(turn)) return '';
    opened.add(turn);
    void sessions.rememberThreadKind(projectId, threadId, 'design');
    return isSessionOpen(designSession)
      ? ''
      : designSessionBriefing('activation', workRoots.currentWorkRoot('design', projectId), grouping(projectId));
  };

  const instructions: Record<AuthoredWorkKind, (session: AuthoredWorkSession) => Promise<string>> = {
    async design({ projectId, threadId, state }) {
      const root = workRoots.currentWorkRoot('design', projectId);
      if (state === 'continue') return designSessionContinuation(root, grouping(projectId));
      const briefing = designSessionBriefing('tag', root, grouping(projectId));
      return `${briefing}\n\n${await playbook(projectId, threadId)}`;
    },
    async video({ projectId, state }) {
      if (!studio.compositions.open)
        return state === 'start'
          ? 'The user asked for a film with @tdl-video. The video studio is not available, so say that plainly.'
          : '';
      const root = workRoots.currentWorkRoot('video', projectId);
      return state === 'continue' ? videoSessionContinuation(root) : videoSessionBriefing('tag', root);
    },
  };

  return {
    async instructionFor(session) {
      const { projectId, threadId, kind, state } = session;
      if (state === 'start') await sessions.rememberThreadKind(projectId, threadId, kind);
      return instructions[kind](session);
    },
    async describeDesign(turn) {
      const { projectId, threadId } = turn.request;
      const texts = [openingFor(turn), await playbook(projectId, threadId)];
      return { instructions: texts.filter(Boolean).join('\n\n'), tools: tools(projectId) };
    },
    async runDesign({ request: { projectId, threadId, harnessId } }, operation, input) {
      switch (operation) {
        case 'checkpoint':
          return histories.checkpoint(projectId, threadId, input, 'design');
        case 'history':
          return histories.historyCapability(projectId, threadId, input);
        case 'restore':
          return histories.restoreCapability(projectId, threadId, input);
        case 'groups':
        case 'organize-designs':
          return executeDesignGroupOperation(workGroups, projectId, operation, input, (board) =>
            core.broadcast('design:workGroupsChanged', board.projectId, board.kind, board.updatedAt),
          );
        case 'delegate':
          return delegate(operation, input, { projectId, threadId });
        default:
          return operations.run(operation, input, { projectId, threadId, harnessId });
      }
    },
  };
}
