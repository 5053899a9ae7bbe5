/*
 * Lets a model list, call and batch the turn's granted tools through a single capability.
 * `invokeGatewayCapability` picks the operation; `call` and `batch` both turn raw input into a
 * `Call`, which is checked when built and does its work only when `run` is called. The actual work
 * is left to the functions in `GatewayDispatch`. A single call lets errors through to the caller,
 * while a batch records them entry by entry.
 */
import { errorText } from '../../../lib/error-text.ts';
import {
  CORE_GATEWAY_TOOL_NAMES,
  GATEWAY_BATCH_LIMIT,
  GATEWAY_CAPABILITY_ID,
  GATEWAY_DISPATCHABLE_CORE_TOOLS,
  gatewayToolForModel,
} from '../../../lib/gateway/gateway-tools.ts';
import type { GatewayToolDefinition } from '../../../lib/gateway/tool-definition.ts';
import { assertRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { maskText } from '../../base/secret-masks.ts';
import { requiredString } from '../gateway-input.ts';
import { requireSuccess } from './batch-outcomes.ts';
import { utilityIdOf } from './utility-activation.ts';

export const NOT_GRANTED = 'Tool is not granted to this turn';
export const MAX_OPERATION_LENGTH = 256;
const MAX_CATALOG_NAMES = 16;
const GATEWAY_BATCH_READ_CONCURRENCY = 4;

/** They change nothing, so they may overlap. Of a utility's operations that is never known. */
const CONCURRENT_READS: ReadonlySet<string> = new Set([
  'tdl_util_find',
  'tdl_util_diagnose',
  'tdl_process_list',
  'tdl_orchestrate_targets',
  'tdl_orchestrate_status',
  'tdl_app_catalog',
]);

export interface GatewayDispatch {
  grantedTools: readonly GatewayToolDefinition[];
  runTool(name: string, input: UnknownRecord): Promise<unknown>;
  runUtility(utilityId: string, operation: string, input: UnknownRecord): Promise<unknown>;
}

interface Call {
  /** In the caller's own words. */
  target: { tool: string } | { utility_id: string; operation: string };
  /**
   * True lets a batch run the call beside neighbouring reads; false gives it a window of its own.
   */
  isRead: boolean;
  run(): Promise<unknown>;
}

/** The operations of `tdl:gateway`: the same grants and handlers as the tools that a harness calls directly. */
export async function invokeGatewayCapability(
  operation: string,
  input: UnknownRecord,
  dispatch: GatewayDispatch,
): Promise<unknown> {
  if (operation === 'catalog') return catalog(input['names'], dispatch);
  if (operation === 'call') return toolCall(input, dispatch).run();
  if (operation === 'batch') return batch(input['calls'], dispatch);
  throw new Error('Unknown gateway operation; use catalog, call or batch');
}

function catalog(names: unknown, dispatch: GatewayDispatch): UnknownRecord {
  // Without names the answer stays short: names and descriptions, no schemas, and no core tools.
  if (names === undefined) {
    return {
      tools: dispatch.grantedTools
        .filter(({ name }) => !CORE_GATEWAY_TOOL_NAMES.has(name))
        .map(gatewayToolForModel)
        .map(({ name, description }) => ({ name, description })),
      next: 'Request catalog with names to load schemas, then call with {tool,arguments}.',
    };
  }
  if (!Array.isArray(names) || names.length > MAX_CATALOG_NAMES)
    throw new TypeError(`names must contain at most ${MAX_CATALOG_NAMES} tool names`);
  // One name that is not granted fails the whole request. Core tools are not filtered out here,
  // and an empty list gives an empty answer.
  return {
    tools: names
      .map((name) => grantedTool(name, dispatch))
      .map(({ name, description, inputSchema, outputSchema }) => ({ name, description, inputSchema, outputSchema })),
  };
}

/** In the order listed, so that an activation is in force for the operation after it. */
async function batch(entries: unknown, dispatch: GatewayDispatch): Promise<UnknownRecord> {
  if (!Array.isArray(entries) || entries.length === 0 || entries.length > GATEWAY_BATCH_LIMIT)
    throw new TypeError(`calls must contain one to ${GATEWAY_BATCH_LIMIT} entries`);
  const windows: Call[][] = [];
  // All entries are checked before the first one runs, so a malformed or ungranted entry rejects
  // the batch with nothing carried out.
  for (const call of entries.map((entry) => batchCall(assertRecord(entry, 'Each batch entry'), dispatch))) {
    const last = windows.at(-1);
    // Only adjacent reads share a window. Five reads, a utility call and another read give windows
    // of 4, 1, 1 and 1, so the last read sees what the utility call changed.
    if (call.isRead && last?.[0]?.isRead && last.length < GATEWAY_BATCH_READ_CONCURRENCY) last.push(call);
    else windows.push([call]);
  }
  const results: UnknownRecord[] = [];
  // Windows run one after another. `Promise.all` keeps the order within each, so the results line
  // up with the entries.
  for (const window of windows) results.push(...(await Promise.all(window.map(settle))));
  return { results };
}

/**
 * Turns a failure into an entry of the results, so the calls after it still run. `requireSuccess`
 * does the same for answers that came back marked as errors, and an error without text reads `Tool
 * failed`.
 */
async function settle(call: Call): Promise<UnknownRecord> {
  try {
    return { ...call.target, result: requireSuccess(await call.run()), isError: false };
  } catch (error) {
    return { ...call.target, isError: true, error: maskText(undefined, errorText(error)) || 'Tool failed' };
  }
}

function batchCall(entry: UnknownRecord, dispatch: GatewayDispatch): Call {
  // An entry with both `tool` and `utility_id` is taken as a tool call.
  if (entry['tool'] !== undefined) return toolCall(entry, dispatch);
  if (entry['utility_id'] === undefined)
    throw new TypeError('Each batch entry needs either "tool" (a gateway tool) or "utility_id" with "operation"');
  const id = utilityIdOf(entry);
  // Refusing the gateway's own id keeps a batch from containing another, which would get round the
  // limit on entries.
  if (id === GATEWAY_CAPABILITY_ID)
    throw new TypeError('Nested gateway batches are not supported; list those calls side by side');
  const operation = requiredString(entry['operation'], 'operation', MAX_OPERATION_LENGTH);
  // `input` wins when both fields are given; with neither, the operation gets an empty object.
  const input = assertRecord(entry['input'] ?? entry['arguments'] ?? {}, 'input');
  return { target: { utility_id: id, operation }, isRead: false, run: () => dispatch.runUtility(id, operation, input) };
}

function toolCall(entry: UnknownRecord, dispatch: GatewayDispatch): Call {
  const { name } = grantedTool(entry['tool'], dispatch);
  // Being granted is not enough for a core tool: it must also be listed as dispatchable.
  if (CORE_GATEWAY_TOOL_NAMES.has(name) && !GATEWAY_DISPATCHABLE_CORE_TOOLS.has(name))
    throw new Error('Use the dedicated core tool directly');
  const input = assertRecord(entry['arguments'] ?? {}, 'arguments');
  return { target: { tool: name }, isRead: CONCURRENT_READS.has(name), run: () => dispatch.runTool(name, input) };
}

/**
 * An unknown name, or a value that is not a string, matches nothing and gets the same error as a
 * tool that was not granted.
 */
function grantedTool(name: unknown, { grantedTools }: GatewayDispatch): GatewayToolDefinition {
  const tool = grantedTools.find((each) => each.name === name);
  if (!tool) throw new Error(NOT_GRANTED);
  return tool;
}
