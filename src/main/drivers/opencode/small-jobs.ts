/*
 * Answers short side questions, such as a thread's title, by running each in an isolated session
 * of the driver. Every job goes through the shared one-shot runner, which gets a host that maps
 * its steps onto driver calls. The host swaps the caller's project path for a folder in the app's
 * storage. Which models are tried depends on the request, the thread's provider and the free
 * models noted last.
 */
import { OPENCODE_HARNESS_ID } from '../../../lib/opencode-version.ts';
import { FIRST_FREE_MODEL, freeModels } from '../../../lib/providers/free-models.ts';
import type {
  AgentDriver,
  CheapModelRequest,
  CheapModelResult,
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

/** Each attempt starts a server. */
const MAX_FREE_MODELS = 3;
/** A job needs nothing of a project, so it runs where no project's files are read. */
const JOBS_FOLDER = 'auxiliary/opencode';

type Driver = Required<
  Pick<AgentDriver, 'name' | 'createIsolatedSession' | 'sendPrompt' | 'loadMessages' | 'abort' | 'deleteSession'>
>;

/** Titles, summaries and pings: one question each, without tools, in a session that is deleted afterwards. */
export class SmallJobs {
  readonly sessions = new TitleTurnRegistry();
  lastTitleAttempts: readonly TitleAttempt[] = [];
  readonly #host: OneShotHost;
  #freeModels = [FIRST_FREE_MODEL];

  constructor(driver: Driver, storage: StorageEngine) {
    const folder = storage.resolve(JOBS_FOLDER);
    this.#host = {
      driverName: driver.name,
      titleTurns: this.sessions,
      quotaBlocks: new AuxiliaryVerdictStore({ filePath: storage.resolve('auxiliary/verdicts.json') }),
      // The folder is created first, since the server for the isolated session is started in it.
      async createSession(_path, title) {
        await storage.ensureDirectory(JOBS_FOLDER);
        return (await driver.createIsolatedSession(folder, title)).sessionId;
      },
      sendPrompt: (_path, options) => driver.sendPrompt(folder, options),
      requireSession: async (_path, sessionId) => ({ messages: await driver.loadMessages(folder, sessionId) }),
      abort: (_path, sessionId) => driver.abort(folder, sessionId),
      deleteSession: (_path, sessionId) => driver.deleteSession(folder, sessionId),
    };
  }

  noteCatalogs(catalogs: readonly ProviderCatalog[]): void {
    // Replaces the earlier list instead of adding to it. The set drops repeated ids and keeps the
    // first free model in front, so it survives the cut in `#candidates`.
    this.#freeModels = [...new Set([FIRST_FREE_MODEL, ...catalogs.flatMap(freeModels).map(({ id }) => id)])];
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
    // Also kept when no title came out, so that the failed attempts can be looked up.
    this.lastTitleAttempts = attempts;
    return value;
  }

  ping(projectPath: string, settings: ThreadSettings): Promise<unknown> {
    // Passes no candidates, so that no free model answers in place of the settings being pinged.
    return pingModel(this.#host.driverName, (...run) =>
      runOneShotWithCandidates(this.#host, projectPath, { settings, keepsEffort: true }, [], ...run),
    );
  }

  /** The free models are OpenCode's own service, which gets no word of a conversation that the user holds elsewhere. */
  #candidates({ candidates, settings }: Pick<TitleRequest, 'candidates' | 'settings'>): ModelCandidate[] {
    // Candidates named by the request win. Without them, a thread of another provider, or of none,
    // gets an empty list. For OpenCode's own, five known free models would give the first three.
    if (candidates?.length) return candidates;
    if (!settings.providerId?.startsWith(OPENCODE_HARNESS_ID)) return [];
    return this.#freeModels.slice(0, MAX_FREE_MODELS).map((modelId) => ({ providerId: OPENCODE_HARNESS_ID, modelId }));
  }
}
