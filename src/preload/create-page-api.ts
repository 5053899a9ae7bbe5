/*
 * Builds the frozen object that a page calls, and passes its calls on to a transport. The general
 * methods `invoke`, `send` and `on` check the channel name against a list first and refuse others
 * with a TypeError. The file methods use fixed channels of the bridge, which a page can't name
 * itself, and shape the arguments before they leave. Connectivity is relayed separately, from
 * events of the page to two more of those channels.
 */
import { MAX_PATHLESS_ATTACHMENT_BYTES, type bridgeInvokes, type bridgeSends } from '../lib/ipc/bridge-channels.ts';
import { invokeContracts } from '../lib/ipc/contracts.ts';
import { isEventChannel, pageSends, type AppEvents, type EventChannel } from '../lib/ipc/events.ts';
import type { AttachmentScope, PageApi } from '../lib/ipc/page-api.ts';
import { MAX_SUGGESTIONS } from '../lib/spelling/word-list.ts';
import { isRecord } from '../lib/validation.ts';
import type { PageTransport } from './transport.ts';
import { readWindowInfo } from './window-info.ts';

const MAX_SPELLED_WORD_LENGTH = 128;
/**
 * Collects the channel names from all contracts. A set knows only what was put in, so inherited
 * names such as `toString` are not found.
 */
const INVOKE_CHANNELS: ReadonlySet<string> = new Set(invokeContracts.flatMap((contract) => Object.keys(contract)));

export interface Spellchecker {
  isMisspelled(word: string): boolean;
  suggestions(word: string): string[];
}

/** The one object through which a page reaches beyond itself. Without a spellchecker every word passes. */
export function createPageApi(transport: PageTransport, spellchecker?: Spellchecker): PageApi {
  /** For the bridge's own requests, which pages can't make with arguments of their choice. */
  const request = (channel: keyof typeof bridgeInvokes, ...args: unknown[]): Promise<unknown> =>
    transport.invoke(channel, ...args);

  // Being async, it reports a refused channel as a rejected promise, while `send` and `on` throw
  // at once.
  async function invoke(channel: string, ...args: unknown[]): Promise<unknown> {
    if (!INVOKE_CHANNELS.has(channel)) throw refusal(channel);
    const answer = await transport.invoke(channel, ...args);
    // A failed probe arrives as an ordinary answer and becomes an error here, with its sentence
    // unchanged. Other channels may return a record of the same shape as data.
    if (channel === 'vantle:probe' && isRecord(answer) && typeof answer['vantleProbeError'] === 'string') {
      throw new Error(answer['vantleProbeError']);
    }
    return answer;
  }
  // The contracts type what the handlers of the main process answer.
  const typedInvoke = invoke as PageApi['invoke'];

  async function registerFileSelection(file: File, scope?: AttachmentScope): Promise<string> {
    const path = transport.pathOf(file);
    // A file in memory is worth reading only for a scope. One with a path is sent on even without
    // a scope.
    if (path === '' && !scope) return '';
    const selection = path === '' ? await readPathlessFile(file) : path;
    const retained = await request('file:registerSelection', selection, scope);
    // Callers get the empty string when nothing was retained, so they must check for it.
    return typeof retained === 'string' ? retained : '';
  }

  // Freezing reaches only the outer object, so `config`, `windowInfo` and `spellcheck` are each
  // frozen as well.
  return Object.freeze({
    invoke: typedInvoke,
    send(channel: string, ...args: unknown[]) {
      // Looks at own keys only; with `in`, a name such as `toString` would pass.
      if (!Object.hasOwn(pageSends, channel)) throw refusal(channel);
      transport.send(channel, ...args);
    },
    on<Name extends EventChannel>(channel: Name, callback: (...payload: AppEvents[Name]) => void) {
      if (!isEventChannel(channel)) throw refusal(channel);
      // Returns the transport's function that ends the subscription. The callback gets the payload
      // alone and no `this`.
      return transport.on(channel, (...payload) => Reflect.apply(callback, undefined, payload));
    },
    config: Object.freeze({
      get: () => typedInvoke('config:get'),
      update: (...patch: Parameters<PageApi['config']['update']>) => typedInvoke('config:update', ...patch),
    }),
    windowInfo: Object.freeze(readWindowInfo(transport.platform, transport.arguments)),
    async readFile(path: string) {
      const bytes = await typedInvoke('file:read', path);
      // An answer of null fails here, but an empty byte array is truthy and is returned as an
      // empty file.
      if (!bytes) throw new Error('Could not read the requested file');
      return bytes;
    },
    registerFileSelection,
    getPathForFile: (file: File) => transport.pathOf(file),
    startFileDrag(projectId: string, paths?: readonly string[], scopeBucketId?: string, threadId?: string) {
      const channel: keyof typeof bridgeSends = 'projectFiles:startDrag';
      // Goes straight to the transport, because `send` refuses this channel. The paths are copied
      // into a new array of strings, which is empty when none are given.
      transport.send(channel, projectId, [...(paths ?? [])].map(String), scopeBucketId, threadId);
    },
    spellcheck: Object.freeze({
      // The check comes first, so the spellchecker never sees anything but a string of 1 to 128
      // characters.
      isMisspelled: (word: unknown) => isSpellable(word) && (spellchecker?.isMisspelled(word) ?? false),
      suggestions: (word: unknown) =>
        isSpellable(word) ? (spellchecker?.suggestions(word).slice(0, MAX_SUGGESTIONS) ?? []) : [],
    }),
  });
}

/** The main process takes these as signals to look for itself, so a failure to deliver one does not matter. */
export function relayConnectivity(transport: PageTransport, page: Pick<EventTarget, 'addEventListener'>): void {
  page.addEventListener('online', () => void transport.invoke('network:restored').catch(() => undefined));
  page.addEventListener('offline', () => void transport.invoke('network:lost').catch(() => undefined));
}

function refusal(channel: string): TypeError {
  return new TypeError(`Pages can't use the channel "${channel}"`);
}

/** A file dragged out of a web page exists in memory only. */
async function readPathlessFile(file: File): Promise<{ filename: string; bytes: Uint8Array }> {
  if (file.size === 0) throw new TypeError('Dropped attachment is empty');
  // Checked before the content is read, so a file that is too large is never loaded into memory.
  // One of exactly the limit passes.
  if (file.size > MAX_PATHLESS_ATTACHMENT_BYTES)
    throw new TypeError('Dropped browser attachment must be at most 32 MB');
  return { filename: file.name, bytes: new Uint8Array(await file.arrayBuffer()) };
}

function isSpellable(word: unknown): word is string {
  return typeof word === 'string' && word.length > 0 && word.length <= MAX_SPELLED_WORD_LENGTH;
}
