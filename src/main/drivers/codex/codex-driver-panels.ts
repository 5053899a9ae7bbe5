/*
 * Finds out whether Codex can use the computer and turns the answer into extra arguments for a
 * server that is about to start. A cached answer is returned at once, and an old one is refreshed
 * in the background; without one the caller waits. Fresh and cached answers pass through the same
 * note, which sets the driver's flag and logs only when the text differs from the last one logged.
 */
import {
  type CodexComputerUse,
  codexComputerUseAgeMs,
  peekCodexComputerUse,
  refreshCodexComputerUse,
} from './codex-computer-use.ts';
import type { CodexBaseHost } from './codex-base-host.ts';
import type { CodexDriver } from './codex-driver.ts';

const COMPUTER_USE_STALE_MS = 10 * 60_000;
/** What was logged last, by whichever driver: the device has one answer. */
const lastNote = { text: '' };

/** Codex's own computer use. */
export class CodexDriverPanels {
  readonly #driver: CodexDriver;
  readonly #base: CodexBaseHost;

  constructor(driver: CodexDriver, base: CodexBaseHost) {
    this.#driver = driver;
    this.#base = base;
  }

  /** Only the first launch of the process waits for an answer. */
  async #codexComputerUse(): Promise<CodexComputerUse> {
    const key = this.#driver.codexHomeKey();
    const known = peekCodexComputerUse(key);
    if (!known) return this.refreshComputerUse(key);
    // The refresh is not awaited, so this caller still gets the old answer.
    if ((codexComputerUseAgeMs(key) ?? 0) > COMPUTER_USE_STALE_MS) void this.refreshComputerUse(key);
    this.#noteComputerUse(known);
    return known;
  }

  async refreshComputerUse(key: string): Promise<CodexComputerUse> {
    const readiness = await refreshCodexComputerUse(key, { env: await this.#driver.processEnvironment() });
    this.#noteComputerUse(readiness);
    return readiness;
  }

  #noteComputerUse({ available, reason }: CodexComputerUse): void {
    this.#driver.computerUseLogged = available;
    const note = `${available}:${reason}`;
    if (note === lastNote.text) return;
    lastNote.text = note;
    this.#base.log.info(`Codex computer use ${available ? 'enabled' : 'unavailable'}: ${reason}`);
  }

  async computerUseConfigArgs(): Promise<string[]> {
    const { configOverrides } = await this.#codexComputerUse();
    // Overrides a and b become -c, a, -c, b.
    return configOverrides.flatMap((override) => ['-c', override]);
  }
}
