import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { open } from 'node:fs/promises';
import { resolve } from 'node:path';
import { buildProcessEnvironmentAsync } from '../../../base/process-environment.ts';
import { OWNED_SESSION_MARKER } from '../../../base/process-ownership.ts';
import { isInside } from '../../../base/contained-path.ts';
import type { ChatEngine } from '../chat-engine.ts';
import type { AgentProcessContext } from './chat-engine-processes.ts';

const AGENT_PROCESS_LOG_DIRECTORY = 'logs/agent-processes';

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
  if (!isInside(projectPath, cwd)) throw new TypeError('cwd must stay inside the project directory');
  const label = request.label?.trim() || null;

  await host.storage.ensureDirectory(AGENT_PROCESS_LOG_DIRECTORY);
  const logPath = host.storage.resolve(
    `${AGENT_PROCESS_LOG_DIRECTORY}/${threadId}-${Date.now()}-${randomUUID().slice(0, 8)}.log`,
  );
  const env = { ...(await buildProcessEnvironmentAsync()), [OWNED_SESSION_MARKER]: sessionId };
  const [shell, ...args] = shellCommand(command, env);
  const output = await open(logPath, 'a', 0o600);
  let pid: number | undefined;
  try {
    const child = spawn(shell, args, {
      cwd,
      env,
      detached: true,
      stdio: ['ignore', output.fd, output.fd],
      windowsHide: true,
    });
    child.on('error', (error) => host.log.error('A background process the agent asked for failed to start:', error));
    child.unref();
    ({ pid } = child);
  } finally {
    await output.close();
  }
  if (!pid) throw new Error('The background process did not report a pid, so the app cannot own it.');
  host.units.processes.trackPtyProcess(sessionId, projectId, threadId, pid, label ?? command, cwd, true);
  host.log.info('Started a background process for an agent', { pid, command, cwd, threadId });
  return { pid, command, cwd, label, logPath };
}

/** A login shell, so that the user's profile applies. */
export function shellCommand(
  command: string,
  env: NodeJS.ProcessEnv,
  platform: NodeJS.Platform = process.platform,
): [string, ...string[]] {
  if (platform === 'win32') return [env.ComSpec || env.COMSPEC || 'cmd.exe', '/d', '/s', '/c', command];
  return [env.SHELL?.trim() || '/bin/sh', '-lc', command];
}
