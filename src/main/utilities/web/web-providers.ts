/*
 * Runs a web search or fetch on a custom endpoint or on one of three built-in providers.
 * `executeWebTool` checks the input first. A custom endpoint then gets it as it is, and its answer
 * comes back as plain text. For a built-in provider, an adapter words the requests and reads the
 * answers, while the `ask` handed to it adds address, key and signal and checks what returns. The
 * adapters' results share one shape, which is serialised within the length bound.
 */
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { cutText } from '../../../lib/text-bounds.ts';
import { WEB_PROVIDER_KEY_VARIABLES, type WebProvider, type WebUtilityConfig } from '../../../lib/types/utility.ts';
import { resolveEnvironmentReferences } from '../../../lib/utilities/utility-secrets.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, numberOf, recordOf, textOf } from '../../../lib/wire-readers.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import { fetchBounded } from '../../base/fetch-bounded.ts';
import {
  CUT_MARK,
  serializeBoundedWebOutput,
  WEB_MAX_RESULT_TEXT,
  type WebPage,
  type WebSearchResult,
} from './web-output.ts';
import { parseWebToolInput, type WebFetchInput, type WebKind, type WebSearchInput } from './web-tool-input.ts';

/**
 * Holds for each request, not for the whole call: pages that are fetched one after another each
 * get their own 30 seconds.
 */
const WEB_TIMEOUT_MS = 30_000;
/** An answer is parsed whole, since its start alone is no JSON. */
const MAX_ANSWER_BYTES = 32 * 1024 * 1024;
/**
 * Needed because a description may be taken from the full text of a page.
 */
const MAX_DESCRIPTION_LENGTH = 1_000;

/**
 * `custom` has no adapter, so leaving it out lets the type demand one for each of the others.
 */
type BuiltInProvider = Exclude<WebProvider, 'custom'>;
type Environment = Readonly<Record<string, string>>;

/** Sends a GET, or with a body a POST, to a path of the provider, and answers the parsed object. */
type Ask = (path: string, body?: object) => Promise<UnknownRecord>;

/**
 * What differs between the providers. The two optional members change what a call gives: without
 * `knowsDates` a search with dates carries a note, and without `fetch` a fetch is refused.
 */
interface Adapter {
  label: string;
  address: string;
  headers(key: string): Record<string, string>;
  knowsDates?: boolean;
  search(ask: Ask, input: WebSearchInput): Promise<WebSearchResult[]>;
  fetch?(ask: Ask, input: WebFetchInput): Promise<WebPage[]>;
}

const BUILT_IN_ADAPTERS: Readonly<Record<BuiltInProvider, Adapter>> = {
  exa: {
    label: 'Exa',
    address: 'https://api.exa.ai',
    headers: (key) => ({ 'content-type': 'application/json', 'x-api-key': key }),
    knowsDates: true,
    async search(ask, { query, count, country, startDate, endDate }) {
      // Fields that the model left out are undefined here, and `JSON.stringify` drops them from
      // the body.
      const answer = await ask('/search', {
        query,
        numResults: count,
        contents: { text: { includeHtmlTags: false } },
        country,
        startPublishedDate: startDate,
        endPublishedDate: endDate,
      });
      return entries(answer, 'results').map((entry) => {
        const content = textOf(entry, 'text');
        // The description is the first highlight that is a string, or else the start of the text.
        // It is set after the spread, so it replaces the entry's own description.
        const highlight = listOf(entry, 'highlights')?.find((text) => typeof text === 'string');
        const description = cutText(highlight ?? content ?? '', MAX_DESCRIPTION_LENGTH);
        return { ...searchResult(entry), description, publishedDate: textOf(entry, 'publishedDate'), content };
      });
    },
    async fetch(ask, { urls }) {
      const answer = await ask('/contents', { urls, type: 'text', text: { includeHtmlTags: false } });
      return entries(answer, 'results').map((entry) => ({
        url: textOf(entry, 'url', 'id') ?? '',
        title: textOf(entry, 'title'),
        content: textOf(entry, 'text') ?? '',
      }));
    },
  },
  firecrawl: {
    label: 'Firecrawl',
    address: 'https://api.firecrawl.dev',
    headers: (key) => ({ 'content-type': 'application/json', authorization: `Bearer ${key}` }),
    // Takes only the query and the count; country, language and dates of the input are not passed
    // on.
    async search(ask, { query, count }) {
      return entries(await ask('/v1/search', { query, limit: count }), 'data').map((entry) => ({
        ...searchResult(entry),
        publishedDate: textOf(entry, 'publishedDate') ?? textOf(recordOf(entry, 'metadata') ?? {}, 'date'),
      }));
    },
    async fetch(ask, { urls, format }) {
      const pages: WebPage[] = [];
      // One request for each page, in the order asked. If one throws, the whole call fails, and
      // the pages already read are not returned.
      for (const url of urls) {
        // Firecrawl knows no plain text; Markdown is nearest to it.
        const answer = await ask('/v1/scrape', { url, formats: [format === 'html' ? 'html' : 'markdown'] });
        const data = recordOf(answer, 'data') ?? {};
        const metadata = recordOf(data, 'metadata') ?? {};
        // Without metadata the address asked for is kept, so the page can still be cited.
        pages.push({
          url: textOf(metadata, 'url') ?? url,
          title: textOf(metadata, 'title'),
          content: textOf(data, 'markdown', 'text', 'html') ?? '',
          statusCode: numberOf(metadata, 'statusCode'),
        });
      }
      return pages;
    },
  },
  brave: {
    label: 'Brave',
    address: 'https://api.search.brave.com',
    headers: (key) => ({ accept: 'application/json', 'x-subscription-token': key }),
    async search(ask, { query, count, country, language }) {
      // `URLSearchParams` would write an undefined value as the word "undefined", so the optional
      // ones are added only when present. The query `q` with count 5 and country `de` gives
      // `q=q&count=5&country=de`.
      const parameters = new URLSearchParams({
        q: query,
        count: String(count),
        ...(country && { country }),
        ...(language && { search_lang: language }),
      });
      // Without a body this goes out as a GET, so everything has to be in the address.
      const answer = await ask(`/res/v1/web/search?${parameters.toString()}`);
      return entries(recordOf(answer, 'web') ?? {}, 'results').map((entry) => ({
        ...searchResult(entry),
        publishedDate: textOf(entry, 'published_date'),
      }));
    },
  },
};

export interface WebCallOptions {
  signal?: AbortSignal;
  /** In place of the built-in provider's own. */
  address?: string;
}

/** Checks the model's input, runs it on the configured back end and answers the result's text. */
export async function executeWebTool(
  kind: WebKind,
  value: unknown,
  config: WebUtilityConfig,
  environment: Environment,
  { signal, address }: WebCallOptions = {},
): Promise<string> {
  // Comes before any choice of back end, so bad input fails the same way everywhere and nothing is
  // sent.
  const input = parseWebToolInput(kind, value);
  // A config that names no provider is taken as custom, and then needs an endpoint.
  const { provider = 'custom', endpoint } = config;
  if (provider === 'custom') {
    if (!endpoint) throw new Error('Web utility endpoint is not configured');
    const headers = {
      'Content-Type': 'application/json',
      ...resolveEnvironmentReferences(config.headers ?? {}, environment),
    };
    // The form of the answer is unknown, so it is cut as plain text and not source by source; an
    // answer in JSON may no longer parse after that.
    return cutText((await fetchWebRequest(endpoint, headers, input, signal)).text, WEB_MAX_RESULT_TEXT, CUT_MARK);
  }
  const adapter = BUILT_IN_ADAPTERS[provider];
  // Binds everything that is the same for each request of the call, so an adapter supplies only
  // path and body. The key is looked up when the first request is made, after the input has passed
  // its checks.
  const ask: Ask = async (path, body) => {
    const variable = WEB_PROVIDER_KEY_VARIABLES[provider];
    const key = environment[variable];
    if (!key)
      throw new Error(`The ${adapter.label} web tool provider needs the credential ${variable}; set it in Utilities`);
    const url = (address ?? adapter.address) + path;
    const { text, truncated } = await fetchWebRequest(url, adapter.headers(key), body, signal);
    // JSON that was cut does not parse, and the check below would then blame the address instead
    // of the size.
    if (truncated) throw new Error(`The answer of ${adapter.label} is too large`);
    const answer = parseJson(text);
    // The page of a network that wants a sign-in first would read as a search without results.
    if (!isRecord(answer)) throw new Error(`${adapter.label} did not answer: something else stands at its address`);
    return answer;
  };
  // Only the input of a search has a `query`, which also narrows the type for both branches.
  if ('query' in input) {
    const { query, startDate, endDate } = input;
    // Either date is enough for the note. The search still runs; the note tells the model that its
    // dates had no effect.
    const note =
      !adapter.knowsDates && (startDate ?? endDate)
        ? `${adapter.label} searches without regard to dates: these results may be from any time.`
        : undefined;
    return serializeBoundedWebOutput({ query, note, results: await adapter.search(ask, input) });
  }
  // Stands before the first `ask`, so the reason given is the missing support, even when the key
  // is missing too.
  if (!adapter.fetch) throw new Error(`The ${adapter.label} web tool provider only supports search`);
  const pages = await adapter.fetch(ask, input);
  // An address asked for twice counts once: for A, A and B, two pages are expected, and if one
  // comes back, the note says 1 of 2. A provider that answers both copies of A makes `missing`
  // negative, and then there is no note.
  const asked = new Set(input.urls).size;
  const missing = asked - pages.length;
  const note = missing > 0 ? `${adapter.label} could not read ${missing} of the ${asked} pages.` : undefined;
  return serializeBoundedWebOutput({ note, pages });
}

async function fetchWebRequest(
  url: string,
  headers: Environment,
  body: object | undefined,
  signal: AbortSignal | undefined,
): Promise<{ text: string; truncated: boolean }> {
  // Without a body or a signal the field is left out altogether, not passed as undefined.
  const request = withoutAbsent({ headers, body: body && JSON.stringify(body), signal });
  const answer = await fetchBounded(url, { ...request, maxBytes: MAX_ANSWER_BYTES, timeoutMs: WEB_TIMEOUT_MS });
  const text = answer.body.toString();
  // Any status outside 200 to 299 is an error, and the start of the body goes into its message,
  // since providers often give the reason there.
  if (answer.status < 200 || answer.status > 299)
    throw new Error(`Web utility failed (${answer.status}): ${cutText(text, WEB_MAX_RESULT_TEXT)}`);
  return { text, truncated: answer.truncated };
}

/**
 * A missing list gives no entries, and whatever is no object is dropped, so that the adapters can
 * read fields without checking.
 */
function entries(answer: UnknownRecord, list: string): UnknownRecord[] {
  return listOf(answer, list)?.filter(isRecord) ?? [];
}

/**
 * The three fields are required in the result, so a missing or null one becomes an empty string.
 */
function searchResult(entry: UnknownRecord): WebSearchResult {
  const field = (name: string): string => textOf(entry, name) ?? '';
  return { title: field('title'), url: field('url'), description: field('description') };
}
