/** Whether a machine has room for new work. */
export interface AdmissionDecision {
  /** `offload` starts the work in a process of its own; `queue` holds it. */
  action: 'proceed' | 'offload' | 'queue';
  reason: 'enough' | 'cpu-short' | 'cpu-and-memory-short' | 'memory-short';
  /** How idle the processors are: 0 to 100. */
  cpuAvailablePercent: number;
  memoryAvailableBytes: number;
  /** The least that counts as enough. */
  memoryFloorBytes: number;
  totalMemoryBytes: number;
  sampledAt: number;
}

/** What a message to a thread waits for, when it does. */
export interface ThreadResourceGate {
  /** Null when there is room. */
  wait: AdmissionDecision | null;
  target: { kind: 'device' } | { kind: 'vantle'; vantleId: string; name: string };
}
