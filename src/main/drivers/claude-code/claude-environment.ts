import { buildProcessEnvironmentAsync } from '../process-environment.ts';

/** By these a program knows that it was started inside another one's session, and behaves or refuses accordingly. */
const OUTER_SESSION_VARIABLES = ['CLAUDECODE', 'CLAUDE_CODE_ENTRYPOINT', 'CLAUDE_CODE_SSE_PORT'];

/** The environment of every Claude Code process of an account. */
export async function buildClaudeEnvironment(accountEnvironment: Readonly<Record<string, string>> = {}): Promise<Record<string, string>> {
  const base = { ...process.env };
  for (const name of OUTER_SESSION_VARIABLES) delete base[name];
  return buildProcessEnvironmentAsync({ base: { ...base, ...accountEnvironment } });
}
