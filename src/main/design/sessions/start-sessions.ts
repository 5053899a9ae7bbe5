/*
 * Connects the design and video capabilities to the services that carry them out. It settles what
 * an agent is told, through `instructionFor` for a session that the thread holds and through the
 * describe methods for an activation, and what an operation does once it is called. The texts join
 * a briefing or continuation with a playbook; the operations are found by name, with one map per
 * kind for what designs and films share. Between calls it keeps those maps and two weak sets of
 * turns that already had their opening.
 */
import { designCapabilityDocs } from '../../../lib/capability-docs/design.ts';
import { videoCapabilityDocs } from '../../../lib/capability-docs/video.ts';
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
import { groupOwnerOf } from '../groups/group-owner.ts';
import { DESIGN_OPERATION_TOOLS, designOperations } from '../preview/design-operations.ts';
import type { DesignOperationContext } from '../preview/operation-context.ts';
import type { ReviewSubject } from '../review/design-review-service.ts';
import type { WorkOwner } from '../roots/work-places.ts';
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

/**
 * Project and thread come in with the turn or the session, so a single instance can serve all
 * threads of the studio.
 */
export interface Sessions {
  /** What a turn is told of the session that its thread holds. */
  instructionFor(session: AuthoredWorkSession): Promise<string>;
  /** What an activation of `tdl:design` answers. */
  describeDesign(turn: UtilityTurnState): Promise<UtilityCapability>;
  /**
   * Accepts any name: group operations and shared ones are handled here, and every other name goes
   * on to `operations.run`.
   */
  runDesign(turn: UtilityTurnState, operation: string, input: UnknownRecord): Promise<unknown>;
  /** The same for films, with what both capabilities can do alike. The video studio adds what only films need. */
  describeVideo(turn: UtilityTurnState): Promise<Required<Pick<UtilityCapability, 'instructions' | 'tools'>>>;
  /** Undefined for an operation that is not among those tools. */
  videoOperation(operation: string): SharedOperation | undefined;
  /**
   * The subject is added under `video` to the same review service that the shared `critique` calls
   * for both kinds.
   */
  reviewFilmsAs(subject: ReviewSubject): void;
}

/**
 * The kind is already bound in when such a function is taken from a map, so the caller passes turn
 * and input alone.
 */
export type SharedOperation = (turn: UtilityTurnState, input: UnknownRecord) => Promise<unknown>;

/** What agents are told and may do while they design or film. */
export function startSessions(studio: Studio, work: Work, planning: FirstUse<StartedPlanning> | undefined): Sessions {
  const { core, workRoots, workGroups, designs, experts } = studio;
  const { sessions, histories } = work;
  // The callbacks lend these operations the sessions and histories of `work`, and each of them
  // fixes the kind to `design`.
  const operations = designOperations(studio, {
    place: (context, directory) => sessions.place(context, 'design', directory),
    // `kind` stands after the spread, so it stays `design` whatever `shown` contains.
    record: ({ projectId, threadId }, shown) =>
      sessions.recordPreview({ projectId, threadId, ...shown, kind: 'design' }),
    checkpoint: ({ projectId, threadId }, { directory, entry, label }) =>
      histories.checkpoint(projectId, threadId, { directory, entry, label }, 'design'),
  });
  const delegate = createDesignAssignmentExecutor({
    experts: ({ threadId }) => experts.effectiveFor(threadId),
    async run(request) {
      // Checked when a request runs and not at the start, so a studio without planning still
      // starts and just the delegation fails.
      if (!planning) throw new Error('Assigned models cannot be asked: planning is not available');
      return (await planning.get()).assignmentRun.runDesignAssignment(request);
    },
  });

  // The owner follows from the project and the root that the thread works under, so it is worked
  // out for each call. The briefing and `runDesign` both come through here and therefore mean the
  // same groups.
  const groupOwner = async (owner: WorkOwner): Promise<string> =>
    groupOwnerOf(workGroups, owner.projectId, await studio.places.authoredWorkRoot(owner));
  const grouping = async (owner: WorkOwner): Promise<string> =>
    designGroupBriefing(workGroups, await groupOwner(owner));

  /** Which folder the thread works in, then how to work. */
  const playbook = async (kind: AuthoredWorkKind, projectId: string, threadId: string): Promise<string> => {
    // None of the three needs the result of another, so they run together. If one rejects, there
    // is no playbook.
    const [current, available, config] = await Promise.all([
      designs.forThreadViaWorker(threadId),
      experts.effectiveFor(threadId),
      core.storage.getConfig(),
    ]);
    // A thread without a recorded folder gets no note. The word in it comes from `current.kind`
    // and not from the kind asked for, so the playbook for films can point to a design folder.
    // `JSON.stringify` puts the path in quotes, which keeps one with spaces in one piece.
    const note = current
      ? `\nThe current ${current.kind} is in ${JSON.stringify(current.directory)}. Continue editing this folder. An individual save-path change affects only this folder. The project save root controls new work. Use the current recorded path rather than paths in older messages.\n`
      : '';
    const roots = workRoots.currentWorkRoots(projectId);
    // The configuration matters for designs alone, whose docs depend on the CDN policy read from
    // it.
    const docs =
      kind === 'video'
        ? videoCapabilityDocs(available, roots)
        : designCapabilityDocs(prototypeCdnPolicyFromConfig(config), available, roots);
    return note + docs;
  };

  /** What designs and films have in common. */
  const sharedOperations = (kind: AuthoredWorkKind): ReadonlyMap<string, SharedOperation> =>
    new Map<string, SharedOperation>([
      [
        'checkpoint',
        ({ request: { projectId, threadId } }, input) => histories.checkpoint(projectId, threadId, input, kind),
      ],
      [
        'history',
        ({ request: { projectId, threadId } }, input) => histories.historyCapability(projectId, threadId, input),
      ],
      [
        'restore',
        ({ request: { projectId, threadId } }, input) => histories.restoreCapability(projectId, threadId, input),
      ],
      ['delegate', ({ request }, input) => delegate('delegate', input, contextOf(request))],
      ['critique', ({ request }, input) => operations.review.critique(input, contextOf(request), kind)],
      ['generate', ({ request }, input) => operations.media.generate(input, contextOf(request))],
      ['save-media', ({ request }, input) => operations.media.saveMedia(input, contextOf(request), kind)],
    ]);
  // Built once, with the kind bound in. That makes a difference for `checkpoint`, `critique` and
  // `save-media`; the other entries act alike in both maps.
  const shared = { design: sharedOperations('design'), video: sharedOperations('video') };
  // A name offered here has to be a key of the shared maps. Otherwise `videoOperation` gives
  // undefined for it, and `runDesign` hands it to `operations.run`.
  const sharedTools = (kind: AuthoredWorkKind, projectId: string): OperationDescriptor[] => [
    authoredWorkCheckpointTool(),
    ...authoredWorkHistoryTools(),
    authoredWorkCritiqueTool(kind),
    generateMediaTool(workRoots.currentWorkRoots(projectId)),
    delegateTool(),
  ];

  /** Turns whose agent opened the session by itself. */
  const opened: Record<AuthoredWorkKind, WeakSet<UtilityTurnState>> = { design: new WeakSet(), video: new WeakSet() };
  // Gives the opening at most once per turn and kind. An empty string means that the turn had it
  // already or that the session is open.
  const openingFor = async (kind: AuthoredWorkKind, turn: UtilityTurnState): Promise<string> => {
    const { projectId, threadId, designSession, videoSession } = turn.request;
    if (opened[kind].has(turn)) return '';
    // Marked before the first `await`, so a second activation in the same turn finds the mark even
    // while the first still waits for the groups. Being weak, the set keeps no finished turn in
    // memory.
    opened[kind].add(turn);
    const root = workRoots.currentWorkRoot(kind, projectId);
    // A film may be a clip that is watched once. Its first preview tells.
    if (kind === 'video') return isSessionOpen(videoSession) ? '' : videoSessionBriefing('activation', root);
    // Not awaited, since the text does not depend on it. It stands before the check for an open
    // session, so the kind is remembered in that case too.
    void sessions.rememberThreadKind(projectId, threadId, 'design');
    if (isSessionOpen(designSession)) return '';
    return designSessionBriefing('activation', root, await grouping({ projectId, threadId }));
  };
  const describe = async (kind: AuthoredWorkKind, turn: UtilityTurnState): Promise<string> => {
    const { projectId, threadId } = turn.request;
    // An empty opening is filtered out, so no separator is left in front of the playbook.
    return [await openingFor(kind, turn), await playbook(kind, projectId, threadId)].filter(Boolean).join('\n\n');
  };

  const instructions: Record<AuthoredWorkKind, (session: AuthoredWorkSession) => Promise<string>> = {
    async design({ projectId, threadId, state }) {
      const root = workRoots.currentWorkRoot('design', projectId);
      // A continued session gets the short text without the playbook; any other state gets the
      // briefing and the playbook.
      if (state === 'continue') return designSessionContinuation(root, await grouping({ projectId, threadId }));
      const briefing = designSessionBriefing('tag', root, await grouping({ projectId, threadId }));
      return `${briefing}\n\n${await playbook('design', projectId, threadId)}`;
    },
    async video({ projectId, threadId, state }) {
      // Read on each call, because `startStudio` begins with an empty `compositions` object that
      // is filled later. While it is empty, a session that starts gets one sentence to pass on and
      // any other state gets nothing.
      if (!studio.compositions.open)
        return state === 'start'
          ? 'The user asked for a film with @tdl-video. The video studio is not available, so say that plainly.'
          : '';
      const root = workRoots.currentWorkRoot('video', projectId);
      if (state === 'continue') return videoSessionContinuation(root);
      return `${videoSessionBriefing('tag', root)}\n\n${await playbook('video', projectId, threadId)}`;
    },
  };

  return {
    async instructionFor(session) {
      const { projectId, threadId, kind, state } = session;
      // Awaited, so the kind is stored before the text is made, and a failure to store it rejects
      // the call.
      if (state === 'start') await sessions.rememberThreadKind(projectId, threadId, kind);
      return instructions[kind](session);
    },
    async describeDesign(turn) {
      const tools = [
        ...operations.tools,
        ...sharedTools('design', turn.request.projectId),
        ...workGroupTools(),
        ...designMotionTools(),
      ];
      return { instructions: await describe('design', turn), tools };
    },
    async runDesign(turn, operation, input) {
      const { request } = turn;
      // These two need the owner of the groups and a way to announce a change, so they are taken
      // out before the maps. The callback broadcasts which board was touched, with its time of
      // update.
      if (operation === 'groups' || operation === 'organize-designs')
        return executeDesignGroupOperation(workGroups, await groupOwner(request), operation, input, (board) =>
          core.broadcast('design:workGroupsChanged', request.projectId, board.kind, board.updatedAt),
        );
      // The shared map comes first, so `critique` runs with its kind bound to `design`. A name
      // that is not in it, such as `motion-read`, falls through to `operations.run`.
      const run = shared.design.get(operation);
      return run ? run(turn, input) : operations.run(operation, input, contextOf(request));
    },
    async describeVideo(turn) {
      // The one design operation that films get as well. Its descriptor is picked from the design
      // list, so that its text exists once; the film's own handler for it is in `shared.video`.
      const saveMedia = DESIGN_OPERATION_TOOLS.filter(({ name }) => name === 'save-media');
      const tools = [...sharedTools('video', turn.request.projectId), ...saveMedia];
      return { instructions: await describe('video', turn), tools };
    },
    videoOperation: (operation) => shared.video.get(operation),
    reviewFilmsAs: (subject) => operations.review.addSubject('video', subject),
  };
}

/**
 * Passes on three ids and leaves the rest of the request behind, so the operations cannot come to
 * depend on its session fields.
 */
function contextOf({ projectId, threadId, harnessId }: UtilityTurnState['request']): DesignOperationContext {
  return { projectId, threadId, harnessId };
}
