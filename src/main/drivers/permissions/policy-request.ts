import {
  isPermissionToolName,
  isQuestionToolName,
  isTodoToolName,
  normalizedToolName,
  normalizeInteractionName,
  toolNameSegments,
} from '../../../lib/conversation/tool-names.ts';
import type { PermissionRequest } from '../../../lib/types/agent-event.ts';
import type { PolicyRequest } from '../../../lib/types/permission.ts';
import { permissionCommands } from '../../ipc/validation/card-answers.ts';

const SHELL_TOOLS =
  /^(?:bash|shell|localshell|command|terminal|shellexec|exec(?:ute)?(?:command|bash)?|run(?:command|shellcommand|terminalcmd|interminal)|commandexecution|monitor)$/;
/** They touch the paths they name and nothing else. */
const FILE_TOOLS =
  /^(?:write|writefile|writetofile|create|createfile|newfile|edit|editfile|multiedit|notebookedit|patch|applypatch|strreplace\w*|replace|replaceinfile|fswrite|delete|deletefile|externaldirectory)$/;
/** They change nothing on this device. */
export const HARMLESS_TOOLS =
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
