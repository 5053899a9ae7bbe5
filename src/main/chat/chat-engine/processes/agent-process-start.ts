/*
 * Starts a shell command as a detached process for an agent and sends both its output streams to a
 * log file of its own. The request is checked before anything is created; then the child is
 * spawned, tracked under its session and watched for a second. If it still runs, the caller gets
 * its pid and log path. If it ended with code 0, `ended` is added; any other early end throws with
 * the tail of the log.
 */
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { open } from 'node:fs/promises';
import { relative, resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { buildProcessEnvironmentAsync } from '../../../base/process-environment.ts';
import { OWNED_SESSION_MARKER } from '../../../base/process-ownership.ts';
import { isInside } from '../../../base/contained-path.ts';
import { withHeldPrograms } from '../../../git/held-programs.ts';
import type { ChatEngine } from '../chat-engine.ts';
import type { AgentProcessContext } from './chat-engine-processes.ts';
import { maskText } from '../../../base/secret-masks.ts';

const AGENT_PROCESS_LOG_DIRECTORY = 'logs/agent-processes';
/** How long a process is watched before it counts as started. */
const EARLY_EXIT_MS = 1_000;
const LAST_OUTPUT_BYTES = 2_000;

export interface AgentProcessRequest {
  command: string;
  /** Relative to the project, or absolute. */
  cwd?: string;
  label?: string;
}

export interface StartedAgentProcess {
  pid: number;
  command: string;
  cwd: string;
  label: string | null;
  logPath: string;
  /** Only of a command that was done at once; what it sent to the background may run on. */
  ended?: { exitCode: 0; lastOutput: string };
}

/** The app is the parent, not the agent's shell: so it knows the process, and can stop it. */
export async function startAgentProcess(
  host: ChatEngine,
  context: AgentProcessContext,
  request: AgentProcessRequest,
): Promise<StartedAgentProcess> {
  const { projectId, threadId, sessionId } = context;
  const command = request.command.trim();
  if (command === '') throw new TypeError('command must be a non-empty shell command');
  const projectPath = resolve(context.projectPath);
  const cwd = resolve(projectPath, request.cwd ?? '.');
  // Compared after both paths are resolved, so '../other' or an absolute path elsewhere is
  // refused, while a missing cwd means the project itself.
  if (!isInside(projectPath, cwd)) throw new TypeError('cwd must stay inside the project directory');
  const label = request.label?.trim() || null;

  await host.storage.ensureDirectory(AGENT_PROCESS_LOG_DIRECTORY);
  const logPath = host.storage.resolve(
    `${AGENT_PROCESS_LOG_DIRECTORY}/${threadId}-${Date.now()}-${randomUUID().slice(0, 8)}.log`,
  );
  // Later entries win: the session marker comes last, so agentEnvironment cannot replace it.
  const env = {
    ...withHeldPrograms(await buildProcessEnvironmentAsync()),
    ...(await host.state.agentEnvironment?.({ projectId, threadId, directory: relative(projectPath, cwd) })),
    [OWNED_SESSION_MARKER]: sessionId,
  };
  const [shell, ...args] = shellCommand(command, env);
  const output = await open(logPath, 'a', 0o600);
  let pid: number | undefined;
  const exit = Promise.withResolvers<{ code: number | null; signal: NodeJS.Signals | null }>();
  try {
    const child = spawn(shell, args, {
      cwd,
      env,
      detached: true,
      stdio: ['ignore', output.fd, output.fd],
      windowsHide: true,
    });
    // Without this listener a failed spawn would surface as an uncaught exception. It leaves pid
    // undefined, which the check below turns into an error for the caller.
    child.on('error', (error) => host.log.error('A background process the agent asked for failed to start:', error));
    child.once('exit', (code, signal) => exit.resolve({ code, signal }));
    // A running child must not keep the app's event loop alive.
    child.unref();
    ({ pid } = child);
  } finally {
    // The child has its own copy of the descriptor, so the app's can go, even when spawn throws.
    await output.close();
  }
  if (!pid) throw new Error('The background process did not report a pid, so the app cannot own it.');
  // Tracked before the wait, so the process is already known during its first second.
  host.units.processes.trackPtyProcess(sessionId, projectId, threadId, pid, label ?? command, cwd, true);
  host.log.info('Started a background process for an agent', { pid, command, cwd, threadId });
  const started = { pid, command, cwd, label, logPath };
  // The delay resolves to undefined, so an empty `end` means the process is still running.
  const end = await Promise.race([exit.promise, delay(EARLY_EXIT_MS)]);
  if (!end) return started;
  // An unreadable log must not hide how the process ended; it counts as no output.
  const lastOutput = maskText(threadId, await readLastOutput(logPath).catch(() => ''));
  if (end.code === 0) return { ...started, ended: { exitCode: 0, lastOutput } };
  const how = end.signal ? `by ${end.signal}` : `with exit code ${end.code}`;
  throw new Error(
    `The process ended at once ${how}. ${lastOutput ? `Its last output:\n${lastOutput}` : 'It printed nothing.'}`,
  );
}

async function readLastOutput(logPath: string): Promise<string> {
  await using log = await open(logPath);
  // A log of 5,000 bytes is read from 3,000, one of 500 from 0.
  const position = Math.max(0, (await log.stat()).size - LAST_OUTPUT_BYTES);
  const { buffer, bytesRead } = await log.read({ buffer: Buffer.alloc(LAST_OUTPUT_BYTES), position });
  // Stops at bytesRead, or a short log would bring the buffer's zero bytes along.
  return buffer.toString('utf8', 0, bytesRead).trim();
}

/** A login shell, so that the user's profile applies. */
export function shellCommand(
  command: string,
  env: NodeJS.ProcessEnv,
  platform: NodeJS.Platform = process.platform,
): [string, ...string[]] {
  if (platform === 'win32') return [env.ComSpec || env.COMSPEC || 'cmd.exe', '/d', '/s', '/c', command];
  // A blank SHELL falls back to /bin/sh. With SHELL set to /bin/zsh, `npm run dev` becomes
  // /bin/zsh, -lc and the command as one single argument.
  return [env.SHELL?.trim() || '/bin/sh', '-lc', command];
}
