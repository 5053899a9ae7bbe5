import { resolve } from 'node:path';
import { APP_REFUSALS } from '../../../../lib/conversation/app-refusals.ts';
import { tempWorkspaceReferences, tempWorkspaceRefusal } from '../../../../lib/temp-workspace.ts';
import {
  isPermissionToolName,
  isQuestionToolName,
  isTodoToolName,
  normalizedToolName,
  normalizeInteractionName,
  toolNameSegments,
} from '../../../../lib/conversation/tool-names.ts';
import type { PermissionRequest } from '../../../../lib/types/agent-event.ts';
import type { PolicyRequest } from '../../../../lib/types/permission.ts';
import { isRecord } from '../../../../lib/validation.ts';
import type { UnknownRecord } from '../../../../lib/validation.ts';
import { isInside } from '../../../base/contained-path.ts';
import { permissionCommands } from '../../../ipc/validation/card-answers.ts';

const SHELL_TOOLS =
  /^(?:bash|shell|localshell|command|terminal|shellexec|exec(?:ute)?(?:command|bash)?|run(?:command|shellcommand|terminalcmd|interminal)|commandexecution|monitor)$/;
/** They touch the paths they name and nothing else. */
const FILE_TOOLS =
  /^(?:write|writefile|writetofile|create|createfile|newfile|edit|editfile|multiedit|notebookedit|patch|applypatch|strreplace\w*|replace|replaceinfile|fswrite|delete|deletefile|externaldirectory)$/;
/** They change nothing on this device. */
const HARMLESS_TOOLS =
  /^(?:read|grep|glob|list|lsp|codesearch|codebasesearch|semanticsearch|notebookread|viewimage|web(?:search|fetch)|searchweb|googlewebsearch|fetch|urlfetch|readurl|skill|task|agent|bashoutput|toolsearch)$/;

/** What the policy judges of a harness's request. */
export function policyRequestOf({ permission, patterns, metadata }: PermissionRequest): PolicyRequest {
  const tool = typeof metadata['tool'] === 'string' && metadata['tool'] !== '' ? metadata['tool'] : permission;
  const named = permissionCommands(metadata);
  const isShell = isOwnTool(tool) && SHELL_TOOLS.test(normalizeInteractionName(tool));
  // Some harnesses say what would run in the patterns alone.
  const commands = isShell && named.length === 0 ? patterns : named;
  const paths = patterns.filter((pattern) => !commands.includes(pattern));
  return {
    permission,
    paths,
    commands,
    ...(!isVerified(tool, isShell, commands, paths) && { unclassifiedTool: tool }),
  };
}

/**
 * What an agent hears that wants to work in the system's folder for temporary files. The conversation's own folders may lie
 * there too, and so may what the user named.
 */
export function tempFolderRefusal(request: PermissionRequest, ownFolders: readonly string[]): string | undefined {
  const { commands = [], paths = [] } = policyRequestOf(request);
  const references = tempWorkspaceReferences(
    [...commands, ...paths].map((text) => ownFolders.reduce((rest, folder) => rest.replaceAll(folder, '.'), text)),
  );
  return references.length === 0 ? undefined : tempWorkspaceRefusal(references, '.tdl/tmp');
}

/** What the agent of a session hears that may write into its own folders alone. */
export function confinementRefusal(
  request: PermissionRequest,
  projectPath: string,
  folders: readonly string[],
): string | undefined {
  const { paths = [], commands = [], unclassifiedTool } = policyRequestOf(request);
  const { permission, metadata } = request;
  const tool = normalizedToolName(typeof metadata['tool'] === 'string' ? metadata['tool'] : permission);
  if (unclassifiedTool === undefined && (HARMLESS_TOOLS.test(tool) || isQuestionToolName(tool))) return undefined;
  const isOwn = (path: string) => folders.some((folder) => isInside(folder, resolve(projectPath, path)));
  if (unclassifiedTool === undefined && commands.length === 0 && paths.length > 0 && paths.every(isOwn))
    return undefined;
  return `${APP_REFUSALS.ownFolders.told} ${folders.join(' and ')}.`;
}

/** Whether the request shows all that the tool could do. */
function isVerified(tool: string, isShell: boolean, commands: readonly string[], paths: readonly string[]): boolean {
  if (!isOwnTool(tool)) return false;
  if (isShell) return commands.length > 0;
  if (isPermissionToolName(tool)) return commands.length > 0 || paths.length > 0;
  const name = normalizedToolName(tool);
  if (FILE_TOOLS.test(name)) return paths.length > 0;
  // Agents that only tell what kind of tool it is call a web search or fetch so.
  if (name === 'network') return commands.length === 0;
  return HARMLESS_TOOLS.test(name) || isQuestionToolName(tool) || isTodoToolName(tool);
}

/** A server's tool may have any name, so only a harness's own are told by theirs. */
function isOwnTool(tool: string): boolean {
  return toolNameSegments(tool).length === 1 && !isServerCall(tool);
}

function isServerCall(tool: string): boolean {
  return normalizeInteractionName(tool).includes('mcp');
}

/** The app's own tool that a harness's general tool for servers would call. The agent writes this input. */
export function appGatewayToolCall({ input }: UnknownRecord): string | undefined {
  if (!isRecord(input)) return undefined;
  const { toolName, providerIdentifier } = input;
  const ownServer = providerIdentifier === undefined || providerIdentifier === 'utilities';
  return typeof toolName === 'string' && toolName.startsWith('tdl_') && ownServer ? toolName : undefined;
}

/** The general tools by which harnesses call the tools of any server. */
const SERVER_CALL_TOOLS = /^(?:call|use|run)?mcp(?:tool)?(?:call)?$/;

/** How harnesses name a tool of the gateway's server. */
const GATEWAY_TOOL = /^(?:(?:mcp_+)?utilities_+(\w+)|(\w+) \(utilities MCP Server\))$/;

/** Such a tool asks by itself. No other call passes by naming one in its input: not a command, and not another server's tool. */
export function isGatewayRequest(
  { permission, metadata }: PermissionRequest,
  gatewayTools: ReadonlySet<string>,
): boolean {
  // A category may be no more than the first word of a title, so the whole title must be the tool's name.
  const named = typeof metadata['title'] === 'string' ? metadata['title'] : permission;
  const own = GATEWAY_TOOL.exec(named)?.slice(1).find(Boolean);
  if (own !== undefined && named.startsWith(permission)) return gatewayTools.has(own);
  const tool = appGatewayToolCall(metadata);
  return tool !== undefined && gatewayTools.has(tool) && SERVER_CALL_TOOLS.test(normalizeInteractionName(permission));
}
