import { Logger } from '../base/logger.ts';
import { QUIT_PHASES, type QuitPhase } from '../core/core.ts';

interface ShutdownStep {
  name: string;
  run(): unknown;
}

/** What the services do when the app quits. Each service adds its step where it is created. */
export class ShutdownPipeline {
  readonly #steps = new Map<QuitPhase, ShutdownStep[]>(QUIT_PHASES.map((phase) => [phase, []]));

  add(phase: QuitPhase, name: string, run: () => unknown): void {
    this.#steps.get(phase)?.push({ name, run });
  }

  /** A step that fails is logged and holds up nothing; the quit failsafe bounds the whole. */
  async run(): Promise<void> {
    for (const phase of QUIT_PHASES) {
      await Promise.all(
        (this.#steps.get(phase) ?? []).map(async ({ name, run }) => {
          try {
            await run();
          } catch (error) {
            Logger.error(`Shutdown step failed: ${name}`, error);
          }
        }),
      );
    }
  }
}
