import type { Windows } from '../../shell/index.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import { Logger } from '../base/logger.ts';
import { START_PHASES, type StartPhase } from '../core/core.ts';
import type { BootstrapState } from './boot-state.ts';
import { startupTelemetry, trackStartupStep } from './startup-telemetry.ts';

interface BootStep {
  name: string;
  run(): unknown;
}

interface PostPaintBootOptions {
  state: Pick<BootstrapState, 'featuresReady' | 'startupServicesFailed' | 'quitCleanupStarted' | 'startupRecovery'>;
  windows: Pick<Windows, 'all'>;
}

/** What starts behind the first picture. Each service adds its step where it is created. */
export class PostPaintBoot {
  readonly #options: PostPaintBootOptions;
  readonly #steps = new Map<StartPhase, BootStep[]>(START_PHASES.map((phase) => [phase, []]));
  readonly #ready = Promise.withResolvers<void>();

  constructor(options: PostPaintBootOptions) {
    this.#options = options;
  }

  /** For pages: settles once every feature is there, or known to be missing. */
  get ready(): Promise<void> {
    return this.#ready.promise;
  }

  /** A step whose phase has begun already runs at once. */
  add(phase: StartPhase, name: string, run: () => unknown): void {
    const waiting = this.#steps.get(phase);
    if (waiting) waiting.push({ name, run });
    else void this.attempt(name, run);
  }

  /** What fails costs its own feature. Waits while a lost page is mended, but not for the upkeep. */
  async run(recovered: () => Promise<unknown>): Promise<void> {
    const { state, windows } = this.#options;
    await this.#runPhase('foundations', recovered);
    await this.#runPhase('services', recovered);
    state.featuresReady = true;
    startupTelemetry.mark('features:ready');
    this.#ready.resolve();
    for (const { contents } of windows.all()) sendToRenderer(contents, 'app:featuresReady');
    startupTelemetry.mark('workspace:ready');
    void this.#runPhase('upkeep', recovered);
  }

  /** Runs one step now. Undefined when it failed, or when the app is on its way out. */
  async attempt<T>(name: string, run: () => T | Promise<T>): Promise<T | undefined> {
    const { state } = this.#options;
    if (state.quitCleanupStarted) return undefined;
    try {
      return await trackStartupStep(`boot:${name}`, async () => run());
    } catch (error) {
      state.startupServicesFailed = true;
      Logger.error('Post-paint service boot failed; app continues with degraded features', { service: name }, error);
      return undefined;
    }
  }

  async #runPhase(phase: StartPhase, recovered: () => Promise<unknown>): Promise<void> {
    await recovered();
    if (this.#options.state.startupRecovery) return;
    const steps = this.#steps.get(phase) ?? [];
    this.#steps.delete(phase);
    await Promise.all(steps.map(({ name, run }) => this.attempt(name, run)));
  }
}
