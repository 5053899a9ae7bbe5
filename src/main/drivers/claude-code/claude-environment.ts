import type { BaseUrlProvider } from '../../../lib/types/providers/base-url-provider.ts';
import type { UtilityRuntimeOverlay, UtilityRuntimeRequest } from '../../../lib/types/utility.ts';
import { posixWord } from '../../../lib/commands/shell-words.ts';
import { takesOwnKeyHeader } from '../../../lib/providers/api-key.ts';
import { buildProcessEnvironmentAsync } from '../../base/process-environment.ts';
import { exportLines, readScript } from '../command-variables.ts';

/** By these a program knows that it was started inside another one's session, and behaves or refuses accordingly. */
const OUTER_SESSION_VARIABLES = ['CLAUDECODE', 'CLAUDE_CODE_ENTRYPOINT', 'CLAUDE_CODE_SSE_PORT'];
/** Newer models keep no task list unless they are given its tools. */
const TASK_LIST = { CLAUDE_CODE_ENABLE_TODO_TOOLS: '1' };

/** What the user has set up for their own account or cloud: its credentials, headers, and the names of its models. */
const OWN_ACCESS = /^(ANTHROPIC_|CLAUDE_CODE_OAUTH_|CLAUDE_CODE_USE_(BEDROCK|VERTEX|FOUNDRY))/;
const NO_KEY = 'none';

/** The environment of every Claude Code process of an account. */
export async function buildClaudeEnvironment(
  accountEnvironment: Readonly<Record<string, string>> = {},
): Promise<Record<string, string>> {
  const base = { ...process.env };
  for (const name of OUTER_SESSION_VARIABLES) delete base[name];
  return buildProcessEnvironmentAsync({ base: { ...TASK_LIST, ...base, ...accountEnvironment } });
}

/** The environment in which the program asks this provider and nobody else. */
export function withCustomProvider(
  environment: Readonly<Record<string, string>>,
  { baseURL, headers }: BaseUrlProvider,
  key: string | null | undefined,
): Record<string, string> {
  const lines = Object.entries(headers ?? {}).map(([name, value]) => `${name}: ${value}`);
  return {
    ...Object.fromEntries(Object.entries(environment).filter(([name]) => !OWN_ACCESS.test(name))),
    // The program adds `/v1` by itself.
    ANTHROPIC_BASE_URL: baseURL.replace(/\/v1\/*$/, ''),
    // Without a key it would show the user's own sign-in to a stranger.
    [key && takesOwnKeyHeader(baseURL) ? 'ANTHROPIC_API_KEY' : 'ANTHROPIC_AUTH_TOKEN']: key || NO_KEY,
    ...(lines.length > 0 && { ANTHROPIC_CUSTOM_HEADERS: lines.join('\n') }),
    // Or its settings files, a project's included, could name another address for the key.
    CLAUDE_CODE_PROVIDER_MANAGED_BY_HOST: '1',
  };
}

/** Its shell runs this script before every command, so that the program itself never has these variables. */
const SHELL_SCRIPT_VARIABLE = 'CLAUDE_ENV_FILE';

/** The script's text becomes part of each command line, which every user can read, so the values have a file of their own. */
export function commandVariables(
  variables: Pick<UtilityRuntimeRequest, 'commandEnvironment' | 'secretsScript'>,
  base: NodeJS.ProcessEnv = process.env,
): UtilityRuntimeOverlay {
  const own = base[SHELL_SCRIPT_VARIABLE];
  const values = exportLines(variables);
  if (!values) return {};
  const script = `${own ? `. ${posixWord(own)}\n` : ''}${readScript(`"$${SHELL_SCRIPT_VARIABLE}.values"`)}`;
  return {
    env: { [SHELL_SCRIPT_VARIABLE]: '{{config:claude-variables}}' },
    configFiles: [
      { id: 'claude-variables', relativePath: 'claude/variables.sh', content: script },
      { id: 'claude-values', relativePath: 'claude/variables.sh.values', content: values },
    ],
  };
}
