import { parseJson } from '../../../lib/formats/parse-json.ts';
import { retryTime } from '../../../lib/github/rate-limit.ts';
import type { IssueTarget, PullRequestTarget, RepositoryTarget } from '../../../lib/types/source-control/github.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { sendableHeaders } from '../../base/fetch-bounded.ts';
import { GITHUB_API_BASE_URL, resolveProviderBaseUrl } from '../github-addresses.ts';
import { ProviderGraphqlError, ProviderHttpError } from '../github-failures.ts';
import { readList, readRecord, readString, readText } from '../../../lib/formats/payload.ts';

const PROVIDER_FETCH_TIMEOUT_MS = 30_000;
const GITHUB_API_VERSION = '2022-11-28';
export const USER_AGENT = 'Reroruv';
const MAX_MESSAGE_LENGTH = 500;
const COLLECTION_PAGE_SIZE = 100;
const MAX_COLLECTION_PAGES = 100;
const CLOCK_STEP_MS = 2_000;

export interface GitHubConnection {
  /** Empty for anonymous requests. */
  token: string;
  baseUrl?: string;
  /** Asked once for each request that GitHub answers with 401. */
  refreshAccessToken?: () => Promise<string | undefined>;
  timeoutMs?: number;
  /** What is asked belongs to the account, so a 404 is not asked again without the token. */
  personal?: boolean;
  /** What was posted without an answer, with the time. It outlives the connection. */
  unanswered?: Map<string, number>;
}

export interface GitHubRequest {
  method?: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  /** Sent as JSON; fields that hold `undefined` are left out. */
  body?: object;
  headers?: Record<string, string>;
}

export function repoPath({ owner, repo }: RepositoryTarget): string {
  return `/repos/${encodeURIComponent(owner)}/${encodeURIComponent(repo)}`;
}

export function pullPath(target: PullRequestTarget): string {
  return `${repoPath(target)}/pulls/${target.pullNumber}`;
}

/** Issues and pull requests share their numbers, and a pull request has an issue's comments, labels and assignees. */
export function issuePath(target: IssueTarget | PullRequestTarget): string {
  return `${repoPath(target)}/issues/${'issueNumber' in target ? target.issueNumber : target.pullNumber}`;
}

/** The exchanges with GitHub's REST and GraphQL interfaces. No failure of theirs holds the token. */
export class GitHubProviderApiCore {
  readonly #baseUrl: string;
  readonly #refreshAccessToken: GitHubConnection['refreshAccessToken'];
  readonly #timeoutMs: number;
  readonly #asksAnonymously: boolean;
  readonly #unanswered: Map<string, number>;
  #token: string;

  constructor({
    token,
    baseUrl,
    refreshAccessToken,
    timeoutMs = PROVIDER_FETCH_TIMEOUT_MS,
    personal,
    unanswered = new Map(),
  }: GitHubConnection) {
    this.#token = token;
    this.#baseUrl = baseUrl ?? resolveProviderBaseUrl();
    this.#refreshAccessToken = refreshAccessToken;
    this.#timeoutMs = timeoutMs;
    this.#unanswered = unanswered;
    this.#asksAnonymously = !personal && this.#baseUrl === GITHUB_API_BASE_URL;
  }

  /** What is seen depends on it. */
  get token(): string {
    return this.#token;
  }

  /** An answer without a body is an empty record. */
  async request(path: string, request: GitHubRequest = {}): Promise<unknown> {
    return parseBody((await this.#exchange(path, request)).text);
  }

  /**
   * Posts what must not stand there twice. Without an answer it may have arrived all the same: the next try first looks for it
   * in the list, by the `fields` that it has there.
   */
  async post(path: string, body: object, listPath: ListPath, fields: object = body): Promise<unknown> {
    const key = JSON.stringify([path, body]);
    const postedAt = this.#unanswered.get(key);
    const arrived = postedAt !== undefined && (await this.#findOwn(listPath, fields, postedAt));
    if (arrived) {
      this.#unanswered.delete(key);
      return arrived;
    }
    this.#unanswered.set(key, postedAt ?? Date.now());
    try {
      const answer = await this.request(path, { method: 'POST', body });
      this.#unanswered.delete(key);
      return answer;
    } catch (error) {
      // A gateway gives up on what GitHub may still do.
      if (error instanceof ProviderHttpError && error.status < 500) this.#unanswered.delete(key);
      throw error;
    }
  }

  async #findOwn(listPath: ListPath, fields: object, postedAt: number): Promise<unknown> {
    const me = await this.#exchange('/user', {}).catch((error: unknown) => {
      // Not every token belongs to a person.
      if (error instanceof ProviderHttpError && error.status < 500) return undefined;
      throw error;
    });
    if (!me) return undefined;
    const login = readString(parseBody(me.text), 'login');
    // By GitHub's clock, which tells whole seconds.
    const now = Date.parse(me.headers.get('date') ?? '') || Date.now();
    const since = now - (Date.now() - postedAt) - CLOCK_STEP_MS;
    const entries = await this.readCollection(listPath(new Date(since).toISOString()));
    return entries.find(
      (entry) =>
        isRecord(entry) &&
        readString(entry, 'user', 'login') === login &&
        Date.parse(readText(entry, 'submitted_at') || readText(entry, 'created_at')) >= since &&
        Object.entries(fields).every(([name, value]) => plain(entry[name]) === plain(value)),
    );
  }

  async requestText(path: string): Promise<string> {
    return (await this.#exchange(path, {})).text;
  }

  /** One page of a list, and whether GitHub links to a next. */
  async requestPage(path: string): Promise<{ payload: unknown; hasMore: boolean }> {
    const { text, headers } = await this.#exchange(path, {});
    return { payload: parseBody(text), hasMore: headers.get('link')?.includes('rel="next"') ?? false };
  }

  /** Every item of a list whose path asks for `per_page=100`, one page after the other. `field`: where an answer has it. */
  async readCollection(path: string, field?: string, most = MAX_COLLECTION_PAGES): Promise<unknown[]> {
    const items: unknown[] = [];
    for (let page = 1; page <= most; page += 1) {
      const read = await this.request(page === 1 ? path : `${path}&page=${page}`);
      const answer = field !== undefined && isRecord(read) ? read[field] : read;
      if (!Array.isArray(answer)) throw new Error('GitHub returned an invalid collection');
      items.push(...answer);
      if (answer.length < COLLECTION_PAGE_SIZE) return items;
    }
    throw new Error('GitHub history exceeds the supported page limit');
  }

  /** GitHub rejects a document with status 200 and a list of errors. */
  async runGraphql(query: string, variables: object): Promise<UnknownRecord> {
    const answer = await this.request('/graphql', { method: 'POST', body: { query, variables } });
    if (isRecord(answer) && Array.isArray(answer['errors'])) {
      const first: unknown = answer['errors'].find(isRecord);
      const message = readString(first, 'message')?.slice(0, MAX_MESSAGE_LENGTH);
      throw new ProviderGraphqlError(message ?? 'The provider rejected the request', readString(first, 'type'));
    }
    return readRecord(answer, 'data') ?? {};
  }

  async #exchange(path: string, request: GitHubRequest): Promise<Answer> {
    const signal = AbortSignal.timeout(this.#timeoutMs);
    try {
      const answer = await this.#sendWithRetries(request, (token) => this.#send(path, request, token, signal));
      if (answer.ok) return answer;
      throw new ProviderHttpError(answer.status, readErrorMessage(answer.text), retryTime(answer.headers));
    } catch (error) {
      throw signal.aborted ? new Error('Provider request timed out', { cause: signal.reason }) : error;
    }
  }

  async #sendWithRetries({ method = 'GET' }: GitHubRequest, send: (token: string) => Promise<Answer>): Promise<Answer> {
    const token = this.#token;
    let answer = await send(token);
    if (answer.status === 401) {
      // A request beside this one may have had it renewed already.
      const renewed = this.#token === token ? await this.#refreshAccessToken?.() : this.#token;
      if (renewed && renewed !== token) answer = await send((this.#token = renewed));
    }
    if (answer.status !== 404 || method !== 'GET' || !this.#asksAnonymously) return answer;
    // A token that is bound to some repositories doesn't see the other public ones.
    const anonymous = await send('');
    return anonymous.ok || anonymous.status === 404 ? anonymous : answer;
  }

  /** `fetch` drops the token where a redirect leaves the host, as that of a job's log does. */
  async #send(
    path: string,
    { method = 'GET', body, headers }: GitHubRequest,
    token: string,
    signal: AbortSignal,
  ): Promise<Answer> {
    const response = await fetch(this.#baseUrl + path, {
      method,
      headers: sendableHeaders({
        Accept: 'application/vnd.github+json',
        'X-GitHub-Api-Version': GITHUB_API_VERSION,
        'User-Agent': USER_AGENT,
        ...(token && { Authorization: `Bearer ${token}` }),
        ...headers,
      }),
      ...(body && { body: JSON.stringify(body) }),
      signal,
    });
    return { ok: response.ok, status: response.status, headers: response.headers, text: await response.text() };
  }
}

/** `since` is for lists that can leave out what is older. */
type ListPath = (since: string) => string;
type Answer = Pick<Response, 'ok' | 'status' | 'headers'> & { text: string };

/** A text as it is compared: what is empty may be absent, and line ends may differ. */
const plain = (value: unknown): unknown =>
  typeof value === 'string' ? value.replaceAll('\r\n', '\n').trim() : (value ?? '');

function parseBody(text: string): unknown {
  return text.trim() === '' ? {} : JSON.parse(text);
}

/** The reason stands in `errors`, as a text or in a record, where the message above them is only "Validation Failed". */
function readErrorMessage(text: string): string {
  const body = parseJson(text);
  const reason = readList(body, 'errors')
    .map((entry) => (typeof entry === 'string' ? entry : readText(entry, 'message')))
    .find((message) => message.trim() !== '');
  return (reason ?? readText(body, 'message')).slice(0, MAX_MESSAGE_LENGTH);
}
