export interface HarnessRelease {
  projectId: string;
  driverId: string;
  /** Folders the harness may hold resources in. */
  paths: string[];
}

interface Entry {
  projectId: string;
  driverId: string;
  paths: Set<string>;
  idleSince?: number;
  released: boolean;
}

/** Tells when a harness has been quiet in a project for long enough. One that is busy there keeps no other one alive. */
export class HarnessIdleLedger {
  private readonly entries = new Map<string, Entry>();

  /** Harnesses that may still hold resources. */
  pending(): number {
    return [...this.entries.values()].filter(({ paths }) => paths.size > 0).length;
  }

  notePath(projectId: string, driverId: string, projectPath: string): void {
    const key = `${projectId}\0${driverId}`;
    const entry = this.entries.get(key) ?? { projectId, driverId, paths: new Set(), released: false };
    entry.paths.add(projectPath);
    this.entries.set(key, entry);
  }

  /** Without a driver, every harness of the project has work. */
  markActive(projectId: string, driverId?: string): void {
    for (const entry of this.entries.values()) {
      if (entry.projectId !== projectId || (driverId !== undefined && entry.driverId !== driverId)) continue;
      delete entry.idleSince;
      entry.released = false;
    }
  }

  /** Each harness is released once until it works again. */
  releaseDue(now: number, graceMs: number): HarnessRelease[] {
    const due: HarnessRelease[] = [];
    for (const entry of this.entries.values()) {
      if (entry.released) continue;
      entry.idleSince ??= now;
      if (now - entry.idleSince < graceMs) continue;
      delete entry.idleSince;
      entry.released = true;
      if (entry.paths.size > 0)
        due.push({ projectId: entry.projectId, driverId: entry.driverId, paths: [...entry.paths] });
      entry.paths.clear();
    }
    return due;
  }
}
