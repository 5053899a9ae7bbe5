import type { ModelCandidate } from '../../../lib/types/driver.ts';
import type { CodexDriver } from './codex-driver.ts';

/** OpenAI's families of small models, smallest first. */
const SMALL_MODELS = [/\bnano\b/, /\bmini\b/, /\bluna\b/];
const MAX_CANDIDATES = 2;

/** The models for small jobs. */
export class CodexDriverTitle {
  readonly #driver: CodexDriver;

  constructor(driver: CodexDriver) {
    this.#driver = driver;
  }

  /** Cheapest first, and of one family the newest first, as Codex lists them. */
  async cheapestCandidate(projectPath: string): Promise<ModelCandidate[]> {
    const models = await this.#driver.units.capabilities.discoverModels(projectPath).catch(() => []);
    const small = SMALL_MODELS.flatMap((family) => models.filter(({ id }) => family.test(id)));
    return small.slice(0, MAX_CANDIDATES).map(({ providerId, id }) => ({ providerId, modelId: id }));
  }
}
