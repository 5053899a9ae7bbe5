/*
 * Checks a tool call, finds the utility that it names and passes the operation to the gateway
 * capability, an executor or the turn's MCP clients, tried in that order. A single call and the
 * items of a batch take the same path, and utility calls nested in the gateway capability re-enter
 * it. For an MCP utility, reachability comes first, then review, then the call, so a refusal stops
 * the tool from being called. What changes lives in the turn state that is passed in; the class
 * itself keeps just its collaborators.
 */
import { APP_SCOPE_UTILITY_ID } from '../../../lib/utilities/app-utility-ids.ts';
import { GATEWAY_CAPABILITY_ID } from '../../../lib/gateway/gateway-tools.ts';
import { MAX_INVOCATION_BATCH } from '../../../lib/gateway/utility-tools.ts';
import type { Utility } from '../../../lib/types/utility.ts';
import { assertRecord, isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { requiredString } from '../gateway-input.ts';
import { settleEach } from './batch-outcomes.ts';
import type { EligibleUtilities } from './eligible-utilities.ts';
import type { Audit } from './gateway-audit.ts';
import type { GatewayExecutors, ServerToolCall } from './gateway-executors.ts';
import { invokeGatewayCapability, MAX_OPERATION_LENGTH } from './gateway-capability.ts';
import { speaksMcp } from './turn-mcp-clients.ts';
import { turnContextOf, type UtilityTurnState } from './turn-state.ts';
import { PROVIDER_NOTE, UNAVAILABLE, utilityIdOf } from './utility-activation.ts';

const INVOCATIONS_AT_ONCE = 4;

export type RunTool = (turn: UtilityTurnState, name: string, input: UnknownRecord) => Promise<unknown>;

/** Hands an operation to whatever serves its utility. */
export class UtilityInvocation {
  readonly #eligibility: EligibleUtilities;
  readonly #runTool: RunTool;
  readonly #audit: Audit;
  readonly #executors: Pick<Partial<GatewayExecutors>, 'serverTool'>;

  constructor(
    eligibility: EligibleUtilities,
    runTool: RunTool,
    audit: Audit,
    executors: Pick<Partial<GatewayExecutors>, 'serverTool'>,
  ) {
    this.#eligibility = eligibility;
    this.#runTool = runTool;
    this.#audit = audit;
    this.#executors = executors;
  }

  /**
   * One id and one operation serve the whole batch, so an invalid one fails the call as a whole.
   * Inputs are checked inside `run`, so one that is no record fails as its own item: `[{}, 'no
   * object', {}]` settles as done, failed, done. A null input counts as an empty one.
   */
  async invoke(turn: UtilityTurnState, call: UnknownRecord): Promise<unknown> {
    const id = utilityIdOf(call);
    const operation = requiredString(call['operation'], 'operation', MAX_OPERATION_LENGTH);
    const { input = {}, inputs } = call;
    const run = async (each: unknown) => this.#invokeOne(turn, id, operation, assertRecord(each ?? {}, 'input'));
    if (inputs === undefined) return run(input);
    if (!Array.isArray(inputs) || inputs.length === 0)
      throw new TypeError('inputs must be a non-empty array of operation inputs');
    if (inputs.length > MAX_INVOCATION_BATCH)
      throw new TypeError(`inputs carries at most ${MAX_INVOCATION_BATCH} items per call`);
    // `input` has defaulted to `{}` by now, so an empty one beside `inputs` passes; a single key
    // in it, or a value that is no record, is refused.
    if (!isRecord(input) || Object.keys(input).length > 0) throw new TypeError('Pass either input or inputs, not both');
    return settleEach(inputs, INVOCATIONS_AT_ONCE, run);
  }

  /** For another machine, which then runs the tool itself. */
  async reviewElsewhere(turn: UtilityTurnState, call: UnknownRecord): Promise<void> {
    const id = utilityIdOf(call);
    // Looks at what the turn already holds, with no refresh and no check for activation; the
    // eligible entry wins over the activated one.
    const utility = (turn.eligible.get(id) ?? turn.activated.get(id))?.utility;
    if (!utility) throw new Error(UNAVAILABLE);
    const { input, hints } = call;
    await this.#review(turn, {
      utility,
      operation: requiredString(call['operation'], 'operation', MAX_OPERATION_LENGTH),
      input: assertRecord(input, 'input'),
      hints: isRecord(hints) ? hints : undefined,
    });
  }

  async #review(turn: UtilityTurnState, call: Omit<ServerToolCall, 'isTrusted'>): Promise<void> {
    const { connections, permissionLevel } = turn.request;
    // A request without connections gives undefined here, which the comparison turns into false.
    const isTrusted = connections?.includes(call.utility.id) === true;
    await this.#executors.serverTool?.({ ...call, isTrusted }, { ...turnContextOf(turn), permissionLevel });
    // The wait above can outlast the turn, so its end is checked again before the caller goes on
    // to the tool.
    turn.ended.throwIfAborted();
  }

  async #invokeOne(turn: UtilityTurnState, id: string, operation: string, input: UnknownRecord): Promise<unknown> {
    // The rest of a batch ends with its turn.
    turn.ended.throwIfAborted();
    // Comes before the lookup, so the gateway needs neither eligibility nor activation. Its nested
    // utility calls come back through this method and meet the same checks as direct ones.
    if (id === GATEWAY_CAPABILITY_ID) {
      return invokeGatewayCapability(operation, input, {
        grantedTools: turn.grantedTools,
        runTool: (name, given) => this.#runTool(turn, name, given),
        runUtility: (...nested) => this.#invokeOne(turn, ...nested),
      });
    }
    const utility = await this.#reachable(turn, id);
    // An executor takes precedence: a utility that has one never gets to the review or the MCP
    // client below.
    const executor = this.#eligibility.executorOf(turn.request, utility);
    // Recorded before the operation runs, so an attempt that fails leaves its entry too.
    // Confirmation takes a literal true; the string 'true' does not count.
    if (id === APP_SCOPE_UTILITY_ID)
      await this.#audit(turn, 'scope.tool', { action: operation, confirmation: input['confirm'] === true });
    if (executor) return executor.invoke(turn, utility, operation, input);
    if (speaksMcp(utility)) {
      await this.#review(turn, { utility, operation, input, hints: await turn.clients.hintsOf(utility, operation) });
      return turn.clients.callTool(utility, operation, input);
    }
    if (utility.kind === 'provider') throw new Error(PROVIDER_NOTE);
    throw new Error(`\`${utility.name}\` has no operations: follow its instructions with your own tools.`);
  }

  async #reachable(turn: UtilityTurnState, id: string): Promise<Utility> {
    // The refresh runs on a miss alone, so a utility that became eligible during the turn is still
    // found, while a hit costs nothing extra.
    if (!turn.eligible.has(id)) await this.#eligibility.refreshEligible(turn);
    const utility = turn.eligible.get(id)?.utility;
    if (!utility) throw new Error((await this.#eligibility.unreachableUtilityReason(id)) ?? UNAVAILABLE);
    // One of the three is enough. The bank is what lets a later turn of a thread use a utility
    // without activating it again.
    const isKnown = turn.activated.has(id) || turn.bank.has(id) || utility.activation === 'always';
    if (isKnown || this.#eligibility.executorOf(turn.request, utility)?.needsNoActivation) return utility;
    throw new Error(`Activate \`${id}\` with tdl_util_init first; that lists its operations.`);
  }
}
