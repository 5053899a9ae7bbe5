/*
 * Builds the model catalogs shown for Cline from its web service, the user's own base-URL
 * providers and context windows seen in runs. The remote model lists and the account's plan status
 * are each cached with the time they were obtained, and both go through one bounded request helper
 * that turns a failure into undefined. Callers therefore get the last known models, a fallback or
 * an unknown plan in place of an error. The plan decides which models are listed and whether a
 * plan model must be swapped for a free one.
 */
import { createHash } from 'node:crypto';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { SingleFlight } from '../../../lib/async/single-flight.ts';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { thinkingPresets } from '../../../lib/providers/thinking-levels.ts';
import type { BaseUrlProvider } from '../../../lib/types/providers/base-url-provider.ts';
import type { ModelCandidate } from '../../../lib/types/driver.ts';
import type { CatalogModel, ProviderCatalog } from '../../../lib/types/provider-catalog.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, recordOf, textOf } from '../../../lib/wire-readers.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import { fetchBounded } from '../../base/fetch-bounded.ts';
import { readJson } from '../../base/stored-files.ts';
import { baseUrlModels } from '../base-url-models.ts';
import { CLINE_HARNESS_ID } from './cline-records.ts';

/**
 * Also a key in Cline's stored settings, where readClineAccessToken looks for the sign-in.
 */
export const CLINE_PROVIDER = 'cline';
/**
 * Followed by a slash, it is also the prefix by which usablePassModel recognises the plan's
 * models.
 */
export const CLINE_PASS_PROVIDER = 'cline-pass';

const CLINE_API = 'https://api.cline.bot';
const CLINE_CATALOG_CACHE_TTL_MS = 3_600_000;
const CATALOG_TIMEOUT_MS = 8_000;
const PLAN_KEPT_MS = 300_000;
const PLAN_TIMEOUT_MS = 5_000;
const MAX_ANSWER_BYTES = 4 * 1024 * 1024;
const CLINE_THINKING_PRESETS = thinkingPresets(['low', 'medium', 'high', 'xhigh']);
const REASONING_FAMILIES = /reason|opus|sonnet|gemini|qwen|deepseek|kimi|mimo|laguna/i;
/**
 * The lookahead spares DeepSeek models that can see: "deepseek-v3" matches and counts as text
 * only, "deepseek-vl" does not.
 */
const TEXT_ONLY_FAMILIES = /deepseek(?!.*(?:vl|vision))|coder|gpt-oss|laguna/i;
const CHEAPEST_PASS_MODEL = 'cline-pass/deepseek-v4-flash';

interface RemoteModels {
  recommended: CatalogModel[];
  free: CatalogModel[];
  pass: CatalogModel[];
}

/** Where the service can't be asked, Cline uses the model that the user chose in it. */
const FALLBACK: RemoteModels = {
  recommended: [
    { id: 'default', providerId: CLINE_PROVIDER, name: 'Default', reasoning: false, attachment: true, toolcall: true },
  ],
  free: [],
  pass: [],
};
const UNANSWERED = {
  catalogStatus: 'unavailable',
  catalogMessage: 'Cline could not be asked for its models. It uses the one that is chosen in it.',
} as const;

/** The models that Cline's service offers to the signed-in account. Nothing here rejects. */
export class ClineCatalog {
  readonly #environment: Readonly<Record<string, string | undefined>>;
  readonly #fetching = new SingleFlight<RemoteModels | undefined>();
  /** The service tells no context windows; a run tells that of its model. */
  readonly #observedWindows = new Map<string, number>();
  /**
   * Stays after it expires, because #fetch falls back on it when a newer request brings nothing.
   */
  #remote: { models: RemoteModels; at: number } | undefined;
  /**
   * Bound to a hash of the access token, so a change of account is noticed without keeping the
   * token itself here.
   */
  #plan: { fingerprint: string; at: number; isActive: boolean | undefined } | undefined;

  constructor(environment: Readonly<Record<string, string | undefined>>) {
    this.#environment = environment;
  }

  async list(custom: readonly BaseUrlProvider[], isInstalled: boolean): Promise<ProviderCatalog[]> {
    // Without an installation both values are undefined and nothing is requested, so the fallback
    // and its message apply below.
    const [remote, hasPlan] = isInstalled ? await Promise.all([this.#fetch(), this.#hasPlan()]) : [];
    const { recommended, free, pass } = remote ?? FALLBACK;
    const problem = remote ? {} : UNANSWERED;
    // Free models are listed under both providers; these copies carry the pass provider's id. The
    // plan's own models need a confirmed plan: an unknown one hides them just as a missing one
    // does.
    const passModels = [
      ...free.map((model) => ({ ...model, providerId: CLINE_PASS_PROVIDER })),
      ...(hasPlan ? pass : []),
    ];
    // A model that is both recommended and free appears once, at its recommended place. A provider
    // left without models is dropped.
    const own = [
      { id: CLINE_PROVIDER, name: 'Cline', models: distinct([...recommended, ...free]), ...problem },
      { id: CLINE_PASS_PROVIDER, name: 'ClinePass', models: distinct(passModels) },
    ].filter(({ models }) => models.length > 0);
    return [
      ...own,
      ...custom.map((provider) => ({
        id: provider.id,
        name: provider.name,
        models: baseUrlModels(provider, CLINE_THINKING_PRESETS),
      })),
    ].map((catalog) => ({
      ...catalog,
      harnessId: CLINE_HARNESS_ID,
      models: catalog.models.map((model) =>
        withoutAbsent({ ...model, contextWindow: model.contextWindow ?? this.#observedWindows.get(model.id) }),
      ),
    }));
  }

  /** Answers whether that is news. */
  observeContextWindow(modelId: string, window: number): boolean {
    // The first window seen for a model counts as news, a repeat of the same number does not.
    const isNew = this.#observedWindows.get(modelId) !== window;
    this.#observedWindows.set(modelId, window);
    return isNew;
  }

  /** A free model in place of one of the plan, where the account surely has none. */
  async usablePassModel(modelId: string): Promise<string> {
    // Only a definite false leads to a swap. While the plan is unknown the chosen model stays,
    // since the account may well have it.
    if (!modelId.startsWith(`${CLINE_PASS_PROVIDER}/`) || (await this.#hasPlan()) !== false) return modelId;
    const free = (await this.#fetch())?.free.map(({ id }) => id) ?? [];
    // Prefers a free DeepSeek flash model, then the first free one. With no free models known, the
    // requested id is returned unchanged.
    return free.find((id) => /deepseek.*flash/i.test(id)) ?? free[0] ?? modelId;
  }

  async cheapestCandidates(): Promise<ModelCandidate[]> {
    const { free, pass } = (await this.#fetch()) ?? FALLBACK;
    // At most one candidate from each list, the free one first. The pass model is offered by its
    // exact id, without checking for a plan here.
    const cheapest = [
      free.find(({ id }) => /flash/i.test(id)) ?? free[0],
      pass.find(({ id }) => id === CHEAPEST_PASS_MODEL),
    ];
    return cheapest.flatMap((model) => (model ? [{ providerId: model.providerId, modelId: model.id }] : []));
  }

  /** The last answer, where there is no new one. */
  async #fetch(): Promise<RemoteModels | undefined> {
    if (this.#remote && Date.now() - this.#remote.at < CLINE_CATALOG_CACHE_TTL_MS) return this.#remote.models;
    return this.#fetching.run('catalog', async () => {
      const body = (await this.#get('/api/v1/ai/cline/recommended-models', CATALOG_TIMEOUT_MS))?.body;
      const listed = (key: string, providerId: string) =>
        (listOf(body ?? {}, key) ?? []).flatMap((entry) => mapRemoteClineModel(entry, providerId) ?? []);
      const models = {
        recommended: listed('recommended', CLINE_PROVIDER),
        free: listed('free', CLINE_PROVIDER),
        pass: listed('clinePass', CLINE_PASS_PROVIDER),
      };
      // A failed request also ends as three empty lists. The earlier answer is returned even if
      // expired, and its time is not renewed, so the next call asks again.
      if (Object.values(models).every((list) => list.length === 0)) return this.#remote?.models;
      this.#remote = { models, at: Date.now() };
      return models;
    });
  }

  /** Undefined when the service did not say. */
  async #hasPlan(): Promise<boolean | undefined> {
    const token = await readClineAccessToken(this.#environment['HOME'] || homedir());
    // No readable token means nobody is signed in, which is a definite no and needs no request.
    if (!token) return false;
    const fingerprint = createHash('sha256').update(token).digest('hex');
    // An undefined result is kept for these five minutes too, so a service that does not answer is
    // not asked on every call.
    if (this.#plan?.fingerprint === fingerprint && Date.now() - this.#plan.at < PLAN_KEPT_MS)
      return this.#plan.isActive;
    const answer = await this.#get('/api/v1/users/me/plan', PLAN_TIMEOUT_MS, { Authorization: `Bearer ${token}` });
    // A 404 counts as an answer: it has no body, so the plan lookup finds no record and yields
    // false. Other failures, such as a 500, leave the status undefined.
    const isTold = answer?.body !== undefined || answer?.status === 404;
    const isActive = isTold ? isRecord(recordOf(answer.body ?? {}, 'data')?.['plan']) : undefined;
    this.#plan = { fingerprint, at: Date.now(), isActive };
    return isActive;
  }

  /** Only a success has a body. */
  async #get(
    path: string,
    timeoutMs: number,
    headers: Record<string, string> = {},
  ): Promise<{ status: number; body?: UnknownRecord } | undefined> {
    // Trailing slashes are cut because each path begins with one.
    const base = (this.#environment['RERORUV_CLINE_API_URL'] || CLINE_API).replace(/\/+$/, '');
    const answer = await fetchBounded(base + path, { timeoutMs, headers, maxBytes: MAX_ANSWER_BYTES }).catch(
      () => undefined,
    );
    if (!answer) return undefined;
    const body = answer.status < 300 ? parseJson(answer.body.toString()) : undefined;
    return { status: answer.status, ...(isRecord(body) && { body }) };
  }
}

/**
 * Entries without an id give undefined, which the flatMap in #fetch turns into nothing.
 */
function mapRemoteClineModel(entry: unknown, providerId: string): CatalogModel | undefined {
  const id = isRecord(entry) ? textOf(entry, 'id') : undefined;
  if (!isRecord(entry) || !id) return undefined;
  const name = textOf(entry, 'name') || id;
  const reasoning = REASONING_FAMILIES.test(`${id} ${name}`);
  const capabilities = recordOf(entry, 'capabilities');
  // What the service states wins over the guess from the id, and "vision" over "attachment". Only
  // an explicit false below denies images.
  const seesImages = capabilities?.['vision'] ?? capabilities?.['attachment'] ?? !TEXT_ONLY_FAMILIES.test(id);
  return {
    id,
    providerId,
    name,
    reasoning,
    ...(reasoning && { thinkingPresets: CLINE_THINKING_PRESETS }),
    attachment: seesImages !== false,
    toolcall: true,
  };
}

async function readClineAccessToken(home: string): Promise<string | undefined> {
  const file = await readJson(join(home, '.cline/data/settings/providers.json')).catch(() => undefined);
  // Walks down one key at a time; a missing or malformed level makes the rest undefined instead of
  // throwing.
  const auth = ['providers', CLINE_PROVIDER, 'settings', 'auth'].reduce<unknown>(
    (value, key) => (isRecord(value) ? value[key] : undefined),
    file,
  );
  return isRecord(auth) ? textOf(auth, 'accessToken') : undefined;
}

function distinct(models: readonly CatalogModel[]): CatalogModel[] {
  // Keeps the first model of each id, so the order of the joined lists decides which copy
  // survives.
  return models.filter((model, index) => models.findIndex(({ id }) => id === model.id) === index);
}
