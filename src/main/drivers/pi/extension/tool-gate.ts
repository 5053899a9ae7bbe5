import { existsSync, realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { ExtensionAPI, ExtensionUIContext } from '@earendil-works/pi-coding-agent';
import { parseJson } from '../../../../lib/formats/parse-json.ts';
import { GATEWAY_TOOL_NAMES } from '../../../../lib/gateway/gateway-tools.ts';
import { isWithinDirectory, toPosixPath } from '../../../../lib/path-text.ts';
import { sensitiveFileTargets, type SensitiveFileTarget } from '../../../../lib/sensitive-file-targets.ts';
import { DEFAULT_BUNDLED_PI_FILE_PATTERNS } from '../../../../lib/types/app-config.ts';
import { isRecord, type UnknownRecord } from '../../../../lib/validation.ts';
import { listOf, textOf, textsIn } from '../../../../lib/wire-readers.ts';
import { lostLettersReason } from '../../lost-letters.ts';
import { SENSITIVE_FILES_PERMISSION } from '../../permissions/permission-terms.ts';
import { QUESTION_TOOL_NAME } from '../../question-tool.ts';
import {
  unmanagedBrowserShellReason,
  unmanagedCuaShellReason,
  unmanagedProcessKillReason,
} from '../../shell-routing-guards.ts';
import {
  GATE_ALLOW,
  GATE_DENY,
  NO_TOOLS,
  PERMISSION_MARKER,
  SPAWN_TOOL,
  TODO_TOOL,
  WORKER_OUTPUT_TOOL,
  WORKER_STATUS_TOOL,
} from '../pi-markers.ts';
import { listedGatewayTools } from './gateway-tools.ts';
import { type Kit, readText } from './hand-off.ts';

export const TDL_SCRIPT_SURFACE = 'codemode';

const SHELL_TOOLS = new Set(['bash', 'powershell']);
const READING_TOOLS = new Set(['read', 'grep', 'find', 'ls']);
const WRITING_TOOLS = new Set(['write', 'edit']);
/** They touch nothing themselves: a script's calls pass the gate one by one. */
const HARMLESS_TOOLS = new Set([TDL_SCRIPT_SURFACE, QUESTION_TOOL_NAME, TODO_TOOL]);
/** A worker's calls pass the gate too. */
const WORKER_TOOLS = new Set([SPAWN_TOOL, WORKER_STATUS_TOOL, WORKER_OUTPUT_TOOL]);
const ALWAYS_WANTED = ['read', 'bash', 'edit', 'write', ...HARMLESS_TOOLS, ...WORKER_TOOLS];

interface ToolCall {
  tool: string;
  input: UnknownRecord;
  cwd: string;
}

/** A worker has no dialogs of its own, so it asks through its parent. */
export interface AskingWorker {
  ui: ExtensionUIContext;
  childSessionId: string;
}

/** Offers the model the tools of the turn, and lets the app judge each call: Pi itself never asks. */
export function installToolGate(pi: ExtensionAPI, kit: Kit, worker?: AskingWorker): void {
  let withheld: string[] = [];
  pi.on('before_agent_start', () => {
    const allowed = kit.files.allowedTools();
    const listed = listedGatewayTools(kit.files);
    const known = new Set(pi.getAllTools().map(({ name }) => name));
    const wanted = [...new Set([...pi.getActiveTools(), ...withheld, ...ALWAYS_WANTED, ...allowed, ...listed])].filter(
      (name) => known.has(name) && (!GATEWAY_TOOL_NAMES.has(name) || listed.includes(name)),
    );
    withheld = wanted.filter((name) => !isAllowed(name, allowed));
    pi.setActiveTools(wanted.filter((name) => isAllowed(name, allowed)));
  });

  pi.on('tool_call', async ({ toolName, toolCallId, input }, ctx) => {
    const call = { tool: toolName, input: { ...input }, cwd: ctx.cwd };
    const refusal = await refusalOf(call, kit);
    if (refusal !== undefined) return { block: true, reason: refusal };
    for (const gate of gatesOf(call, kit)) {
      const asker = { callId: toolCallId, childSessionId: worker?.childSessionId };
      const statement = PERMISSION_MARKER + JSON.stringify({ ...gate, ...asker });
      // Without the signal an open card would hold up a stop.
      const answer = await (worker ?? ctx).ui.input(statement, undefined, { signal: ctx.signal });
      if (answer === GATE_ALLOW) continue;
      // Without an instruction the turn ends, and Pi must not go on until it hears of that.
      if (answer === GATE_DENY) ctx.abort();
      // The words may be the user's, or the app's where nobody answered or was asked.
      const reason =
        answer && answer !== GATE_DENY
          ? `This was not done. Do not retry it unchanged, but go by this: ${answer}`
          : 'The user rejected this action.';
      return { block: true, reason };
    }
    return undefined;
  });
}

function isAllowed(tool: string, allowed: readonly string[]): boolean {
  if (allowed.includes(NO_TOOLS)) return false;
  return allowed.length === 0 || allowed.includes(tool) || HARMLESS_TOOLS.has(tool) || GATEWAY_TOOL_NAMES.has(tool);
}

/** What nobody is asked about. */
async function refusalOf({ tool, input, cwd }: ToolCall, { files }: Kit): Promise<string | undefined> {
  if (!isAllowed(tool, files.allowedTools())) return `The tool ${tool} is not available in this conversation.`;
  if (tool === 'edit') return lostLettersReason(canonicalPath(cwd, textOf(input, 'path') ?? '.'));
  if (!SHELL_TOOLS.has(tool)) return undefined;
  const stopsProcesses = listedGatewayTools(files).includes('tdl_process_stop');
  const hasBrowser = process.env['TDL_THREAD_BROWSER'] !== 'unavailable';
  return (
    unmanagedCuaShellReason(tool, input) ??
    (stopsProcesses ? unmanagedProcessKillReason(tool, input, cwd) : undefined) ??
    (hasBrowser ? unmanagedBrowserShellReason(tool, input, cwd) : undefined)
  );
}

/** The permissions that a call needs, in the order they are asked for. */
function gatesOf(call: ToolCall, kit: Kit): UnknownRecord[] {
  const { tool, input, cwd } = call;
  const isOwn = HARMLESS_TOOLS.has(tool) || WORKER_TOOLS.has(tool) || GATEWAY_TOOL_NAMES.has(tool);
  if (isOwn || tool === 'tool_search') return [];
  const command = SHELL_TOOLS.has(tool) ? textOf(input, 'command') : undefined;
  const isFileTool = READING_TOOLS.has(tool) || WRITING_TOOLS.has(tool);
  const path = isFileTool ? canonicalPath(cwd, textOf(input, 'path') ?? '.') : undefined;
  const shown = { tool, command, input };
  const gate = { ...shown, permission: tool, patterns: [command ?? path].filter(Boolean) };
  const targets = sensitiveTargets(path === undefined ? call : { ...call, input: { ...input, paths: [path] } }, kit);
  const sensitive = {
    ...shown,
    permission: SENSITIVE_FILES_PERMISSION,
    patterns: targets.map((target) => target.path),
    matchedPatterns: [...new Set(targets.map((target) => target.pattern))],
    reason: 'This action targets a protected file',
  };
  const isReading = path !== undefined && READING_TOOLS.has(tool);
  if (targets.length > 0) return isReading ? [sensitive] : [sensitive, gate];
  return isReading && isWithinDirectory(canonicalPath(cwd, '.'), path) ? [] : [gate];
}

function sensitiveTargets({ tool, input, cwd }: ToolCall, { options }: Kit): SensitiveFileTarget[] {
  const { sensitiveFilePolicyPath, sensitiveSecretRoot } = options;
  if (sensitiveFilePolicyPath === undefined) return [];
  const stored = parseJson(readText(sensitiveFilePolicyPath));
  const policy = isRecord(stored) ? stored : {};
  if (policy['enabled'] === false) return [];
  const listed = listOf(policy, 'patterns');
  const patterns = listed ? textsIn(listed) : [...DEFAULT_BUNDLED_PI_FILE_PATTERNS];
  // A command is meant to take a secret from its file; a tool that reads the file would show it to the model.
  if (sensitiveSecretRoot && !SHELL_TOOLS.has(tool)) patterns.push(`${toPosixPath(sensitiveSecretRoot)}/**`);
  return sensitiveFileTargets(tool, input, cwd, patterns, (path) => canonicalPath(cwd, path), existsSync);
}

/** The file that Pi's tools take a path for, behind every link; it need not exist yet. */
function canonicalPath(cwd: string, written: string): string {
  const plain = written.replace(/^@/, '').replace(/^~(?=$|[\\/])/, homedir());
  const path = plain.startsWith('file://') ? fileURLToPath(plain) : resolve(cwd, plain);
  // A disk that takes `.ENV` for `.env` tells the name that it has there.
  if (existsSync(path)) return realpathSync.native(path);
  return dirname(path) === path ? path : join(canonicalPath(cwd, dirname(path)), basename(path));
}
