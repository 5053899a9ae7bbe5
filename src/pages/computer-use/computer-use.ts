import type { CuaBridgeStatus, CuaUpdateCheck, CuaUpdateProgress } from '../../lib/types/computer-use.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';

/** The computer-use driver, as the settings show it. */
class ComputerUse {
  /** Null until it was looked for. */
  readonly status = new Store<CuaBridgeStatus | null>(null);
  readonly isLooking = new Store(false);
  readonly check = new Store<CuaUpdateCheck | null>(null);
  /** Of the update that runs, or that ran last. */
  readonly progress = new Store<CuaUpdateProgress | null>(null);
  readonly #workspace: Pick<Workspace, 'api' | 'notices'>;

  constructor(workspace: Pick<Workspace, 'api' | 'notices'>) {
    this.#workspace = workspace;
    workspace.api.on('utilities:computerUseUpdateProgress', (progress) => this.progress.set(progress));
  }

  async look(): Promise<void> {
    await this.#follow(() => this.#workspace.api.invoke('utilities:computerUseStatus'));
  }

  /** Shown at once: the driver may take seconds to answer. */
  async switch(enabled: boolean): Promise<void> {
    const before = this.status.get();
    this.status.update((status) => status && { ...status, enabled });
    if (!(await this.#follow(() => this.#workspace.api.invoke('utilities:setComputerUse', enabled))))
      this.status.set(before);
  }

  askForUpdate(): Promise<void> {
    const { api, notices } = this.#workspace;
    this.progress.set(null);
    return notices.attempt(async () => this.check.set(await api.invoke('utilities:checkComputerUseUpdate')));
  }

  /** Its failure is told by the progress. */
  async update(): Promise<void> {
    this.progress.set({ state: 'updating', detail: 'Starting' });
    try {
      this.status.set(await this.#workspace.api.invoke('utilities:updateComputerUse'));
      this.check.set(null);
    } catch {
      await this.look();
    }
  }

  /** False when there is no answer. */
  async #follow(ask: () => Promise<CuaBridgeStatus>): Promise<boolean> {
    this.isLooking.set(true);
    const status = await this.#workspace.notices.attempt(ask);
    if (status) this.status.set(status);
    this.isLooking.set(false);
    return status !== undefined;
  }
}

export const computerUseOf = perWorkspace((workspace) => new ComputerUse(workspace));
