import type { AgentEvent } from '../../../lib/types/agent-event.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';

/** A sub-agent may run a long test without a word. */
export const LONGEST_SILENCE_MS = 15 * 60_000;

/** What the program has running beside its answer, as its records tell. */
export class ClaudeBackground {
  /** Sub-agents that run on after the turn's result. */
  readonly #agents = new Set<string>();
  /** All that runs are shell commands, such as a server, */
  runsOnlyCommands = false;
  /** or something that reports to it and asks, as a workflow does. */
  #runsOthers = false;
  /** The model has said all that it will, unless something wakes it. */
  hasAnswered = false;
  #wasAwaited = false;
  #heardAt = Date.now();

  /** Something reports to the program, which answers to that. */
  get isAwaited(): boolean {
    return this.#agents.size > 0 || this.#runsOthers;
  }

  /** Takes in a record and what it meant. */
  follow(record: UnknownRecord, events: readonly AgentEvent[]): void {
    const { type, subtype, tasks, parent_tool_use_id: caller } = record;
    if (type !== 'keep_alive') this.#heardAt = Date.now();
    this.#followAgents(events);
    if (subtype === 'background_tasks_changed' && Array.isArray(tasks)) {
      this.#runsOthers = !tasks.every((task) => isRecord(task) && task['task_type'] === 'local_bash');
      this.runsOnlyCommands = tasks.length > 0 && !this.#runsOthers;
    }
    if (type === 'result') {
      this.hasAnswered = true;
      this.#wasAwaited = this.isAwaited;
    }
    // A command that ended in time puts the model back to work.
    else if (subtype === 'init' || ((type === 'stream_event' || type === 'assistant') && !caller))
      this.hasAnswered = false;
  }

  /** Whether the program may still ask something. */
  mayAsk(): boolean {
    return !this.hasAnswered || (this.#wasAwaited && Date.now() - this.#heardAt < LONGEST_SILENCE_MS);
  }

  #followAgents(events: readonly AgentEvent[]): void {
    for (const event of events) {
      if (event.type !== 'message.part.updated' || event.part.type !== 'subagent') continue;
      const { activity, callID, id } = event.part;
      const isLive = activity.background === true && (activity.status === 'pending' || activity.status === 'running');
      if (isLive) this.#agents.add(callID ?? id);
      else this.#agents.delete(callID ?? id);
    }
  }
}
