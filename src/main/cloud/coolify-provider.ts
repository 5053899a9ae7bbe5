import { parseJson } from '../../lib/formats/parse-json.ts';
import { mapUsable, readId, readList, readString, readText } from '../../lib/formats/payload.ts';
import type {
  CloudDeploymentContainer,
  CloudDeploymentDeployment,
  CloudDeploymentProviderInfo,
} from '../../lib/types/source-control/cloud-deployment.ts';
import { isUnpackagedLaunch } from '../base/config-root.ts';
import { fetchBounded } from '../base/fetch-bounded.ts';
import { networkErrorCode } from '../base/network-error.ts';
import { readComposeLogSources, toApplicationContainer, toDeployment } from './coolify-mappers.ts';
import { readDeploymentLogPage } from './deployment-log-pages.ts';
import type { CloudDeploymentProvider, CloudDeploymentProviderContext } from './deployment-provider.ts';
import { validateBaseUrl } from './provider-base-url.ts';

const COOLIFY_BASE_URL_ENV = 'RERORUV_COOLIFY_URL';
const COOLIFY_FETCH_TIMEOUT_MS = 30_000;
const MAX_ANSWER_BYTES = 128 * 1024 * 1024;
const MAX_MESSAGE_LENGTH = 500;
const DEFAULT_LOG_LINES = 2_000;
const DEPLOYMENT_LIMIT = 10;
/** Older versions lack the routes of deployments. */
const ROUTE_ABSENT = [404, 405];

export class CoolifyProviderError extends Error {
  override readonly name = 'CoolifyProviderError';
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

const applicationPath = (containerId: string): string => `/applications/${encodeURIComponent(containerId)}`;

export class CoolifyProvider implements CloudDeploymentProvider {
  readonly #baseUrl: string | null;
  readonly #token: string;

  constructor({ baseUrl, token }: CloudDeploymentProviderContext) {
    this.#baseUrl =
      baseUrl ??
      validateBaseUrl(process.env[COOLIFY_BASE_URL_ENV] ?? '', { development: isUnpackagedLaunch() }).baseUrl;
    this.#token = token;
  }

  getProviderInfo(): CloudDeploymentProviderInfo {
    return { kind: 'coolify', name: 'Coolify', implemented: true, ...(this.#baseUrl && { baseUrl: this.#baseUrl }) };
  }

  async listContainers(): Promise<CloudDeploymentContainer[]> {
    const applications = readList(await this.#request('/applications'));
    const names = await this.#projectNames();
    return mapUsable(applications, (application) =>
      toApplicationContainer(
        application,
        names.get(readString(application, 'project_uuid')) ?? names.get(readId(application, 'environment_id')),
      ),
    );
  }

  async getStatus(containerId: string): Promise<CloudDeploymentContainer | null> {
    const application = await this.#request(applicationPath(containerId), [404]);
    const container = toApplicationContainer(application);
    if (!container) return null;
    const logSources = readComposeLogSources(application);
    const [latest] = await this.#fetchDeployments(containerId);
    return {
      ...container,
      ...(logSources.length > 1 && { logSources }),
      ...(latest && { status: latest.status }),
      ...(latest?.updatedAt !== undefined && { updatedAt: latest.updatedAt }),
      ...(latest?.log && { log: readDeploymentLogPage(latest.log).log }),
    };
  }

  async listDeployments(containerId: string): Promise<CloudDeploymentDeployment[]> {
    const deployments = await this.#fetchDeployments(containerId);
    for (const deployment of deployments) delete deployment.log;
    return deployments.slice(0, DEPLOYMENT_LIMIT);
  }

  async getLogs(containerId: string, deploymentId?: string, serviceName?: string): Promise<string> {
    if (serviceName) return this.#runtimeLogs(containerId, serviceName);
    const direct =
      deploymentId &&
      readText(await this.#request(`/deployments/${encodeURIComponent(deploymentId)}`, ROUTE_ABSENT), 'logs');
    if (direct) return direct;
    const deployments = await this.#fetchDeployments(containerId);
    const target = deploymentId ? deployments.find(({ id }) => id === deploymentId) : deployments[0];
    return target?.log ?? this.#runtimeLogs(containerId);
  }

  async #runtimeLogs(containerId: string, serviceName?: string): Promise<string> {
    const service = serviceName ? `&service_name=${encodeURIComponent(serviceName)}` : '';
    return readText(
      await this.#request(`${applicationPath(containerId)}/logs?lines=${DEFAULT_LOG_LINES}${service}`),
      'logs',
    );
  }

  async #fetchDeployments(containerId: string): Promise<CloudDeploymentDeployment[]> {
    const path = `/deployments${applicationPath(containerId)}?take=${DEPLOYMENT_LIMIT}&skip=0`;
    const answer = await this.#request(path, ROUTE_ABSENT);
    const lists = [readList(answer), readList(answer, 'deployments'), readList(answer, 'data')];
    return mapUsable(lists.find(({ length }) => length > 0) ?? [], toDeployment);
  }

  /** By a project's uuid and by the id of each of its environments, as far as they can be read. */
  async #projectNames(): Promise<Map<string | number | null, string>> {
    const names = new Map<string | number | null, string>();
    const listOrNone = (path: string) => this.#request(path).then(readList, () => []);
    const record = async (project: unknown): Promise<void> => {
      const [uuid, name] = [readString(project, 'uuid'), readString(project, 'name')];
      if (!uuid || !name) return;
      names.set(uuid, name);
      const environments = await listOrNone(`/projects/${encodeURIComponent(uuid)}/environments`);
      for (const id of mapUsable(environments, (environment) => readId(environment, 'id'))) names.set(id, name);
    };
    await Promise.all((await listOrNone('/projects')).map(record));
    return names;
  }

  /** Answers null for the statuses in `absent`. */
  async #request(path: string, absent: readonly number[] = []): Promise<unknown> {
    if (!this.#baseUrl) {
      throw new CoolifyProviderError(
        0,
        `Coolify base URL is not configured; set ${COOLIFY_BASE_URL_ENV} or supply a verified base URL`,
      );
    }
    if (!this.#token) throw new CoolifyProviderError(401, 'Coolify API token is not configured');
    const { status, body, truncated } = await fetchBounded(`${this.#baseUrl.replace(/\/api\/v1$/, '')}/api/v1${path}`, {
      headers: { Accept: 'application/json', Authorization: `Bearer ${this.#token}` },
      maxBytes: MAX_ANSWER_BYTES,
      timeoutMs: COOLIFY_FETCH_TIMEOUT_MS,
    }).catch(explainSilence);
    if (absent.includes(status)) return null;
    if (truncated) throw new CoolifyProviderError(status, "Coolify's answer is too large to read");
    const answer = status === 204 ? {} : parseJson(body.toString());
    if (status >= 300) {
      const detail = (readString(answer, 'message') ?? readText(answer, 'error')).slice(0, MAX_MESSAGE_LENGTH);
      throw new CoolifyProviderError(status, detail || `Coolify API request failed with HTTP ${status}`);
    }
    if (answer === undefined)
      throw new CoolifyProviderError(status, "The answer is not Coolify's. Check the base URL.");
    return answer;
  }
}

/** Any other failure says itself what is wrong, as a refused certificate does. */
function explainSilence(cause: unknown): never {
  if (networkErrorCode(cause))
    throw new Error('Coolify could not be reached. Check your connection and the base URL.', { cause });
  const timedOut = readString(cause, 'cause', 'name') === 'TimeoutError';
  throw timedOut ? new Error('Coolify request timed out', { cause }) : cause;
}
