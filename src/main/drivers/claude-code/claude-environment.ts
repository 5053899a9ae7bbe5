import { buildProcessEnvironmentAsync } from '../../base/process-environment.ts';

/** By these a program knows that it was started inside another one's session, and behaves or refuses accordingly. */
const OUTER_SESSION_VARIABLES = ['CLAUDECODE', 'CLAUDE_CODE_ENTRYPOINT', 'CLAUDE_CODE_SSE_PORT'];
/** Newer models keep no task list unless they are given its tools. */
const TASK_LIST = { CLAUDE_CODE_ENABLE_TODO_TOOLS: '1' };

/** The environment of every Claude Code process of an account. */
export async function buildClaudeEnvironment(
  accountEnvironment: Readonly<Record<string, string>> = {},
): Promise<Record<string, string>> {
  const base = { ...process.env };
  for (const name of OUTER_SESSION_VARIABLES) delete base[name];
  return buildProcessEnvironmentAsync({ base: { ...TASK_LIST, ...base, ...accountEnvironment } });
}
