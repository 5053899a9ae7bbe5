import { isUtf8 } from 'node:buffer';
import { mkdir, open, rm, stat } from 'node:fs/promises';
import { unescape } from 'node:querystring';
import { basename, dirname } from 'node:path';
import { withTimeout } from '../../lib/async/timing.ts';
import type { Dialogs } from '../dialogs.ts';
import { DownloadBase } from './download-base.ts';
import type { Download, UnfinishedDownload } from './download.ts';

const MAX_REDIRECTS = 10;
/** For this long the name that a slow server may give is waited for. */
const NAMING_MS = 5_000;

/** Fetches a file, or the rest of one, without the engine, which forgets a download with its process. Begins paused. */
export class HttpDownload extends DownloadBase implements Download {
  readonly partialPath: string;
  readonly #headersFor: (url: string) => Promise<Record<string, string>>;
  /** The server's answer from before anybody wanted its bytes, and what ends it. */
  #met: { readonly answer: Promise<Response>; readonly stop: AbortController } | undefined;
  #run: { readonly stop: AbortController; readonly ended: Promise<void> } | undefined;

  /** `headersFor` answers what the session would send to an address. */
  constructor(
    unfinished: UnfinishedDownload,
    headersFor: (url: string) => Promise<Record<string, string>>,
    dialogs: Pick<Dialogs, 'showSave'>,
  ) {
    const named = unescape(basename(URL.parse(unfinished.urlChain.at(-1) ?? '')?.pathname ?? ''));
    super(unfinished, basename(unfinished.savePath) || named, dialogs);
    this.partialPath = unfinished.partialPath;
    this.totalBytes = unfinished.totalBytes;
    this.paused = true;
    this.#headersFor = headersFor;
    if (unfinished.savePath) this.saveTo(unfinished.savePath);
  }

  /** Asks the server, which may know a better name for the file than its address does. */
  async meet(): Promise<void> {
    const stop = new AbortController();
    const answer = this.#request({}, stop.signal);
    this.#met = { answer, stop };
    const named = nameGivenBy(await withTimeout(answer, NAMING_MS, 'The server has not answered yet'));
    if (named) this.suggestedName = named;
  }

  async pause(): Promise<void> {
    this.setPaused(true);
    this.#run?.stop.abort();
    await this.#run?.ended;
  }

  async resume(): Promise<void> {
    if (!this.paused) return;
    const before = this.#run?.ended;
    const stop = new AbortController();
    const ended = (async () => {
      await before;
      await this.#transfer(stop.signal);
    })().catch((error: unknown) => {
      if (!stop.signal.aborted) this.fail(error);
    });
    this.#run = { stop, ended };
    this.setPaused(false);
    await before;
  }

  protected abandon(): void {
    this.#run?.stop.abort();
    this.#met?.stop.abort();
    void Promise.resolve(this.#run?.ended)
      .then(() => rm(this.partialPath, { force: true }))
      .catch(() => {});
  }

  async #transfer(signal: AbortSignal): Promise<void> {
    // Without a sign that the file is still the same, its rest might belong to another.
    const version = (this.eTag.startsWith('W/') ? '' : this.eTag) || this.lastModified;
    const held = version ? ((await stat(this.partialPath).catch(() => undefined))?.size ?? 0) : 0;
    if (held > 0 && held === this.totalBytes) {
      this.advance(held, held);
      return this.complete(this.partialPath);
    }
    const range: Record<string, string> = held ? { range: `bytes=${held}-`, 'if-range': version } : {};
    const { status, headers, body } = await (this.#takeAnswer(signal) ?? this.#request(range, signal));
    const continues = status === 206 && headers.get('content-range')?.startsWith(`bytes ${held}-`) === true;
    if (!body || (!continues && status !== 200)) {
      this.failure = `The server answered ${status}.`;
      return this.end('interrupted');
    }
    let received = continues ? held : 0;
    const length = Number(headers.get('content-length') ?? 0);
    const total = length && received + length;
    if (!continues) {
      await mkdir(dirname(this.partialPath), { recursive: true });
      this.mimeType = (headers.get('content-type') ?? '').replace(/;.*/, '');
      this.eTag = headers.get('etag') ?? '';
      this.lastModified = headers.get('last-modified') ?? '';
    }
    {
      await using file = await open(this.partialPath, continues ? 'a' : 'w');
      for await (const chunk of body) {
        await file.appendFile(chunk);
        received += chunk.length;
        this.advance(received, total);
      }
    }
    await this.complete(this.partialPath);
  }

  #takeAnswer(signal: AbortSignal): Promise<Response> | undefined {
    const met = this.#met;
    this.#met = undefined;
    signal.addEventListener('abort', () => met?.stop.abort());
    return met?.answer;
  }

  /** Follows redirects itself, so that each host gets its own cookies only. */
  async #request(range: Record<string, string>, signal: AbortSignal): Promise<Response> {
    let url = this.url;
    for (let hop = 0; hop <= MAX_REDIRECTS; hop += 1) {
      const headers = { ...(await this.#headersFor(url)), ...range, 'accept-encoding': 'identity' };
      const response = await fetch(url, { headers, signal, redirect: 'manual' });
      const location = response.status >= 300 && response.status < 400 && response.headers.get('location');
      if (!location) return response;
      await response.body?.cancel();
      url = new URL(location, url).href;
    }
    throw new Error('Too many redirects');
  }
}

/** Not to be trusted. Many servers write it as UTF-8, which the header's text is not. */
function nameGivenBy({ headers }: Response): string {
  const bytes = Buffer.from(headers.get('content-disposition') ?? '', 'latin1');
  const given = bytes.toString(isUtf8(bytes) ? 'utf8' : 'latin1');
  const encoded = /filename\*=utf-8'[^']*'([^;]+)/i.exec(given)?.[1];
  return encoded ? unescape(encoded.trim()) : (/filename="?([^";]+)/i.exec(given)?.[1]?.trim() ?? '');
}
