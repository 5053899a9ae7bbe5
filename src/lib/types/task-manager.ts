/** One of a thread's own processes. */
export interface ThreadProcess {
  pid: number;
  /** Zero for what the app started itself. */
  parentPid: number;
  command: string;
  startedAt: number;
  scope: 'thread' | 'app';
}

/** A process that the app or an agent of it started. */
export interface TaskManagerProcess extends ThreadProcess {
  cwd: string;
  projectId: string | null;
  projectName?: string;
  threadId: string | null;
  threadTitle?: string;
  /** Listening TCP ports. */
  ports: number[];
  cpuPercent: number | null;
  memoryBytes: number | null;
}

/** A runtime of the app's own, which may have no process of its own. */
export interface TaskManagerService {
  id: string;
  kind: 'server' | 'mcp' | 'worker';
  name: string;
  detail: string | null;
  scope: 'app' | 'thread';
  projectId: string | null;
  projectName?: string;
  threadId: string | null;
  threadTitle?: string;
  pid: number | null;
  port: number | null;
  url: string | null;
  startedAt: number;
  stoppable: boolean;
  cpuPercent: number | null;
  memoryBytes: number | null;
}

/** The process behind a page. */
export interface TaskManagerSurface {
  pid: number;
  kind: 'window' | 'browser';
  title: string;
  url: string;
  cpuPercent: number | null;
  memoryBytes: number | null;
}

export interface PowerState {
  source: 'battery' | 'ac';
  /** Known on macOS only. */
  thermalState: string;
}

/** All that the app runs at one moment. */
export interface TaskManagerSnapshot {
  /** Oldest first, as the services are. */
  processes: TaskManagerProcess[];
  services: TaskManagerService[];
  /** Busiest first. */
  surfaces: TaskManagerSurface[];
  power: PowerState;
  sampledAt: number;
}
