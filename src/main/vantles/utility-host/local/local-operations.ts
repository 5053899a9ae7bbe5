import { errorText } from '../../../../lib/error-text.ts';
import {
  MAX_ACTIVATION_BATCH,
  MAX_INVOCATION_BATCH,
  MAX_UTILITY_ID_LENGTH,
} from '../../../../lib/gateway/utility-tools.ts';
import { assertRecord, isRecord, type UnknownRecord } from '../../../../lib/validation.ts';
import { Logger } from '../../../base/logger.ts';
import { optionalKinds, optionalNumber, optionalString, requiredString } from '../../../utilities/gateway-input.ts';
import type { McpClient } from '../../../utilities/mcp/mcp-client.ts';
import { mcpOAuthChallengeHeader } from '../../../utilities/mcp/mcp-failures.ts';
import { searchAnswer } from '../../../utilities/search-answer.ts';
import { settleEach } from '../../../utilities/utility-orchestration-service/batch-outcomes.ts';
import { mcpCatalogPayload } from '../../../utilities/utility-orchestration-service/mcp-catalog.ts';
import type { LocalTurn, LocalUtility } from './local-turn.ts';

// The app's utility tools as this machine answers them, with the app's own words and bounds, so that an agent meets one
// contract wherever its call is answered.

/** The answer of a call that only the app can carry out. */
export const FORWARD = Symbol('forward');
type Operation = (turn: LocalTurn, input: UnknownRecord) => Promise<unknown>;

const MAX_QUERY_LENGTH = 500;
const MAX_OPERATION_LENGTH = 256;
const DEFAULT_RESULTS = 8;
const MAX_RESULTS = 20;
const ACTIVATIONS_AT_ONCE = 2;
const INVOCATIONS_AT_ONCE = 4;
const FALLBACK_MESSAGE =
  'No direct match was found in the capabilities this turn carries. Review these candidates against the task intent, then activate a relevant result or refine the search. If none of them fits, the capability is not available on this Vantle: say so plainly rather than guessing at an id.';

export const searchVantleUtilities: Operation = async (turn, input) => {
  const query = optionalString(input['query'], MAX_QUERY_LENGTH);
  const kinds = optionalKinds(input['kinds']);
  const limit = Math.min(MAX_RESULTS, Math.max(1, optionalNumber(input['limit']) ?? DEFAULT_RESULTS));
  // Models fill an optional list with an empty one, and mean no filter by it.
  const wanted = [...turn.utilities.values()]
    .map(({ resolved }) => resolved)
    .filter(({ utility }) => !kinds?.size || kinds.has(utility.kind));
  const listed =
    query === ''
      ? wanted.map((resolved) => ({ utility: resolved.utility, lexical: 0 }))
      : turn.ranking.rank(wanted, query, await turn.projectTerms());
  const answer = searchAnswer(listed, {
    query,
    limit,
    stateOf: (id) => ({ active: turn.utilities.get(id)?.isActive === true }),
    message: FALLBACK_MESSAGE,
  });
  // The app knows utilities that this machine was not told of.
  return turn.hasRelay && answer.matchType !== 'direct' ? FORWARD : answer;
};

export const activateVantleUtility: Operation = async (turn, input) => {
  const { inputs, utility_id: beside = '' } = input;
  if (inputs === undefined) return activateOne(turn, input);
  if (!Array.isArray(inputs) || inputs.length === 0)
    throw new TypeError('inputs must be a non-empty array of {utility_id} entries');
  if (inputs.length > MAX_ACTIVATION_BATCH)
    throw new TypeError(`inputs carries at most ${MAX_ACTIVATION_BATCH} entries per call`);
  if (beside !== '') throw new TypeError('Pass either utility_id or inputs, not both');
  const answer = await settleEach(inputs, ACTIVATIONS_AT_ONCE, (entry) =>
    activateOne(turn, isRecord(entry) ? entry : {}),
  );
  // A batch has one answer, and to describe a utility twice changes nothing.
  return answer.results.some((outcome) => outcome.ok && outcome.result === FORWARD) ? FORWARD : answer;
};

/** The whole description again, for a model that lost it. */
export const lookupVantleUtilityDocs: Operation = async (turn, input) => {
  const local = turn.utilities.get(utilityIdOf(input));
  return local ? describe(turn, local) : FORWARD;
};

export const invokeVantleUtility: Operation = async (turn, call) => {
  const id = utilityIdOf(call);
  const operation = requiredString(call['operation'], 'operation', MAX_OPERATION_LENGTH);
  const { input = {}, inputs } = call;
  if (inputs !== undefined) {
    if (!Array.isArray(inputs) || inputs.length === 0)
      throw new TypeError('inputs must be a non-empty array of operation inputs');
    if (inputs.length > MAX_INVOCATION_BATCH)
      throw new TypeError(`inputs carries at most ${MAX_INVOCATION_BATCH} items per call`);
    if (!isRecord(input) || Object.keys(input).length > 0) throw new TypeError('Pass either input or inputs, not both');
  }
  const local = turn.utilities.get(id);
  if (!local) return FORWARD;
  if (!local.isActive)
    throw new Error(`Activate this utility before invoking it: \`${id}\` has not been activated in this turn.`);
  const { server } = local.utility;
  if (!server) return skillAnswer(local, operation);

  // Only while nothing was sent to the server may the app take over: it would do everything again.
  if ((await openServer(turn, local)) === undefined) return FORWARD;
  const run = async (each: unknown): Promise<unknown> => {
    const given = assertRecord(each ?? {}, 'input');
    await turn.review(await turn.clients.open(server), id, operation, given);
    return (await turn.clients.open(server)).callTool(operation, given);
  };
  if (Array.isArray(inputs)) return settleEach(inputs, INVOCATIONS_AT_ONCE, run);
  return run(input).catch((error: unknown) => {
    // The server did nothing but ask for a sign-in, which the user can do in the app.
    if (mcpOAuthChallengeHeader(error) === null) throw error;
    return giveToApp(local, error);
  });
};

async function activateOne(turn: LocalTurn, input: UnknownRecord): Promise<unknown> {
  const id = utilityIdOf(input);
  const local = turn.utilities.get(id);
  if (!local) return FORWARD;
  if (!local.isDescribed || input['force'] === true) return describe(turn, local);
  const note = `\`${id}\` is already active in this turn. Its capability description was returned by the earlier activation and is unchanged; invoke it directly. If context compaction dropped that description, re-list it with tdl_util_docs_lookup (or re-activate with input {"force": true}).`;
  return { utility: summaryOf(local), capability: { note } };
}

async function describe(turn: LocalTurn, local: LocalUtility): Promise<unknown> {
  local.isActive = true;
  const capability = local.utility.server ? await toolsOf(turn, local) : { instructions: local.utility.docs };
  if (capability === undefined) return FORWARD;
  local.isDescribed = true;
  return { utility: summaryOf(local), capability };
}

async function toolsOf(turn: LocalTurn, local: LocalUtility): Promise<object | undefined> {
  const client = await openServer(turn, local);
  try {
    return client && { tools: mcpCatalogPayload(await client.listTools()) };
  } catch (error) {
    giveToApp(local, error);
    return undefined;
  }
}

/** Undefined when this machine cannot start or reach the server; the app may. */
async function openServer(turn: LocalTurn, local: LocalUtility): Promise<McpClient | undefined> {
  const { server } = local.utility;
  try {
    return server && (await turn.clients.open(server));
  } catch (error) {
    giveToApp(local, error);
    return undefined;
  }
}

function giveToApp(local: LocalUtility, error: unknown): typeof FORWARD {
  if (!local.hasFailed) Logger.info(`A Vantle leaves \`${local.utility.id}\` to the app:`, errorText(error));
  local.hasFailed = true;
  // The app wants an activation of its own, and the next one must reach it.
  local.isDescribed = false;
  return FORWARD;
}

function skillAnswer(local: LocalUtility, operation: string): object {
  const { id, docs, description } = local.utility;
  const note = `\`${id}\` is a skill: it exposes no tool to invoke, so this call returns its instructions. Do the work with your own tools, or with another capability this turn carries.`;
  return { utility: summaryOf(local), operation, capability: { instructions: docs || description, note } };
}

function summaryOf({ utility: { id, name, kind } }: LocalUtility): object {
  return { id, name, kind };
}

function utilityIdOf(input: UnknownRecord): string {
  return requiredString(input['utility_id'], 'utility_id', MAX_UTILITY_ID_LENGTH);
}
