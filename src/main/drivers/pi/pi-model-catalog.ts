import { createHash } from 'node:crypto';
import { withTimeout } from '../../../lib/async/timing.ts';
import { apiKeyEnvVarFor } from '../../../lib/providers/custom-provider-id.ts';
import { generateId } from '../../../lib/ids.ts';
import { freeModels } from '../../../lib/providers/free-models.ts';
import { thinkingPresets } from '../../../lib/providers/thinking-levels.ts';
import type { BaseUrlProvider } from '../../../lib/types/providers/base-url-provider.ts';
import type { HarnessCommand, ModelCandidate } from '../../../lib/types/driver.ts';
import type { CatalogModel, ProviderCatalog } from '../../../lib/types/provider-catalog.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, numberOf, recordOf, textOf } from '../../../lib/wire-readers.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import { runHarnessCommand } from '../harness-runtime.ts';
import { piProviderNames } from './accounts/provider-names.ts';
import { AGENT_DIR_VARIABLE, readAgentFile } from './pi-agent-files.ts';
import { piEnvironment, startPiProcess } from './pi-process.ts';
import { piCustomProvidersExtension } from './pi-providers-extension.ts';
import { localRpcTransport, PiRpcClient } from './pi-rpc-client.ts';
import { PI_ID, type PiUnitHost } from './pi-units.ts';

const CHEAP_DISCOVERY_TIMEOUT_MS = 5_000;
const CATALOG_REFRESH_TIMEOUT_MS = 60_000;

/** The user's providers that Pi does not find in the account's own files. */
export interface ProviderOverlay {
  providers: BaseUrlProvider[];
  /** Their keys, by variable. */
  env: Record<string, string>;
}

/** What the driver's account can use; every read is of that account's own files. */
export class PiModelCatalog {
  readonly #host: PiUnitHost;
  /** What the last discovery found, and of which connections: a title must not wait for another. */
  #known: { fingerprint: string | null; catalogs: ProviderCatalog[] } | undefined;

  constructor(host: PiUnitHost) {
    this.#host = host;
  }

  async listProviders(projectPath: string): Promise<ProviderCatalog[]> {
    const [connected, fingerprint] = await Promise.all([this.#connected(), this.providerCatalogFingerprint()]);
    if (connected?.size === 0) return [];
    const names = await piProviderNames();
    const nameOf = (id: string) => connected?.get(id)?.name ?? names[id] ?? id;
    const catalogsOf = (models: readonly UnknownRecord[]) =>
      [...Map.groupBy(models.flatMap(mapPiModel), ({ providerId }) => providerId)]
        // Connections that could not be read hide nothing.
        .filter(([id]) => connected?.has(id) ?? true)
        .map(([id, listed]) => ({ id, name: nameOf(id), harnessId: PI_ID, models: listed }));
    try {
      const catalogs = catalogsOf(await this.#askPi(projectPath, (client) => client.getAvailableModels()));
      this.#known = { fingerprint, catalogs };
      return catalogs;
    } catch (error) {
      this.#host.log.dev('Pi provider discovery failed, using fallback catalog', error);
      const known = this.#known;
      if (known && fingerprint !== null && known.fingerprint === fingerprint) return known.catalogs;
      return catalogsOf([...(connected?.values() ?? [])].flatMap(({ models }) => models)).map((catalog) => ({
        ...catalog,
        catalogStatus: 'unavailable',
        catalogMessage: 'Pi could not list its models.',
      }));
    }
  }

  /** Free models of the provider that a thread uses: no other one gets a word of it. */
  async cheapCandidateModels(projectPath: string, usedProviderId: string | undefined): Promise<ModelCandidate[]> {
    const known = this.#known;
    const catalogs =
      known && known.fingerprint === (await this.providerCatalogFingerprint())
        ? known.catalogs
        : await withTimeout(this.listProviders(projectPath), CHEAP_DISCOVERY_TIMEOUT_MS, 'Too slow').catch(() => []);
    return catalogs
      .filter((catalog) => catalog.id === usedProviderId)
      .flatMap(freeModels)
      .map(({ id, providerId }) => ({ providerId, modelId: id }));
  }

  /** Changes with the account's connections and their models; null when they cannot be read. */
  async providerCatalogFingerprint(): Promise<string | null> {
    const connected = await this.#connected();
    return connected ? digestOf([...connected].sort(([left], [right]) => left.localeCompare(right))) : null;
  }

  /** Changes with all that a running Pi has read of the account's providers, their addresses and keys too. */
  async providerSignature(overlay: ProviderOverlay): Promise<string> {
    const read = (name: string) => readAgentFile(this.#host.agentDirectory, name).catch(() => ({}));
    const [models, credentials] = await Promise.all([read('models.json'), read('auth.json')]);
    // Pi renews the tokens of a sign-in by itself.
    const keys = Object.entries(credentials).map(([id, entry]) => [id, isRecord(entry) && entry['key']]);
    return digestOf([overlay, models, keys]);
  }

  /** Pi asks its providers for their models only every few hours unless it is told to. */
  async refreshModelCatalog(): Promise<void> {
    const env = await piEnvironment(this.#host);
    await runHarnessCommand('pi', ['update', '--models'], {
      env,
      bundledEntry: 'cli',
      timeoutMs: CATALOG_REFRESH_TIMEOUT_MS,
    });
  }

  async listCommands(projectPath: string): Promise<HarnessCommand[]> {
    const commands = await this.#askPi(projectPath, (client) => client.getCommands()).catch((error: unknown) => {
      this.#host.log.dev('Pi command discovery failed:', error);
      return [];
    });
    return commands.flatMap((command) => {
      const [name, description] = [textOf(command, 'name'), textOf(command, 'description')];
      return name
        ? withoutAbsent({ name, description, source: command['source'] === 'skill' ? 'skill' : undefined })
        : [];
    });
  }

  async resolveOverlayProviders(): Promise<ProviderOverlay> {
    const { baseUrlProviders, secretVault, log } = this.#host;
    const overlay: ProviderOverlay = { providers: [], env: {} };
    for (const provider of await this.#customProviders().catch(() => [])) {
      let key;
      try {
        key = await (provider.apiKeyRef
          ? secretVault.resolve(provider.apiKeyRef)
          : baseUrlProviders.readNativeApiKey(PI_ID, provider.id).catch(() => undefined));
      } catch (error) {
        // The account's other providers still work.
        log.dev('Pi provider left out, its key could not be read:', provider.id, error);
        continue;
      }
      const apiKeyEnvVar = key && key !== 'local' ? (provider.apiKeyEnvVar ?? apiKeyEnvVarFor(provider.id)) : undefined;
      if (apiKeyEnvVar && key) overlay.env[apiKeyEnvVar] = key;
      overlay.providers.push({ ...provider, apiKeyEnvVar });
    }
    return overlay;
  }

  /** Answers the paths to load: none without such providers. */
  async materializeProvidersExtension(sessionId: string, { providers }: ProviderOverlay): Promise<string[]> {
    if (providers.length === 0) return [];
    return [
      await this.#host.units.tdlFiles.writeModule(sessionId, 'providers.ts', piCustomProvidersExtension(providers)),
    ];
  }

  /** Asks a Pi that lives for this one question. */
  async #askPi<T>(projectPath: string, ask: (client: PiRpcClient) => Promise<T>): Promise<T> {
    const id = `discovery-${generateId()}`;
    const overlay = await this.resolveOverlayProviders();
    let client: PiRpcClient | undefined;
    try {
      const child = await startPiProcess(this.#host, projectPath, {
        args: ['--no-session', '--no-mcp'],
        extensionPaths: await this.materializeProvidersExtension(id, overlay),
        isTrusted: await this.#host.projectPrograms.mayLoad(PI_ID, projectPath),
        variables: overlay.env,
      });
      client = new PiRpcClient(localRpcTransport(child));
      return await ask(client);
    } finally {
      void client?.dispose();
      await this.#host.units.tdlFiles.removeSession(id);
    }
  }

  /** Those with a credential, an entry in the account's file or a record of the app; undefined when that cannot be told. */
  async #connected(): Promise<Map<string, { name?: string; models: UnknownRecord[] }> | undefined> {
    const read = (name: string) => readAgentFile(this.#host.agentDirectory, name);
    try {
      const [credentials, file, custom] = await Promise.all([
        read('auth.json'),
        read('models.json'),
        this.#customProviders(),
      ]);
      const connected = new Map<string, { name?: string; models: UnknownRecord[] }>();
      const add = (provider: string, name?: string, models: readonly unknown[] = []) =>
        connected.set(provider, { name, models: models.filter(isRecord).map((model) => ({ ...model, provider })) });
      for (const id of Object.keys(credentials)) add(id);
      for (const [id, entry] of Object.entries(recordOf(file, 'providers') ?? {})) {
        if (isRecord(entry)) add(id, textOf(entry, 'name'), listOf(entry, 'models'));
      }
      for (const { id, name, models } of custom) add(id, name, models);
      return connected;
    } catch {
      return undefined;
    }
  }

  #customProviders(): Promise<readonly BaseUrlProvider[]> {
    const container = this.#host.accountEnvironment[AGENT_DIR_VARIABLE]?.trim() || undefined;
    return this.#host.baseUrlProviders.listEnabled(PI_ID, container);
  }
}

function mapPiModel(model: UnknownRecord): CatalogModel[] {
  const [providerId, id] = [textOf(model, 'provider'), textOf(model, 'id')];
  if (!providerId || !id) return [];
  const reasoning = model['reasoning'] === true;
  // Pi takes the usual levels unless a model rules one out, and the highest only where a model names them.
  const levels = { minimal: true, low: true, medium: true, high: true, ...recordOf(model, 'thinkingLevelMap') };
  const offered = Object.entries(levels).flatMap(([level, value]) => (value === null ? [] : [level]));
  return [
    withoutAbsent({
      id,
      providerId,
      name: textOf(model, 'name') || id,
      reasoning,
      thinkingPresets: reasoning ? thinkingPresets(offered) : undefined,
      attachment: listOf(model, 'input')?.includes('image') ?? true,
      toolcall: true,
      contextWindow: numberOf(model, 'contextWindow') || undefined,
      maxOutputTokens: numberOf(model, 'maxTokens') || undefined,
    }),
  ];
}

function digestOf(value: unknown): string {
  return createHash('sha256').update(JSON.stringify(value)).digest('hex');
}
