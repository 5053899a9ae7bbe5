/*
 * Builds the list of providers and models for Codex threads, and the launch settings that make the
 * user's own providers known to Codex. The list joins OpenAI's models, discovered through the
 * capabilities unit or taken from the bundled catalog, with the enabled base-URL providers. Both
 * ways to OpenAI's models need the context windows, which come from a Codex command and are cached
 * on the driver per Codex home. The overlay is separate: it turns the same enabled providers into
 * environment variables and `-c` arguments.
 */
import { SingleFlight } from '../../../lib/async/single-flight.ts';
import { tomlValue } from '../../../lib/formats/toml-value.ts';
import { apiKeyEnvVarFor } from '../../../lib/providers/custom-provider-id.ts';
import type { BaseUrlProvider } from '../../../lib/types/providers/base-url-provider.ts';
import type { ProviderCatalog } from '../../../lib/types/provider-catalog.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import { baseUrlModels } from '../base-url-models.ts';
import {
  type CodexWindowCatalog,
  emptyCodexWindowCatalog,
  fallbackCodexModels,
  parseCodexWindowCatalog,
  THINKING_PRESETS,
} from './codex-models.ts';
import { runHarnessCommand } from '../harness-runtime.ts';
import type { CodexBaseHost } from './codex-base-host.ts';
import type { CodexDriver } from './codex-driver.ts';
import { withoutProjectSettings } from './codex-project-trust.ts';

const WINDOW_CATALOG_LIFETIME_MS = 5 * 60_000;
const WINDOW_READ_TIMEOUT_MS = 20_000;
const WINDOW_READ_MAX_BYTES = 8 * 1024 * 1024;

/** What a launch needs to know the user's own providers. */
export interface CodexProviderOverlay {
  env: Record<string, string>;
  args: string[];
}

/** The providers and models a thread can choose. */
export class CodexDriverCatalog {
  readonly #driver: CodexDriver;
  readonly #base: CodexBaseHost;
  readonly #reads = new SingleFlight<CodexWindowCatalog>();

  constructor(driver: CodexDriver, base: CodexBaseHost) {
    this.#driver = driver;
    this.#base = base;
  }

  async listProviders(projectPath: string): Promise<ProviderCatalog[]> {
    // Read before the models, although discovery asks for it again: that later call normally finds
    // the fresh cache entry, and the fallback list needs the windows at hand.
    const windows = await this.codexWindowCatalog(projectPath);
    const custom = await this.#driver.baseUrlProviders.listEnabled(this.#base.id);
    return [
      {
        id: 'openai',
        name: 'OpenAI',
        harnessId: this.#base.id,
        ...(await this.#openAiModels(projectPath, windows)),
      },
      ...custom.map((provider) => customCatalog(provider, this.#base.id)),
    ];
  }

  /** Never fails; without an answer from Codex it is empty. */
  async codexWindowCatalog(projectPath: string, force = false): Promise<CodexWindowCatalog> {
    const { codexWindowsByHome } = this.#driver;
    // The cache is keyed by home and not by project, so projects that use the same home share one
    // reading.
    const home = this.#driver.codexHomeKey();
    const known = codexWindowsByHome.get(home);
    // `force` skips this age check alone; the read below still goes through `#reads` under the
    // home's key.
    if (!force && known && Date.now() - known.readAt < WINDOW_CATALOG_LIFETIME_MS) return known.catalog;
    return this.#reads.run(home, async () => {
      try {
        const catalog = await this.#readCodexWindowCatalog(projectPath);
        // Stored after success alone. A failure gives the caller an empty catalog but leaves the
        // cache as it was, so the next call without a fresh entry tries again.
        codexWindowsByHome.set(home, { catalog, readAt: Date.now() });
        return catalog;
      } catch (error) {
        this.#base.log.info('Codex context window catalog unavailable', error instanceof Error ? error.message : error);
        return emptyCodexWindowCatalog();
      }
    });
  }

  async #readCodexWindowCatalog(projectPath: string): Promise<CodexWindowCatalog> {
    const { stdout } = await runHarnessCommand(
      'codex',
      [...(await withoutProjectSettings(projectPath)), 'debug', 'models'],
      {
        cwd: projectPath,
        env: await this.#driver.processEnvironment(),
        timeoutMs: WINDOW_READ_TIMEOUT_MS,
        maxOutputBytes: WINDOW_READ_MAX_BYTES,
      },
    );
    // Output that is not JSON throws, and `codexWindowCatalog` turns that into the empty catalog.
    return parseCodexWindowCatalog(JSON.parse(stdout));
  }

  /**
   * Keys travel in the environment, never on the command line, and so do headers, which may hold one. A provider whose key can't
   * be read is left out, for the others still work; for the `wanted` one this fails.
   */
  async customProviderOverlay(wanted?: string): Promise<CodexProviderOverlay> {
    const { baseUrlProviders, secretVault } = this.#driver;
    const overlay: CodexProviderOverlay = { env: {}, args: [] };
    for (const { id, name, baseURL, headers, apiKeyRef, apiKeyEnvVar } of await baseUrlProviders.listEnabled(
      this.#base.id,
    )) {
      // Codex would take it for a path of keys, and refuse to start for anybody.
      if (id.includes('.')) continue;
      // Stays undefined for a provider without a key reference or variable name. Such a provider
      // is still passed on, just without `env_key`.
      let key;
      try {
        key = apiKeyRef && apiKeyEnvVar ? await secretVault.resolve(apiKeyRef) : undefined;
      } catch (error) {
        // A launch for this very provider can't go on without its key, so the error reaches the
        // caller.
        if (id === wanted) throw error;
        this.#base.log.info('Codex provider left out, its key could not be read:', id, error);
        continue;
      }
      if (key && apiKeyEnvVar) overlay.env[apiKeyEnvVar] = key;
      // Each header value gets a variable of its own. If `apiKeyEnvVarFor` gives `ACME_API_KEY`, a
      // first header `X-Org` is stored in `ACME_0_X_ORG`. The index keeps `x-a` and `x_a` apart,
      // which both become `X_A`.
      const headerVariables = Object.entries(headers ?? {}).map(([header, value], index) => {
        const variable = apiKeyEnvVarFor(id).replace(
          /API_KEY$/,
          `${index}_${header.toUpperCase().replace(/\W/g, '_')}`,
        );
        overlay.env[variable] = value;
        return [header, variable] as const;
      });
      // `env_key` and `env_http_headers` hold names of variables, not their values, so these
      // settings can stand on the command line. They must match the names put into `overlay.env`
      // above.
      const settings = withoutAbsent({
        name,
        base_url: baseURL,
        // The only interface that Codex still speaks; with another name it refuses to start.
        wire_api: 'responses',
        env_key: key ? apiKeyEnvVar : undefined,
        env_http_headers: headerVariables.length > 0 ? Object.fromEntries(headerVariables) : undefined,
      });
      // Each field adds two arguments, for example `-c` and then `model_providers.acme.base_url=…`
      // with the value written as TOML.
      for (const [field, value] of Object.entries(settings))
        if (value !== undefined) overlay.args.push('-c', `model_providers.${id}.${field}=${tomlValue(value)}`);
    }
    return overlay;
  }

  async #openAiModels(
    projectPath: string,
    windows: CodexWindowCatalog,
  ): Promise<Pick<ProviderCatalog, 'models' | 'catalogStatus' | 'catalogMessage'>> {
    try {
      const models = await this.#driver.units.capabilities.discoverModels(projectPath);
      // An empty list is treated like a failed discovery and falls through to the bundled models,
      // so the provider doesn't appear with nothing to choose.
      if (models.length > 0) return { models };
    } catch (error) {
      this.#base.log.info(
        'Codex model discovery fell back to the bundled catalog',
        error instanceof Error ? error.message : error,
      );
    }
    // A model that is missing among these is not gone.
    return {
      models: fallbackCodexModels(windows),
      catalogStatus: 'unavailable',
      catalogMessage: 'Codex could not list its models.',
    };
  }
}

/** Codex knows these models by their provider, too. */
function customCatalog(provider: BaseUrlProvider, harnessId: string): ProviderCatalog {
  const { id, name } = provider;
  // Model `m1` of provider `acme` becomes `acme/m1`, which also keeps equal model names of two
  // providers apart.
  const models = baseUrlModels(provider, THINKING_PRESETS).map((model) => ({ ...model, id: `${id}/${model.id}` }));
  return { id, name, harnessId, models };
}
