import type { Windows } from '../../shell/index.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import { Logger } from '../base/logger.ts';
import type { BootstrapState } from './boot-state.ts';
import { startupTelemetry, trackStartupStep } from './startup-telemetry.ts';

/**
 * In this order; the steps of one phase run side by side. `foundations` is what the services ask as they start, `services`
 * is what the user can see is missing, and `upkeep` is nobody waiting for.
 */
const PHASES = ['foundations', 'services', 'upkeep'] as const;
type BootPhase = (typeof PHASES)[number];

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
  readonly #steps = new Map<BootPhase, BootStep[]>(PHASES.map((phase) => [phase, []]));
  readonly #ready = Promise.withResolvers<void>();

  constructor(options: PostPaintBootOptions) {
    this.#options = options;
  }

  /** For pages: settles once every feature is there, or known to be missing. */
  get ready(): Promise<void> {
    return this.#ready.promise;
  }

  add(phase: BootPhase, name: string, run: () => unknown): void {
    this.#steps.get(phase)?.push({ name, run });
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

  async #runPhase(phase: BootPhase, recovered: () => Promise<unknown>): Promise<void> {
    const { state } = this.#options;
    await recovered();
    if (state.quitCleanupStarted || state.startupRecovery) return;
    await Promise.all(
      (this.#steps.get(phase) ?? []).map(async ({ name, run }) => {
        try {
          await trackStartupStep(`boot:${name}`, async () => run());
        } catch (error) {
          state.startupServicesFailed = true;
          Logger.error(
            'Post-paint service boot failed; app continues with degraded features',
            { service: name },
            error,
          );
        }
      }),
    );
  }
}
