import { errorText } from '../../../../lib/error-text.ts';
import type { ThreadProcess } from '../../../../lib/types/task-manager.ts';
import { validateEntityId } from '../../../../lib/validation.ts';
import { startAgentProcess } from './agent-process-start.ts';
import { ORPHAN_SWEEP_INTERVAL_MS } from '../engine-limits.ts';
import { EngineUnit } from '../engine-unit.ts';

/** The turn on whose behalf an agent works with processes. */
export interface AgentProcessContext {
  projectId: string;
  threadId: string;
  projectPath: string;
  sessionId: string;
  harnessId: string;
}

/** Processes that agents start, and what the user does in terminals meanwhile. */
export class ChatEngineProcesses extends EngineUnit {
  #announcePtyStop: ((pid: number) => void) | undefined;

  /** The tools by which an agent starts, lists and stops processes; every action that is neither a list nor a start is a stop. */
  async runAgentProcessTool(
    action: string,
    input: Record<string, unknown>,
    context: AgentProcessContext,
  ): Promise<object> {
    const { projectId, threadId } = context;
    if (action === 'list') return { processes: await this.listProcesses(projectId, threadId) };
    validateIds(projectId, threadId);
    if (action === 'start') {
      const { command, cwd, label } = input;
      return startAgentProcess(this.host, context, {
        command: typeof command === 'string' ? command : '',
        ...(typeof cwd === 'string' && { cwd }),
        ...(typeof label === 'string' && { label }),
      });
    }
    const { pid } = input;
    if (typeof pid !== 'number' || !Number.isSafeInteger(pid) || pid <= 1)
      throw new TypeError('Process ID must be a positive integer greater than 1');
    const force = input['force'] === true;
    try {
      await this.killProcess(projectId, threadId, pid, force);
    } catch (error) {
      const own = await this.listProcesses(projectId, threadId).catch(() => []);
      const pids = own.map((each) => each.pid).join(', ') || 'none';
      const reason = errorText(error);
      throw new Error(
        `${reason}. This thread can stop these pids: ${pids}. A process started outside this thread is never stopped by the app.`,
        { cause: error },
      );
    }
    return { pid, stopped: true, force };
  }

  /** Oldest first. */
  async listProcesses(projectId: string, threadId: string): Promise<ThreadProcess[]> {
    validateIds(projectId, threadId);
    return this.host.state.agentProcesses.list(projectId, threadId);
  }

  /** With all its children. */
  async killProcess(projectId: string, threadId: string, pid: number, force = false): Promise<void> {
    validateIds(projectId, threadId);
    requirePid(pid);
    await this.host.state.agentProcesses.killProcess(projectId, threadId, pid, force);
  }

  async killThreadProcesses(projectId: string, threadId: string): Promise<void> {
    validateIds(projectId, threadId);
    await this.host.state.agentProcesses.killThread(projectId, threadId);
  }

  /** At start, before any harness runs. */
  async #reapOrphanProcesses(options?: {
    requireOwnershipProof?: boolean;
  }): Promise<{ killed: number[]; skipped: number[] }> {
    return this.host.state.agentProcesses.reapOrphans(options);
  }

  /** What another instance left when it died. The app goes on, so only what proves to be that instance's is touched. */
  async sweepOrphanedProcesses(): Promise<void> {
    const { state, log } = this.host;
    if (Date.now() - state.lastOrphanSweepAt < ORPHAN_SWEEP_INTERVAL_MS) return;
    state.lastOrphanSweepAt = Date.now();
    try {
      const { killed } = await this.#reapOrphanProcesses({ requireOwnershipProof: true });
      if (killed.length > 0) log.info('Reaped orphaned harness processes of a sibling instance', { killed });
    } catch (error) {
      log.error('Orphaned harness process sweep failed:', error);
    }
  }

  /** Without a scope the process is the app's own. The user's terminals are not listed, but what runs in them is. */
  trackPtyProcess(
    scopeId: string | undefined,
    projectId: string,
    threadId: string,
    pid: number,
    command: string,
    cwd: string,
    isListed = false,
  ): void {
    const { agentProcesses } = this.host.state;
    if (scopeId && projectId && threadId) agentProcesses.claimSession(scopeId, projectId, threadId);
    agentProcesses.watchProcess(scopeId, pid, command, cwd, isListed);
  }

  async killTaskManagerProcess(pid: number, force = false): Promise<void> {
    requirePid(pid);
    this.#announcePtyStop?.(pid);
    await this.host.state.agentProcesses.killProcessGlobal(pid, force);
  }

  async stopTaskManagerService(id: string): Promise<void> {
    await this.host.state.appServices.stop(id);
  }

  /** Tells whoever keeps the terminals that the user ends one of them. */
  setPtyStopAnnouncer(announce: (pid: number) => void): void {
    this.#announcePtyStop = announce;
  }
}

function requirePid(pid: number): void {
  if (!Number.isSafeInteger(pid) || pid <= 0) throw new TypeError('Process ID must be a positive integer');
}

function validateIds(projectId: string, threadId: string): void {
  validateEntityId(projectId, 'Project ID');
  validateEntityId(threadId, 'Thread ID');
}
