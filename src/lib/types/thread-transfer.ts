/** A running worker of a thread that moves to another instance. */
export interface HandedOffWorker {
  agentId: string;
  label: string;
  /** `nested` runs inside the thread's harness process, a `pawn` on a thread of its own. */
  kind: 'nested' | 'pawn';
  sessionFile?: string;
  childSessionId?: string;
  modelId?: string;
  thinkingLevel?: string;
  prompt?: string;
}
