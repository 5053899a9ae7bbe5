/*
 * Answers a model's request to activate a utility, or to read its description again, with what it
 * needs to call that utility. Activation refreshes what the turn is eligible for and describes the
 * utility in full once; a repeat gets a short note unless it is forced. A docs lookup skips the
 * refresh and always describes. Both end in the same step, which marks the utility active in the
 * turn, registers it with the thread's bank, obtains the capability and writes the audit entry.
 */
import { gatewayPerItemInstruction } from '../../../lib/agent-behavior.ts';
import { GATEWAY_CAPABILITY_ID, GATEWAY_DISCOVERY_INSTRUCTION } from '../../../lib/gateway/gateway-tools.ts';
import { MAX_ACTIVATION_BATCH, MAX_UTILITY_ID_LENGTH } from '../../../lib/gateway/utility-tools.ts';
import type { ResolvedUtility, Utility } from '../../../lib/types/utility.ts';
import { assertRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { requiredString } from '../gateway-input.ts';
import { settleEach } from './batch-outcomes.ts';
import type { EligibleUtilities } from './eligible-utilities.ts';
import type { Audit } from './gateway-audit.ts';
import type { UtilityCapability } from './gateway-executors.ts';
import { mcpCatalogPayload } from './mcp-catalog.ts';
import type { ThreadBanks } from './thread-bank.ts';
import { speaksMcp } from './turn-mcp-clients.ts';
import type { UtilityTurnState } from './turn-state.ts';

export const UNAVAILABLE = 'Utility is unavailable in this project, thread, or harness';
export const PROVIDER_NOTE =
  'Provider activation changes launch configuration and cannot safely mutate a running turn.';
/**
 * Takes the place of the capability when an active utility is activated again, and names the two
 * ways to get the full description back.
 */
const ALREADY_ACTIVE =
  'Already active in this turn. Its capability description was returned by the earlier activation and is unchanged; invoke it directly. If compaction dropped that description from context, re-list it with tdl_util_docs_lookup (or re-activate with input {"force": true}).';
const BANKED_BUT_UNAVAILABLE =
  'This banked utility is not available to the current turn (disabled, out of scope, or filtered); ask the user to re-enable it in Utilities';
const ACTIVATIONS_AT_ONCE = 2;

/**
 * The gateway's own id is answered with this constant, without an eligibility check, a bank entry
 * or an audit entry.
 */
const GATEWAY_CAPABILITY = {
  id: GATEWAY_CAPABILITY_ID,
  instructions: GATEWAY_DISCOVERY_INSTRUCTION,
  operations: ['catalog', 'call', 'batch'],
};

export const utilityIdOf = (input: UnknownRecord): string =>
  requiredString(input['utility_id'], 'utility_id', MAX_UTILITY_ID_LENGTH);

/**
 * The fields of a utility that go back to the model; its config and credentials stay out of the
 * answer.
 */
export const summaryOf = ({ id, name, kind }: Utility) => ({ id, name, kind });

/** Tells a model what it needs in order to call a utility. */
export class UtilityActivation {
  readonly #eligibility: EligibleUtilities;
  readonly #banks: ThreadBanks;
  readonly #audit: Audit;

  constructor(eligibility: EligibleUtilities, banks: ThreadBanks, audit: Audit) {
    this.#eligibility = eligibility;
    this.#banks = banks;
    this.#audit = audit;
  }

  /**
   * Takes either one `utility_id` or a batch in `inputs`. Only an undefined `inputs` means the
   * single form: null is refused as a malformed batch.
   */
  async activate(turn: UtilityTurnState, input: UnknownRecord): Promise<unknown> {
    const { inputs, utility_id: beside = '' } = input;
    if (inputs === undefined) return this.#activateOne(turn, input);
    if (!Array.isArray(inputs) || inputs.length === 0)
      throw new TypeError('inputs must be a non-empty array of {utility_id} entries');
    if (inputs.length > MAX_ACTIVATION_BATCH)
      throw new TypeError(`inputs carries at most ${MAX_ACTIVATION_BATCH} entries per call`);
    // An empty `utility_id` beside a batch passes like an absent one, while `a` beside a batch is
    // refused.
    if (beside !== '') throw new TypeError('Pass either utility_id or inputs, not both');
    // Entries take the same path as a single activation, so each may carry its own `force`.
    return settleEach(inputs, ACTIVATIONS_AT_ONCE, (entry) =>
      this.#activateOne(turn, assertRecord(entry, 'Each inputs entry')),
    );
  }

  /** The whole capability again, for a model that lost it in a compaction. */
  async docsLookup(turn: UtilityTurnState, input: UnknownRecord): Promise<unknown> {
    const id = utilityIdOf(input);
    if (id === GATEWAY_CAPABILITY_ID) return GATEWAY_CAPABILITY;
    // The activated map comes first, so a utility that has since left the eligible ones can still
    // be described.
    const resolved = turn.activated.get(id) ?? turn.eligible.get(id);
    // The bank tells a utility that the thread once used from one it does not know, and only the
    // first is worth asking the user about.
    if (!resolved) throw new Error(turn.bank.has(id) ? BANKED_BUT_UNAVAILABLE : UNAVAILABLE);
    // This also marks the utility active, so a lookup of one that is merely eligible counts as its
    // activation.
    return this.#describe(turn, resolved, 'utility.docs_looked_up');
  }

  async #activateOne(turn: UtilityTurnState, input: UnknownRecord): Promise<unknown> {
    const id = utilityIdOf(input);
    if (id === GATEWAY_CAPABILITY_ID) return GATEWAY_CAPABILITY;
    // Must come before the map is read, since the refresh may change what the turn can reach.
    await this.#eligibility.refreshEligible(turn);
    const resolved = turn.eligible.get(id);
    if (!resolved) throw new Error(UNAVAILABLE);
    // With `force`, an active utility is described anew and its entry in the turn is replaced by
    // the refreshed one.
    if (!turn.activated.has(id) || input['force'] === true) return this.#describe(turn, resolved, 'utility.activated');
    const { utility } = resolved;
    await this.#audit(turn, 'utility.activated', { utilityId: id, kind: utility.kind, alreadyActive: true });
    return { utility: summaryOf(utility), capability: { note: ALREADY_ACTIVE } };
  }

  async #describe(turn: UtilityTurnState, resolved: ResolvedUtility, action: string): Promise<unknown> {
    const { utility } = resolved;
    // Read before the mark is set, since a failure below may undo only a mark that this call made:
    // a failed forced repeat leaves the utility active.
    const wasActive = turn.activated.has(utility.id);
    turn.activated.set(utility.id, resolved);
    await this.#banks.registerThreadBankEntry(turn, utility);
    const capability = await this.#capabilityFor(turn, utility).catch((error: unknown) => {
      // The next activation must not claim that this one described it.
      if (!wasActive) turn.activated.delete(utility.id);
      throw error;
    });
    // Reached only with a capability in hand, so a failed description writes no entry here.
    await this.#audit(turn, action, { utilityId: utility.id, kind: utility.kind });
    return { utility: summaryOf(utility), capability };
  }

  /**
   * Sources are tried in order: the utility's executor, a skill's own instructions, the tool list
   * of an MCP server, and a note for any other kind.
   */
  async #capabilityFor(turn: UtilityTurnState, utility: Utility): Promise<UtilityCapability> {
    const served = await this.#eligibility.executorOf(turn.request, utility)?.capability?.(turn, utility);
    // The executor's fields are spread last and win, even when undefined. A turn skill whose
    // instructions were already read uses this: its `instructions: undefined` blanks the
    // configured text and leaves the tools.
    if (utility.kind === 'skill') return { instructions: utility.config.instructions, ...served };
    if (served) return served;
    if (!speaksMcp(utility)) return { note: PROVIDER_NOTE };
    // This may start the server or wait for a sign-in. The turn keeps the connection, so later
    // calls can use it.
    const client = await turn.clients.ensureMcpClient(utility);
    const note = gatewayPerItemInstruction(turn.request.nativeCapabilities.includes('codeMode'));
    return { tools: mcpCatalogPayload(await client.listTools()), note };
  }
}
