import type { HarnessAuthStatus } from '../../lib/types/harness.ts';
import { HarnessCommandError, runHarnessCommand } from '../drivers/harness-runtime.ts';
import { parseClaudeStatus, parseCodexStatus, parseOpenCodeStatus, readClineStatus, readMuseStatus, readPiStatus } from './auth-status.ts';

const STATUS_TIMEOUT_MS = 8000;

/** Whether the user is signed in to a harness in its own home, where it can tell at once; undefined where it cannot. */
export function readSignInStatus(harnessId: string): Promise<HarnessAuthStatus | undefined> {
  switch (harnessId) {
    case 'claude-code': return ask('claude', ['auth', 'status', '--json'], parseClaudeStatus);
    case 'codex': return ask('codex', ['login', 'status'], parseCodexStatus);
    case 'opencode': return ask('opencode', ['auth', 'list'], parseOpenCodeStatus);
    case 'cline': return readClineStatus();
    case 'muse': return readMuseStatus();
    case 'pi': return readPiStatus();
    default: return Promise.resolve(undefined);
  }
}

/** A program that is not signed in may say so by its exit code; what it printed counts all the same. */
async function ask(command: string, args: string[], parse: (output: string, succeeded: boolean) => HarnessAuthStatus): Promise<HarnessAuthStatus> {
  try {
    const { stdout, stderr } = await runHarnessCommand(command, args, { timeoutMs: STATUS_TIMEOUT_MS });
    return parse(stdout.trim() || stderr.trim(), true);
  } catch (error) {
    return parse(error instanceof HarnessCommandError ? error.stdout.trim() || error.stderr.trim() : '', false);
  }
}
