import { JSON_RPC_METHOD_NOT_FOUND, JsonRpcError } from '../../../lib/formats/json-rpc-peer.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';

export const ACP_METHOD_NOT_FOUND = JSON_RPC_METHOD_NOT_FOUND;
/** The agent grants no session before the user has signed in. */
export const ACP_AUTH_REQUIRED = -32000;

/** The error answer an agent gave to one request. */
export class AcpError extends JsonRpcError {
  override readonly name = 'AcpError';
}

export interface AcpPromptCapabilities {
  image: boolean;
  audio: boolean;
  embeddedContext: boolean;
}

/** What an agent declares; earlier versions of the protocol know fewer of these, which then read false. */
export interface AcpAgentCapabilities {
  loadSession: boolean;
  promptCapabilities: AcpPromptCapabilities;
}

export interface AcpInitializeResult {
  protocolVersion: number;
  agentCapabilities: AcpAgentCapabilities;
  agentInfo?: UnknownRecord;
  /** As sent. */
  authMethods: readonly unknown[];
}

export interface AcpNewSessionResult {
  sessionId: string;
  models?: UnknownRecord;
  modes?: UnknownRecord;
  configOptions?: readonly unknown[];
}

export interface AcpExitInfo {
  /** The app itself asked the process to stop. */
  expected: boolean;
  code: number | null;
  signal: NodeJS.Signals | null;
  /** The end of its error output. */
  diagnostics: string;
}

export interface AcpVariable {
  name: string;
  value: string;
}

/** A tool server as the agent is told of it. */
export type AcpMcpServer =
  | { name: string; command: string; args: string[]; env: AcpVariable[] }
  | { name: string; type: 'http' | 'sse'; url: string; headers?: AcpVariable[] };

// An agent may send anything, so its data is read field by field.

export function acpRecord(value: unknown): UnknownRecord | undefined {
  return isRecord(value) ? value : undefined;
}

export function acpString(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}

export function acpNumber(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined;
}

export function acpArray(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : [];
}

/** A tool call's arguments. Some agents run several commands in one call; elsewhere a call has one. */
export function acpToolInput(value: unknown): UnknownRecord | undefined {
  const input = acpRecord(value);
  const { commands, ...rest } = input ?? {};
  const isList =
    Array.isArray(commands) && commands.length > 0 && commands.every((command) => typeof command === 'string');
  return isList && rest['command'] === undefined ? { ...rest, command: commands.join('\n') } : input;
}

/** The session a `session/update` is about. */
export function acpSessionIdOf(params: unknown): string | undefined {
  return acpString(acpRecord(params)?.['sessionId']);
}

export function acpCapabilities(value: unknown): AcpAgentCapabilities {
  const declared = acpRecord(value);
  const prompt = acpRecord(declared?.['promptCapabilities']);
  return {
    loadSession: declared?.['loadSession'] === true,
    promptCapabilities: {
      image: prompt?.['image'] === true,
      audio: prompt?.['audio'] === true,
      embeddedContext: prompt?.['embeddedContext'] === true,
    },
  };
}
