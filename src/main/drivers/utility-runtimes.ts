import type { PreparedUtilityRuntime } from '../../lib/types/utility.ts';

/** The utilities that were prepared for the next turn of each session. */
export class UtilityRuntimes {
  readonly #bySession = new Map<string, PreparedUtilityRuntime>();

  of(sessionId: string): PreparedUtilityRuntime | undefined {
    return this.#bySession.get(sessionId);
  }

  /** Cleans up what the session had before. */
  async bind(sessionId: string, runtime: PreparedUtilityRuntime | null): Promise<void> {
    const bound = this.#bySession.get(sessionId);
    if (bound?.id === runtime?.id) return;
    if (runtime) this.#bySession.set(sessionId, runtime);
    else this.#bySession.delete(sessionId);
    await bound?.cleanup();
  }

  cleanUpAll(onError: (error: unknown) => void): void {
    for (const runtime of this.#bySession.values()) runtime.cleanup().catch(onError);
    this.#bySession.clear();
  }
}

/** Fills in where the runtime's files lie, which was not known when its arguments and variables were written. */
export function resolveRuntimePlaceholders(value: string, runtime: PreparedUtilityRuntime): string {
  return value
    .replaceAll('{{runtime-directory}}', () => runtime.directory)
    .replace(/\{\{config:([^}]*)\}\}/g, (_, id: string) => {
      const path = runtime.configPaths[id];
      if (path === undefined) throw new Error(`Utility runtime config is unavailable: ${id}`);
      return path;
    });
}
