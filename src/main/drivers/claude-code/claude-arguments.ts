import { sep } from 'node:path';
import { isUnrestrictedLevel } from '../../../lib/permission-level.ts';
import type { TurnSendOptions } from '../../../lib/types/driver.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import { HOOK_EVENTS } from './claude-command-hook.ts';
import { ASKING_SETTINGS, WITHOUT_PROJECT_FILES } from './claude-control.ts';
import { claudeEffort } from './claude-models.ts';

const READ_ONLY_TOOLS = 'Read,Glob,Grep,WebFetch,WebSearch';
/** What they plan for later never comes, for the process ends with its turn. The app has follow-ups of its own. */
const TOOLS_FOR_LATER = 'ScheduleWakeup,CronCreate,CronDelete,CronList';
/** The shared names of tools as the program calls them. */
const CLAUDE_TOOL_NAMES: Readonly<Record<string, string>> = {
  read: 'Read',
  write: 'Write',
  edit: 'Edit',
  glob: 'Glob',
  grep: 'Grep',
  list: 'Glob',
  bash: 'Bash',
  shell: 'Bash',
  task: 'Task',
  agent: 'Task',
  webfetch: 'WebFetch',
  web_fetch: 'WebFetch',
  websearch: 'WebSearch',
  web_search: 'WebSearch',
  skill: 'Skill',
  question: 'AskUserQuestion',
};

/** It knows no escapes. */
const globOf = (path: string): string =>
  path
    .split(sep)
    .join('/')
    .replace(/[\\*?[\]{}()!+@|]/g, '?');

export interface ClaudeArguments {
  options: TurnSendOptions;
  modelId: string | undefined;
  isFast: boolean;
  /** The conversation that goes on. */
  nativeSessionId: string | undefined;
  /** Whether the project's own settings, hooks and tool servers apply. */
  loadsProject: boolean;
  /** Its instructions are read all the same. */
  addsInstructions: boolean;
  /** Files that are none of them. */
  withheldInstructions: readonly string[];
  /** Rules of the project that hold whatever becomes of its settings. */
  forbidden: readonly string[];
  systemPromptArgs: readonly string[];
}

/** How the program is started for a turn, which it then reads from its input. */
export function claudeArguments({
  options: { settings, structuredOutput, minimalContext, allowedTools, readOnly },
  modelId,
  isFast,
  nativeSessionId,
  loadsProject,
  addsInstructions,
  withheldInstructions,
  forbidden,
  systemPromptArgs,
}: ClaudeArguments): string[] {
  const bypasses = mayBypassPermissions(settings);
  return [
    '-p',
    ...(loadsProject ? [] : WITHOUT_PROJECT_FILES),
    ...(addsInstructions ? ['--add-dir', '.'] : []),
    '--output-format',
    'stream-json',
    '--input-format',
    'stream-json',
    '--permission-prompt-tool',
    'stdio',
    '--verbose',
    '--include-partial-messages',
    '--forward-subagent-text',
    '--thinking-display',
    'summarized',
    ...(nativeSessionId ? ['--resume', nativeSessionId] : []),
    ...(modelId ? ['--model', modelId] : []),
    '--effort',
    claudeEffort(settings.thinkingLevel),
    // While it plans, the program would otherwise judge its commands by itself and not ask.
    '--settings',
    JSON.stringify({
      showThinkingSummaries: true,
      fastMode: isFast,
      useAutoModeDuringPlan: false,
      ...(withheldInstructions.length > 0 && { claudeMdExcludes: withheldInstructions.map(globOf) }),
      ...(!bypasses && { ...ASKING_SETTINGS, permissions: { ...ASKING_SETTINGS.permissions, deny: forbidden } }),
    }),
    ...(bypasses ? [] : [HOOK_EVENTS]),
    ...systemPromptArgs,
    ...toolArguments(allowedTools, readOnly),
    '--disallowedTools',
    TOOLS_FOR_LATER,
    ...(structuredOutput ? ['--json-schema', JSON.stringify(structuredOutput.schema)] : []),
    '--permission-mode',
    bypasses ? 'bypassPermissions' : 'manual',
    // A small job needs none of the user's tool servers.
    ...(minimalContext ? ['--strict-mcp-config'] : []),
  ];
}

function toolArguments(allowedTools: readonly string[] | undefined, readOnly: boolean | undefined): string[] {
  if (allowedTools) return ['--tools', allowedTools.map(claudeToolName).join(',')];
  return readOnly ? ['--tools', READ_ONLY_TOOLS] : [];
}

function claudeToolName(name: string): string {
  return CLAUDE_TOOL_NAMES[name.toLowerCase()] ?? name;
}

/** The program refuses this mode to the superuser; there each request is approved as it comes. */
export function mayBypassPermissions({ permissionLevel }: ThreadSettings): boolean {
  return permissionLevel !== undefined && isUnrestrictedLevel(permissionLevel) && process.getuid?.() !== 0;
}
