/** The extension interface as far as it is replaced or called here. */
export type Callable = (...args: unknown[]) => unknown;
export type Namespace = Record<string, unknown>;

export interface NativeEvent {
  addListener(listener: Callable, ...options: unknown[]): void;
  removeListener(listener: Callable): void;
  hasListener(listener: Callable): boolean;
}

export interface NativePort {
  readonly name: string;
  readonly sender?: { readonly url?: string };
  readonly onMessage: NativeEvent;
  readonly onDisconnect: NativeEvent;
  postMessage(message: unknown): void;
  disconnect(): void;
}

interface Runtime extends Namespace {
  readonly id: string;
  readonly onConnect: NativeEvent;
  connect(options: { name: string }): NativePort;
  getURL(path: string): string;
  getManifest(): Namespace;
}

interface Tabs extends Namespace {
  query(filter: object): Promise<{ id?: number }[]>;
  get(tabId: number): Promise<{ url?: string }>;
  sendMessage(tabId: number, message: unknown, ...rest: unknown[]): Promise<unknown>;
}

export interface Chrome extends Namespace {
  readonly runtime: Runtime;
  readonly tabs: Tabs;
}

declare global {
  var chrome: Chrome;
}

/** Takes the place of what the engine has under that name, if anything. */
export function supply(target: object, name: string, value: unknown): void {
  // A definition can also replace an accessor or a read-only property, where an assignment could
  // fail. It stays configurable, so the value can be supplied again or deleted, as lastError is.
  Object.defineProperty(target, name, { value, configurable: true, enumerable: true, writable: true });
}

/** Extensions call it with a callback at the end, or wait for its promise. */
export function asynchronous(work: (...args: never[]) => unknown): Callable {
  return (...args) => {
    // The callback is taken off, so the work sees only its own arguments.
    const callback = typeof args.at(-1) === 'function' ? (args.pop() as Callable) : undefined;
    // The work starts at once, and a synchronous throw in it becomes a rejection like any other
    // failure.
    const done = (async () => (work as Callable)(...args))();
    if (!callback) return done;
    // Both handlers go to one then, so an error thrown by the callback does not call it a second
    // time.
    done.then(callback, (error: unknown) => {
      supply(chrome.runtime, 'lastError', { message: error instanceof Error ? error.message : String(error) });
      // lastError exists only while the callback runs, and goes even when that throws.
      try {
        callback();
      } finally {
        Reflect.deleteProperty(chrome.runtime, 'lastError');
      }
    });
    return undefined;
  };
}

type Filter = (...args: unknown[]) => boolean;

/** An event that the app raises. */
export class SuppliedEvent {
  /**
   * By listener: adding one again keeps its place and replaces its filter.
   */
  readonly #listeners = new Map<Callable, Filter>();
  readonly #filterOf: (options: unknown) => Filter;

  /**
   * Without a filter maker, a listener accepts whatever is raised.
   */
  constructor(filterOf: (options: unknown) => Filter = () => () => true) {
    this.#filterOf = filterOf;
  }

  /**
   * Arrow fields keep their instance when an extension takes the method off the event.
   */
  readonly addListener = (listener: Callable, options?: unknown): void =>
    void this.#listeners.set(listener, this.#filterOf(options));
  readonly removeListener = (listener: Callable): void => void this.#listeners.delete(listener);
  readonly hasListener = (listener: Callable): boolean => this.#listeners.has(listener);
  readonly hasListeners = (): boolean => this.#listeners.size > 0;

  raise(...args: unknown[]): void {
    for (const [listener, accepts] of this.#listeners) {
      // A listener or filter that throws is logged, and those after it still run.
      try {
        if (accepts(...args)) listener(...args);
      } catch (error) {
        console.error(error);
      }
    }
  }
}
