import { OPENCODE_HARNESS_ID } from '../../../lib/opencode-version.ts';
import type {
  AgentDriver,
  CheapModelRequest,
  CheapModelResult,
  IsolatedSession,
  ModelCandidate,
  TitleAttempt,
  TitleRequest,
} from '../../../lib/types/driver.ts';
import type { ProviderCatalog } from '../../../lib/types/provider-catalog.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import type { StorageEngine } from '../../storage/storage-engine.ts';
import { AuxiliaryVerdictStore } from '../auxiliary-verdict-store.ts';
import { askCheapModel, type OneShotHost, pingModel, runOneShotWithCandidates } from '../one-shot-runs.ts';
import { sanitizeGeneratedTitle, titlePrompt } from '../prompt-text.ts';
import { TitleTurnRegistry } from '../title-turn-registry.ts';

const FIRST_FREE_MODEL = 'big-pickle';
/** Each attempt starts a server. */
const MAX_FREE_MODELS = 3;

type Driver = Pick<AgentDriver, 'name' | 'sendPrompt' | 'loadMessages' | 'abort'> & {
  createIsolatedSession(projectPath: string, title: string, isSmallJob: boolean): Promise<IsolatedSession>;
  deleteSession(projectPath: string, sessionId: string): Promise<void>;
};

/** Titles, summaries and pings: one question each, without tools, in a session that is deleted afterwards. */
export class SmallJobs {
  readonly sessions = new TitleTurnRegistry();
  lastTitleAttempts: readonly TitleAttempt[] = [];
  readonly #host: OneShotHost;
  #freeModels = [FIRST_FREE_MODEL];

  constructor(driver: Driver, storage: StorageEngine) {
    this.#host = {
      driverName: driver.name,
      titleTurns: this.sessions,
      quotaBlocks: new AuxiliaryVerdictStore({ filePath: storage.resolve('auxiliary/verdicts.json') }),
      createSession: async (path, title) => (await driver.createIsolatedSession(path, title, true)).sessionId,
      sendPrompt: (path, options) => driver.sendPrompt(path, options),
      requireSession: async (path, sessionId) => ({ messages: await driver.loadMessages(path, sessionId) }),
      abort: (path, sessionId) => driver.abort(path, sessionId),
      deleteSession: (path, sessionId) => driver.deleteSession(path, sessionId),
    };
  }

  noteCatalogs(catalogs: readonly ProviderCatalog[]): void {
    const models = catalogs.find(({ id }) => id === OPENCODE_HARNESS_ID)?.models ?? [];
    this.#freeModels = [FIRST_FREE_MODEL, ...models.map(({ id }) => id).filter((id) => id.endsWith('-free'))];
  }

  provideCheapModel(projectPath: string, request: CheapModelRequest): Promise<CheapModelResult> {
    return askCheapModel(request, (...run) =>
      runOneShotWithCandidates(this.#host, projectPath, request, this.#candidates(request), ...run),
    );
  }

  async generateTitle(projectPath: string, request: TitleRequest): Promise<string | null> {
    const { value, attempts } = await runOneShotWithCandidates(
      this.#host,
      projectPath,
      request,
      this.#candidates(request),
      titlePrompt(request.message),
      sanitizeGeneratedTitle,
    );
    this.lastTitleAttempts = attempts;
    return value;
  }

  ping(projectPath: string, settings: ThreadSettings): Promise<unknown> {
    return pingModel(this.#host.driverName, (...run) =>
      runOneShotWithCandidates(this.#host, projectPath, { settings, keepsEffort: true }, [], ...run),
    );
  }

  /** The free models are OpenCode's own service, which gets no word of a conversation that the user holds elsewhere. */
  #candidates({ candidates, settings }: Pick<TitleRequest, 'candidates' | 'settings'>): ModelCandidate[] {
    if (candidates?.length) return candidates;
    if (!settings.providerId?.startsWith(OPENCODE_HARNESS_ID)) return [];
    return this.#freeModels.slice(0, MAX_FREE_MODELS).map((modelId) => ({ providerId: OPENCODE_HARNESS_ID, modelId }));
  }
}
