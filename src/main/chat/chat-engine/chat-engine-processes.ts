/*
 * Answers requests about processes that agents and terminals run. Operations that would start,
 * list or stop processes end in an error from notAvailable that names the operation, so a caller
 * never takes a refusal for an empty result. What the user does in terminals is handled more
 * quietly: input is accepted without effect, and the changed paths are an empty set. The class
 * keeps no state of its own, so no call depends on an earlier one.
 */
import type { SessionRecord } from '../../../lib/types/session.ts';
import type { TrackedProcess } from './engine-services.ts';
import { EngineUnit } from './engine-unit.ts';
import { notAvailable } from './not-available.ts';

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
  async runAgentProcessTool(_action: string, _input: Record<string, unknown>, _context: AgentProcessContext): Promise<Record<string, unknown>> {
    throw notAvailable('Working with processes');
  }

  async listProcesses(_projectId: string, _threadId: string): Promise<TrackedProcess[]> {
    throw notAvailable('Listing processes');
  }

  async killProcess(_projectId: string, _threadId: string, _pid: number, _force = false): Promise<void> {
    throw notAvailable('Stopping a process');
  }

  async killThreadProcesses(_projectId: string, _threadId: string): Promise<void> {
    throw notAvailable('Stopping the processes of a thread');
  }

  /**
   * Rejects and does not answer false, because false would tell the caller that nothing runs in
   * the scope.
   */
  async hasActiveProcessesInScope(_projectId: string, _scopeBucketId?: string): Promise<boolean> {
    throw notAvailable('Listing processes');
  }

  /** At start, before any harness runs. */
  async reapOrphanProcesses(): Promise<{ killed: number[]; skipped: number[] }> {
    throw notAvailable('Cleaning up processes');
  }

  async sweepOrphanedProcesses(): Promise<void> {
    throw notAvailable('Cleaning up processes');
  }

  /**
   * Not async, so the error is thrown at the call itself and not through a promise.
   */
  trackPtyProcess(_scopeId: string | undefined, _projectId: string, _threadId: string, _pid: number, _command: string, _cwd: string): void {
    throw notAvailable('Following a terminal');
  }

  recordUserTerminalInput(_projectId: string, _workingDirectory: string): void {}

  /** Relative to the project. */
  async userTerminalChangedPaths(_record: SessionRecord): Promise<ReadonlySet<string>> {
    return new Set();
  }
}
