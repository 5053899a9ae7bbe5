import { stripVTControlCharacters } from 'node:util';
import { lastText } from '../../../lib/text-bounds.ts';
import { resolvePackageCommand } from '../../base/executable-path.ts';
import { runProgram } from '../../base/run-program.ts';
import { withGitSettings } from '../../git/git-runner.ts';

const TIMEOUT_MS = 5 * 60_000;
const MAX_OUTPUT_BYTES = 16 * 1024 * 1024;
const KEPT_OUTPUT_LENGTH = 200_000;

interface SkillsCliOptions {
  githubToken?: string | null;
  environment?: NodeJS.ProcessEnv;
}

/** Runs the `skills` program and answers what it printed; a failure carries the same. */
export async function runSkillsCli(
  args: readonly string[],
  cwd: string,
  { githubToken, environment = process.env }: SkillsCliOptions = {},
): Promise<string> {
  const runner = resolvePackageCommand('execute', 'skills', args, {
    // The program copies what a repository's links point to, the user's keys included; so git checks out no links for it.
    ...withGitSettings(environment, [['core.symlinks', 'false']]),
    DISABLE_TELEMETRY: '1',
    DO_NOT_TRACK: '1',
    ...(githubToken && { GITHUB_TOKEN: githubToken, GH_TOKEN: githubToken }),
  });
  const [program, programArgs] = runner.shell
    ? [environment['ComSpec'] ?? 'cmd.exe', ['/d', '/c', runner.command, ...runner.args]]
    : [runner.command, runner.args];
  const { code, stdout, stderr, error } = await runProgram(program, programArgs, {
    cwd,
    env: runner.env,
    timeoutMs: TIMEOUT_MS,
    maxBytes: MAX_OUTPUT_BYTES,
  });
  if (error) throw error;
  const printed = stripVTControlCharacters(Buffer.concat([stdout, stderr]).toString('utf8'));
  const output = lastText(printed, KEPT_OUTPUT_LENGTH).trim();
  if (code !== 0) throw new Error(output || `Skills CLI exited with code ${code ?? -1}`);
  return output;
}
