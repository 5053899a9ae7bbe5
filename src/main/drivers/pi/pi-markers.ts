// What the driver and the app's extension inside Pi agree on.

export const PI_STATUS_EXTENSION_KEY = 'reroruv-status';
export const PI_USAGE_EXTENSION_KEY = 'reroruv-usage';
export const PI_COMPACTION_KEY = 'reroruv-compaction';
export const PI_SUBAGENT_STREAM_KEY = 'reroruv-subagent-stream';

export const PI_STATUS_WORKING = 'tdl:working';
export const PI_STATUS_COMPACTING = 'tdl:compacting';
export const PI_STATUS_IDLE = 'tdl:idle';
export const COMPACTION_PROGRESS = 'progress';

// Each is followed by JSON.
export const QUESTION_MARKER = 'tdl-question:';
export const PERMISSION_MARKER = 'tdl-permission:';
export const SUBAGENT_MARKER = 'tdl-subagent:';

/** The answers to a permission gate; any other text is what the user wants done instead. */
export const GATE_ALLOW = 'allow';
export const GATE_DENY = 'deny';

export const SPAWN_TOOL = 'tdl_spawn_agent';
export const TODO_TOOL = 'tdl_todo_write';
export const WORKER_STATUS_TOOL = 'tdl_agent_status';
export const WORKER_OUTPUT_TOOL = 'tdl_agent_output';
export const SUBAGENT_DONE = 'tdl-subagent-done';
export const PAGE_CHECKPOINT = 'tdl-page-checkpoint';
export const EMERGENCY_CHECKPOINT = 'tdl-emergency-checkpoint';

/** An empty list of allowed tools means all of them, so this name stands for none. */
export const NO_TOOLS = '(none)';

/** The files of a session's folder, by which the two talk while Pi runs. One that is missing says nothing. */
export const HAND_OFF_FILES = {
  gateway: 'gateway-handoff.json',
  systemPrompt: 'system-prompt.txt',
  historyRecap: 'history-recap.txt',
  allowedTools: 'allowed-tools.json',
  oversized: 'oversized-recovery.json',
  stop: 'stop-request.json',
  handoffWorkers: 'handoff-workers.json',
  liveWorkers: 'live-subagents.json',
  watchedWorkers: 'watched-subagents.json',
  compactionContext: 'compaction-context.json',
} as const;
export type HandOffFile = keyof typeof HAND_OFF_FILES;

/** A transferred thread's workers are taken over by another instance. */
export type StopReason = 'user' | 'transfer';

/** What is fixed for the life of a session's process. */
export interface PiExtensionOptions {
  /** A disposable session for a title or the like, which gets no tools. */
  oneShot: boolean;
  questionCap: number;
  handOffFolder: string;
  /** What a session's commands see beside the variables of a process that it may share. */
  shellEnvironment: Record<string, string>;
  workerContractPrompt: string;
  /** On another machine, where the session works on while the app is closed or out of reach. */
  worksAlone?: boolean;
  sensitiveFilePolicyPath?: string;
  sensitiveSecretRoot?: string;
}

/** Whether a response header tells of a quota. */
export function isRateLimitHeader(name: string): boolean {
  return /^(?:anthropic-ratelimit|x-ratelimit)-/.test(name);
}
