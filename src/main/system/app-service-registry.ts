import { randomUUID } from 'node:crypto';

export const MAX_SERVICES = 512;

interface AppServiceRegistration {
  /** Blank for a new one. */
  id?: string;
  /** `server` for a loopback listener, `mcp` for an MCP server, `worker` for a host process, job or preview. */
  kind: 'server' | 'mcp' | 'worker';
  name: string;
  detail?: string;
  /** `thread` for work bound to a thread; `app` when absent. */
  scope?: 'app' | 'thread';
  projectId?: string;
  threadId?: string;
  pid?: number;
  port?: number;
  url?: string;
  stop?(): Promise<void>;
}

interface AppServiceRow {
  id: string;
  kind: AppServiceRegistration['kind'];
  name: string;
  detail: string | null;
  scope: 'app' | 'thread';
  projectId: string | null;
  threadId: string | null;
  pid: number | null;
  port: number | null;
  url: string | null;
  startedAt: number;
  stoppable: boolean;
}

interface AppService {
  row: AppServiceRow;
  stop: (() => Promise<void>) | undefined;
}

/** The long-lived runtimes that the process table doesn't show as the app's: people see and stop them beside it. */
export class AppServiceRegistry {
  private readonly services = new Map<string, AppService>();

  /** Answers the id. Registering a held id replaces the row but not the time it started. */
  register(registration: AppServiceRegistration): string {
    const id = registration.id?.trim() || randomUUID();
    const {
      kind,
      name,
      detail = null,
      scope = 'app',
      projectId = null,
      threadId = null,
      pid = null,
      port = null,
      url = null,
    } = registration;
    const startedAt = this.services.get(id)?.row.startedAt ?? Date.now();
    const row: AppServiceRow = {
      id,
      kind,
      name,
      detail,
      scope,
      projectId,
      threadId,
      pid,
      port,
      url,
      startedAt,
      stoppable: registration.stop !== undefined,
    };
    // A map keeps the order of insertion, so the service moves to the newest place.
    this.services.delete(id);
    this.services.set(id, { row, stop: registration.stop?.bind(registration) });
    for (const oldest of this.services.keys()) {
      if (this.services.size <= MAX_SERVICES) break;
      this.services.delete(oldest);
    }
    return id;
  }

  unregister(id: string): void {
    this.services.delete(id);
  }

  /** Oldest first. */
  list(): AppServiceRow[] {
    return Array.from(this.services.values(), ({ row }) => row).toSorted((a, b) => a.startedAt - b.startedAt);
  }

  /** Runs the service's own stop action; the service takes itself off the list when it has ended. */
  async stop(id: string): Promise<void> {
    const service = this.services.get(id);
    if (service === undefined) throw new Error(`Service ${id} is not running`);
    if (service.stop === undefined) throw new Error(`Service ${service.row.name} cannot be stopped here`);
    await service.stop();
  }
}

/** One list for the whole process. */
export const appServiceRegistry = new AppServiceRegistry();
