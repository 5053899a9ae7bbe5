import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';

/** What the program has running beside its answer, as its records tell. */
export class ClaudeBackground {
  /** All of it are shell commands, such as a server, */
  runsOnlyCommands = false;
  /** or something that reports to it and asks, as a workflow does. */
  runsOthers = false;
  /** The model has said all that it will, unless something wakes it. */
  hasAnswered = false;

  follow({ type, subtype, tasks }: UnknownRecord): void {
    if (type === 'result') this.hasAnswered = true;
    // A command that ended in time puts the model back to work.
    else if (subtype === 'init' || type === 'stream_event' || type === 'assistant') this.hasAnswered = false;
    if (subtype !== 'background_tasks_changed' || !Array.isArray(tasks)) return;
    this.runsOthers = !tasks.every((task) => isRecord(task) && task['task_type'] === 'local_bash');
    this.runsOnlyCommands = tasks.length > 0 && !this.runsOthers;
  }
}
