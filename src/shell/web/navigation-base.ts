/*
 * Keeps the navigation state of a view and the signals that tell of it, while a subclass does the
 * loading. The subclass writes the protected fields and emits through `signals`; others read the
 * getters and subscribe through the `on…` fields. `NavigationError` turns an engine's reason text
 * into the address, number and description of a failure.
 */
import { Signal } from '../signal.ts';
import type {
  HistoryEntry,
  NavigationCommit,
  NavigationFailure,
  NavigationHistory,
  NavigationRequest,
} from './view.ts';

export const ABORTED = 'ERR_ABORTED';
const FAILED = -2;

const CODES: Readonly<Record<string, number>> = {
  [ABORTED]: -3,
  ERR_TIMED_OUT: -7,
  ERR_BLOCKED_BY_CLIENT: -20,
  ERR_NETWORK_CHANGED: -21,
  ERR_CONNECTION_CLOSED: -100,
  ERR_CONNECTION_RESET: -101,
  ERR_CONNECTION_REFUSED: -102,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_INTERNET_DISCONNECTED: -106,
  ERR_SSL_PROTOCOL_ERROR: -107,
  ERR_ADDRESS_UNREACHABLE: -109,
  ERR_CONNECTION_TIMED_OUT: -118,
  ERR_CERT_COMMON_NAME_INVALID: -200,
  ERR_CERT_DATE_INVALID: -201,
  ERR_CERT_AUTHORITY_INVALID: -202,
  ERR_TOO_MANY_REDIRECTS: -310,
  ERR_UNSAFE_PORT: -312,
  ERR_EMPTY_RESPONSE: -324,
};

export class NavigationError extends Error implements NavigationFailure {
  readonly url: string;
  readonly code: number;
  readonly description: string;

  constructor(url: string, reason: string) {
    // The prefix goes first, since the second pattern matches only at the start.
    // `net::DNS_PROBE_FINISHED_NXDOMAIN` thus ends as `ERR_NAME_NOT_RESOLVED`, with code -105.
    const description = reason.replace(/^net::/i, '').replace(/^DNS_PROBE_.*/, 'ERR_NAME_NOT_RESOLVED');
    super(description);
    this.url = url;
    // A description that the table lacks gets -2.
    this.code = CODES[description] ?? FAILED;
    this.description = description;
  }
}

/** What a view's navigation knows and raises, whatever loads its pages. */
export abstract class NavigationBase {
  url = '';
  title = '';
  answersForm = false;
  showsErrorPage = false;
  readonly changed = new Signal();
  protected entries: readonly HistoryEntry[] = [];
  /**
   * With no entries, -1 makes both `canGoBack` and `canGoForward` false.
   */
  protected index = -1;
  protected pageState: string | undefined;
  protected readonly signals = {
    request: new Signal<NavigationRequest>(),
    started: new Signal<string>(),
    committed: new Signal<NavigationCommit>(),
    failed: new Signal<NavigationFailure>(),
    documentReady: new Signal(),
    loaded: new Signal(),
  };
  /**
   * Class fields are set in the order they are written, so these must stay below `signals`.
   */
  readonly onRequest = this.signals.request.subscribe;
  readonly onStarted = this.signals.started.subscribe;
  readonly onCommitted = this.signals.committed.subscribe;
  readonly onFailed = this.signals.failed.subscribe;
  readonly onDocumentReady = this.signals.documentReady.subscribe;
  readonly onLoaded = this.signals.loaded.subscribe;

  /** Another document is on its way. */
  protected abstract readonly awaitsDocument: boolean;

  async arrived(): Promise<void> {
    // `changed` also fires for other reasons, so the condition is tested again after each one. A
    // subclass must emit it when `awaitsDocument` turns false, or the wait goes on.
    while (this.awaitsDocument)
      await new Promise<void>((resolve) => {
        const stop = this.changed.subscribe(() => {
          stop();
          resolve();
        });
      });
  }

  get canGoBack(): boolean {
    return this.index > 0;
  }

  get canGoForward(): boolean {
    return this.index < this.entries.length - 1;
  }

  get history(): NavigationHistory {
    const { index, pageState } = this;
    // Only the active entry is copied to add its state; the stored entries stay as they were.
    return {
      entries: this.entries.map((entry, at) => (at === index && pageState ? { ...entry, pageState } : entry)),
      index,
    };
  }
}
