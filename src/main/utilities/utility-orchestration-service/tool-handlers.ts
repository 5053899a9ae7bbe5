/*
 * Builds the table that maps each tool name to the handler which answers it for a running turn.
 * Tools backed by an executor go through a shared wrapper, which looks the executor up at call
 * time and rejects with a readable sentence when it is gone; search, activation, invocation and
 * management are called directly. Executors receive a small context copied from the turn instead
 * of the turn state. One piece of state is shared between handlers: reading the orchestration
 * targets marks the turn, and hiring an assistant needs that mark.
 */
import { MAX_PROCESS_COMMAND_LENGTH, MAX_PROCESS_LABEL_LENGTH } from '../../../lib/gateway/utility-tools.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, textOf } from '../../../lib/wire-readers.ts';
import { optionalString } from '../gateway-input.ts';
import type {
  EngineeringOperation,
  GatewayExecutors,
  OrchestrationOperation,
  OrvoOperation,
  ProcessAction,
  ToolContext,
} from './gateway-executors.ts';
import { secretAnswer } from './secret-answer.ts';
import { turnContextOf, type UtilityTurnState } from './turn-state.ts';
import type { UtilityActivation } from './utility-activation.ts';
import type { UtilityInvocation } from './utility-invocation.ts';
import type { UtilityManagement } from './utility-management.ts';

const MAX_CWD_LENGTH = 1_024;
/**
 * Names the tool to call first, so that the agent can recover from the refusal within the same
 * turn.
 */
const HIRE_TOO_EARLY =
  'Read tdl_orchestrate_targets on this turn first and check whether one of the existing assistants can take the work. Only hire when none of them fits.';

type Slot = keyof GatewayExecutors;

/** For an executor that was taken away while a turn ran. */
const UNAVAILABLE = {
  secretRequest: 'Secret collection is unavailable in this deployment',
  agentProcess: 'The app process tools are unavailable in this session: it has no chat engine to own a process.',
  utilitySuggestion: 'Utility suggestions are unavailable in this deployment',
  diagnostics: 'App diagnostics are unavailable in this deployment',
  appControl: 'App control is unavailable in this deployment',
  orchestration: 'Orchestration is unavailable in this deployment',
  orvo: 'The orchestrator is unavailable in this deployment',
  engineering: 'Engineering artifact tools are unavailable in this deployment',
  pawn: 'Pawn agents are unavailable in this deployment',
  simulation: 'Device mirroring is unavailable in this deployment',
} satisfies Partial<Record<Slot, string>>;

type Run = (turn: UtilityTurnState, input: UnknownRecord) => Promise<unknown>;

/**
 * One entry of the table. Handlers made by `through` carry a slot; those for finding, activating,
 * using, looking up and managing utilities have none.
 */
export interface ToolHandler {
  /** The executor without which the tool is not offered. */
  slot?: Slot;
  run: Run;
}

/**
 * What the handlers work with. `executors` is partial, and its slots are read at each call.
 */
export interface ToolServices {
  executors: Partial<GatewayExecutors>;
  search: Run;
  activation: UtilityActivation;
  invocation: UtilityInvocation;
  management: UtilityManagement;
  /** Nothing is asked of an absent id. */
  assertInstalled(utilityId: string | undefined): Promise<void>;
  /** Every running turn connects to these anew; the turn that changed them has done so afterwards. */
  credentialsChanged(turn: UtilityTurnState, utilityIds: readonly string[]): Promise<void>;
}

/** By tool name. */
export function createToolHandlers(services: ToolServices): ReadonlyMap<string, ToolHandler> {
  // This keeps a reference to the executors object, not a copy: a slot that is set or cleared on
  // it later takes effect at the next call, while a replaced object would go unnoticed.
  const { executors, activation, invocation, management } = services;
  // Turns that have asked for the targets. Membership goes by object identity, so calls of one
  // turn must pass the same state object; the weak set lets the entry go together with the turn.
  const hasReadTargets = new WeakSet<UtilityTurnState>();

  // Ties a handler to its slot. The type parameter gives `run` the executor type of that slot, and
  // admits only slots that have a sentence in `UNAVAILABLE`.
  const through = <Name extends keyof typeof UNAVAILABLE>(
    slot: Name,
    run: (executor: GatewayExecutors[Name], input: UnknownRecord, turn: UtilityTurnState) => Promise<unknown>,
  ): ToolHandler => ({
    slot,
    run: async (turn, input) => {
      // Looked up at each call and not when the table is built, because the executor may have gone
      // since the tool was offered.
      const executor: GatewayExecutors[Name] | undefined = executors[slot];
      if (!executor) throw new Error(UNAVAILABLE[slot]);
      return run(executor, input, turn);
    },
  });
  const tool = (slot: 'diagnostics' | 'pawn' | 'simulation') =>
    through(slot, (run, input, turn) => run(input, contextOf(turn)));
  // The tool fixes the action, and the executor sees only the input that `processInput` rebuilds.
  // A refusal there rejects the call before the executor runs.
  const process = (action: ProcessAction) =>
    through('agentProcess', (run, input, turn) => run(action, processInput(action, input), contextOf(turn)));
  const engineering = (operation: EngineeringOperation | 'audit') =>
    through('engineering', (run, input, turn) => run(operation, input, contextOf(turn)));
  // This executor is an object with two methods, not a function, so it is called through the
  // object and keeps its `this`.
  const appControl = (operation: 'catalog' | 'call') =>
    through('appControl', (executor, input, turn) => executor[operation](input, contextOf(turn)));
  const orchestrate = (operation: OrchestrationOperation) =>
    through('orchestration', (run, input, turn) => {
      // The mark is set as the request goes out, and only this operation sets it; a status or
      // dispatch call does not.
      if (operation === 'targets') hasReadTargets.add(turn);
      return run(operation, input, contextOf(turn));
    });
  const orvo = (operation: OrvoOperation) =>
    through('orvo', (run, input, turn) => {
      // The mark counts for one turn: targets read in turn A do not allow a hire in turn B. The
      // other operations pass without it.
      if (operation === 'create-assistant' && !hasReadTargets.has(turn)) throw new Error(HIRE_TOO_EARLY);
      return run(operation, input, contextOf(turn));
    });

  return new Map<string, ToolHandler>(
    Object.entries({
      tdl_util_find: { run: services.search },
      tdl_util_init: { run: (turn, input) => activation.activate(turn, input) },
      tdl_util_use: { run: (turn, input) => invocation.invoke(turn, input) },
      tdl_util_docs_lookup: { run: (turn, input) => activation.docsLookup(turn, input) },
      tdl_util_manage: {
        // The server command is handed over as a callback and not through a slot, so managing
        // works without that executor; the callback then resolves to undefined.
        run: (turn, input) =>
          management.manage(turn, input, async (command) => executors.serverCommand?.(command, contextOf(turn))),
      },
      tdl_util_suggest: through('utilitySuggestion', (ask, input, turn) => management.suggestUtility(turn, input, ask)),
      tdl_util_diagnose: tool('diagnostics'),
      tdl_process_list: process('list'),
      tdl_process_start: process('start'),
      tdl_process_stop: process('stop'),
      tdl_ask_secret: through('secretRequest', async (ask, input, turn) => {
        // The person would find out with the value typed, and could not save it.
        for (const secret of (listOf(input, 'secrets') ?? []).filter(isRecord))
          await services.assertInstalled(textOf(secret, 'utility_id')?.trim());
        // Reached only when each named utility passed the check above; the first that fails
        // rejects the call before anyone is asked.
        const resolution = await ask(input, turnContextOf(turn));
        // Secrets bound to no utility drop out: bound ids of `a`, undefined and `b` give `['a',
        // 'b']`.
        const bound = resolution.secrets.flatMap(({ boundUtilityId }) => boundUtilityId ?? []);
        // Awaited before the answer, so that the agent does not go on until the change of
        // credentials has been handled.
        await services.credentialsChanged(turn, bound);
        // Only a literal true counts; the string "true" is taken as false.
        return secretAnswer(resolution, input['apply_environment'] === true);
      }),
      tdl_orchestrate_targets: orchestrate('targets'),
      tdl_orchestrate_dispatch: orchestrate('dispatch'),
      tdl_orchestrate_status: orchestrate('status'),
      tdl_orchestrate_continue: orchestrate('continue'),
      tdl_orchestrate_answer: orchestrate('answer'),
      tdl_user_name: orvo('user-name'),
      tdl_reply_in_chat: orvo('reply-in-chat'),
      tdl_create_assistant: orvo('create-assistant'),
      tdl_answer_teammate: orvo('answer-teammate'),
      tdl_app_catalog: appControl('catalog'),
      tdl_app_call: appControl('call'),
      tdl_create_brainstorm: engineering('brainstorm'),
      tdl_create_prd: engineering('prd'),
      tdl_create_spec: engineering('spec'),
      tdl_create_assignment: engineering('assignment'),
      tdl_create_achievement: engineering('achievement'),
      request_audit: engineering('audit'),
      tdl_pawn_agent: tool('pawn'),
      ext_simulation: tool('simulation'),
    } satisfies Record<string, ToolHandler>),
  );
}

/**
 * Adds the permission level to the copied fields. Grants, callbacks and the rest of the request
 * stay behind, so an executor that needs more must have it added here.
 */
function contextOf(turn: UtilityTurnState): ToolContext {
  return { ...turnContextOf(turn), permissionLevel: turn.request.permissionLevel };
}

/**
 * Rebuilds the input from known keys for each action, so that anything else the agent sent is
 * dropped.
 */
function processInput(action: ProcessAction, input: UnknownRecord): UnknownRecord {
  if (action === 'list') return {};
  // The pid may come out undefined when none valid was named; this function does not refuse that.
  if (action === 'stop') return { pid: operationPid(input), force: input['force'] === true };
  const command = optionalString(input['command'], MAX_PROCESS_COMMAND_LENGTH);
  if (command === '') throw new TypeError('command must be a non-empty shell command');
  const cwd = optionalString(input['cwd'], MAX_CWD_LENGTH);
  const label = optionalString(input['label'], MAX_PROCESS_LABEL_LENGTH);
  // An empty folder or label is left out instead of passed on: command `npm test` with cwd '' and
  // label `web` becomes `{ command: 'npm test', label: 'web' }`.
  return { command, ...(cwd && { cwd }), ...(label && { label }) };
}

/** The process that an operation names, at its top or in its `target`. */
export function operationPid({ pid, target }: UnknownRecord): number | undefined {
  // The first positive integer wins, the top before the target: `{ pid: 0, target: { pid: 42 } }`
  // gives 42. The string '42' does not count, and without a match the result is undefined.
  return [pid, isRecord(target) && target['pid']].find(
    (each): each is number => typeof each === 'number' && Number.isInteger(each) && each > 0,
  );
}
