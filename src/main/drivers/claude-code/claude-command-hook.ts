import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { controlResponseLine } from './claude-control.ts';

/** No command waits longer for the hooks of others. After a minute the program would go on as if it had asked nobody. */
const LATEST_ANSWER_MS = 10_000;

const SHELL_TOOLS: readonly unknown[] = ['Bash', 'Monitor', 'PowerShell'];
/** By it the program tells when the hooks of others start and end. */
export const HOOK_EVENTS = '--include-hook-events';
/**
 * Told before the first message, they have the program put each shell command before the app: also one that a rule of the
 * user or the project allows, that only reads, or that would run in a sandbox, and also where settings turn hooks off.
 */
export const COMMAND_HOOKS = {
  PreToolUse: [{ matcher: SHELL_TOOLS.join('|'), hookCallbackIds: ['commands'] }],
  // The user has allowed what the project's files held when the turn began. A pull may bring others.
  ConfigChange: [{ matcher: 'project_settings|local_settings|skills', hookCallbackIds: ['settings'] }],
};
const KEEP_SETTINGS = {
  decision: 'block',
  reason: 'They hold from the next message on, once the user has allowed them.',
};
export const ASK = { hookSpecificOutput: { hookEventName: 'PreToolUse', permissionDecision: 'ask' } };

/** Answers after all other hooks: one that rewrites a command and allows it would not be heard any more. */
export class ClaudeCommandHook {
  readonly #write: (line: string) => void;
  /** Hooks of others at work. */
  readonly #running = new Set<unknown>();
  /** How many of them the program does not wait for. They may run as long as they like. */
  #inBackground = 0;
  readonly #unanswered = new Set<string>();

  constructor(write: (line: string) => void) {
    this.#write = write;
  }

  /** Answers whether the record was a question of this hook. */
  follow({
    type,
    subtype,
    hook_event: event,
    hook_id: hookId,
    request_id: requestId,
    request,
  }: UnknownRecord): boolean {
    if (type === 'system' && event === 'PreToolUse') {
      if (subtype === 'hook_started') this.#running.add(hookId);
      if (subtype === 'hook_response') this.#running.delete(hookId);
    }
    const asked = type === 'control_request' && isRecord(request) ? request : {};
    if (asked['callback_id'] === 'settings' && typeof requestId === 'string') {
      this.#write(controlResponseLine(requestId, KEEP_SETTINGS));
      return true;
    }
    const isQuestion = asked['subtype'] === 'hook_callback';
    // The program has heard all that it waits for by then.
    if (asked['subtype'] === 'can_use_tool' && SHELL_TOOLS.includes(asked['tool_name'])) {
      this.#inBackground = this.#running.size;
      this.#running.clear();
    }
    if (isQuestion && typeof requestId === 'string') {
      this.#unanswered.add(requestId);
      setTimeout(() => this.#answer(requestId), LATEST_ANSWER_MS).unref();
    }
    if (this.#running.size <= this.#inBackground) for (const each of this.#unanswered) this.#answer(each);
    return isQuestion;
  }

  #answer(requestId: string): void {
    if (this.#unanswered.delete(requestId)) this.#write(controlResponseLine(requestId, ASK));
  }
}
