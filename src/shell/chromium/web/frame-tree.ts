/*
 * Keeps a live model of one view's frames, built from the DevTools events of the sessions that
 * serve it, and runs scripts in those frames. When the link attaches a page, the lasting main
 * frame takes the page's id; each opened session then gets listeners, bindings and scripts. The
 * events add, update and remove frames, and record which script context belongs to which frame and
 * world. Binding calls and console messages are traced back through that record and leave as
 * signals. Evaluation waits for the link and then picks its session and context from the same
 * record.
 */
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { Signal } from '../../signal.ts';
import type { ConsoleMessage, EvaluateOptions, ViewFrame } from '../../web/web.ts';
import { thrownText, type DevToolsSession } from '../devtools-connection.ts';
import type { Events, Frame } from '../devtools-protocol.ts';
import { GUARD_BINDING, GUARD_SCRIPT, type GuardReport } from './guard-script.ts';
import { OBSERVER_BINDING, OBSERVER_SCRIPT, SHELL_WORLD, type ObserverReport } from './observer-script.ts';
import type { FrameTree as ReportedTree } from './protocol.ts';
import type { ViewLink } from './view-link.ts';

/**
 * Key of a document's default context; other contexts are kept under the name that the engine
 * reports.
 */
const MAIN_WORLD = '';
/**
 * A console type that is missing here, such as log, becomes 'info' where the message is emitted.
 */
const LEVELS: Readonly<Record<string, ConsoleMessage['level']>> = {
  debug: 'debug',
  warning: 'warning',
  error: 'error',
  assert: 'error',
};

/**
 * Outlives its documents and can move between processes: the tree changes id, session, url and
 * contexts in place, so a reference to a frame stays good across navigations.
 */
export class ChromiumFrame implements ViewFrame {
  id: string;
  readonly parent: ChromiumFrame | null;
  url = '';
  name = '';
  /**
   * True once the tree has removed the frame, or, for the main frame, when the link ended closed.
   * Scripts are refused from then on.
   */
  detached = false;
  /** The line to the process that holds its document. */
  session: DevToolsSession | undefined;
  /** The script contexts of its document, by the name of their world. */
  readonly contexts = new Map<string, number>();
  readonly #link: ViewLink;

  constructor(id: string, parent: ChromiumFrame | null, link: ViewLink) {
    this.id = id;
    this.parent = parent;
    this.#link = link;
  }

  async evaluate(source: string, { world = MAIN_WORLD, userGesture = false }: EvaluateOptions = {}): Promise<unknown> {
    const { session, contextId } = await this.#reach(world);
    return session.evaluate(source, { contextId, userGesture });
  }

  /**
   * The source has to yield the file input itself. Runtime.evaluate is sent directly to get a
   * remote object with an id, by which the next command finds the element; a source that yields
   * null has no id and ends in the error below.
   */
  async setInputFiles(source: string, files: readonly string[]): Promise<void> {
    const { session, contextId } = await this.#reach(MAIN_WORLD);
    const { result, exceptionDetails } = await session.send('Runtime.evaluate', { expression: source, contextId });
    if (exceptionDetails) throw new Error(thrownText(exceptionDetails));
    if (!result.objectId) throw new Error('The file input is no longer present on the page');
    await session.send('DOM.setFileInputFiles', { files, objectId: result.objectId });
  }

  /**
   * Tries the cheapest way first: the top document's own world needs no context id, then comes a
   * recorded context, then a new isolated world. A child frame's own world cannot be made on
   * demand, so its absence is an error.
   */
  async #reach(world: string): Promise<{ session: DevToolsSession; contextId: number | undefined }> {
    await this.#link.ready();
    // Read after the wait, since attaching may have set or replaced the session meanwhile.
    const { session } = this;
    if (this.detached || !session) throw new Error('The frame is no longer there');
    if (world === MAIN_WORLD && !this.parent) return { session, contextId: undefined };
    const known = this.contexts.get(world);
    if (known !== undefined) return { session, contextId: known };
    if (world === MAIN_WORLD) throw new Error('The frame has no document yet');
    const made = await session.send('Page.createIsolatedWorld', { frameId: this.id, worldName: world });
    return { session, contextId: made.executionContextId };
  }
}

interface Context {
  readonly frame: ChromiumFrame;
  readonly world: string;
  readonly origin: string;
}

/** The frames of a view, in whichever processes they lie, and what the scripts in them say. */
export class FrameTree {
  readonly main: ChromiumFrame;
  readonly observed = new Signal<{ readonly frame: ChromiumFrame; readonly report: ObserverReport }>();
  /** From the page's own world, so the page may have made it up; the origin is the engine's. */
  readonly guarded = new Signal<Context & { readonly report: GuardReport }>();
  readonly console = new Signal<ConsoleMessage>();
  readonly #link: ViewLink;
  /**
   * Holds the main frame only after the link has attached. A child enters only when its parent is
   * already here.
   */
  readonly #frames = new Map<string, ChromiumFrame>();

  constructor(link: ViewLink) {
    this.#link = link;
    this.main = new ChromiumFrame('', null, link);
    // A new target starts with an empty map but keeps the same main object: Object.assign returns
    // it, so `main` and the map entry are one frame.
    link.attached.subscribe(({ targetId, session }) => {
      this.#frames.clear();
      this.#frames.set(targetId, Object.assign(this.main, { id: targetId, session }));
    });
    link.sessionOpened.subscribe(({ session }) => this.#listen(session));
    link.ended.subscribe(() => {
      this.#removeChildren(this.main);
      this.main.contexts.clear();
      this.main.detached = link.isClosed;
    });
  }

  get(id: string): ChromiumFrame | undefined {
    return this.#frames.get(id);
  }

  /**
   * Parents come before their children: a main frame with A and B, where A holds A1, gives main,
   * A, A1, B.
   */
  list(from = this.main): ChromiumFrame[] {
    return [from, ...this.#childrenOf(from).flatMap((child) => this.list(child))];
  }

  #listen(session: DevToolsSession): void {
    // Context ids have a meaning only within their session, so each session gets its own table.
    const contexts = new Map<number, Context>();
    const forget = (id: number): void => {
      const { frame, world = '' } = contexts.get(id) ?? {};
      // A late farewell must not erase a newer context. If the world went from id 7 to 9,
      // forgetting 7 leaves 9 in place; the session check does the same for equal numbers from two
      // processes.
      if (frame?.session === session && frame.contexts.get(world) === id) frame.contexts.delete(world);
      contexts.delete(id);
    };
    session.on('Page.frameAttached', ({ frameId, parentFrameId }) => this.#add(frameId, parentFrameId));
    session.on('Page.frameDetached', ({ frameId, reason }) => {
      const frame = this.get(frameId);
      // With any other reason, such as a swap to another process, the frame lives on and must keep
      // its object.
      if (frame && reason === 'remove') this.#remove(frame);
    });
    session.on('Page.frameNavigated', ({ frame: reported }) => {
      const frame = this.#describe(reported);
      // The child frames belonged to the document that was just replaced.
      if (frame) this.#removeChildren(frame);
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      const frame = this.get(frameId);
      if (frame) frame.url = url;
    });
    session.on('Runtime.executionContextCreated', ({ context: { id, name, origin, auxData } }) => {
      const frame = this.get(auxData.frameId);
      if (!frame) return;
      // The document now lies in another process, where the ids recorded so far mean nothing.
      if (frame.session !== session) frame.contexts.clear();
      const world = auxData.isDefault ? MAIN_WORLD : name;
      frame.session = session;
      frame.contexts.set(world, id);
      contexts.set(id, { frame, world, origin });
    });
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => forget(executionContextId));
    session.on('Runtime.executionContextsCleared', () => contexts.keys().toArray().forEach(forget));
    session.on('Runtime.bindingCalled', (call) => this.#hear(call, contexts.get(call.executionContextId)));
    this.#listenToConsole(session, (id) => contexts.get(id ?? -1)?.frame.url ?? null);

    // The bindings come before the scripts, because the guard script gives up when it finds no
    // binding.
    session.tell('Runtime.addBinding', { name: GUARD_BINDING });
    session.tell('Runtime.addBinding', { name: OBSERVER_BINDING, executionContextName: SHELL_WORLD });
    session.tell('Page.addScriptToEvaluateOnNewDocument', { source: GUARD_SCRIPT, runImmediately: true });
    session.tell('Page.addScriptToEvaluateOnNewDocument', {
      source: OBSERVER_SCRIPT,
      worldName: SHELL_WORLD,
      runImmediately: true,
    });
    // Frames that were there before the listeners are learned from this snapshot. If it fails, the
    // tree relies on the events alone.
    session.send('Page.getFrameTree', {}).then(
      ({ frameTree }) => this.#complete(frameTree),
      () => {},
    );
  }

  #listenToConsole(session: DevToolsSession, urlOf: (contextId: number | undefined) => string | null): void {
    session.on('Runtime.consoleAPICalled', ({ type, args, executionContextId, stackTrace }) => {
      const [place] = stackTrace?.callFrames ?? [];
      this.console.emit({
        level: LEVELS[type] ?? 'info',
        message: args.map((arg) => arg.description ?? String(arg.value)).join(' '),
        sourceId: place?.url ?? '',
        lineNumber: place ? place.lineNumber + 1 : 0,
        frameUrl: urlOf(executionContextId),
      });
    });
    session.on('Runtime.exceptionThrown', ({ exceptionDetails: details }) =>
      this.console.emit({
        level: 'error',
        message: details.exception ? `${details.text} ${thrownText(details)}` : details.text,
        sourceId: details.url ?? '',
        lineNumber: details.lineNumber + 1,
        frameUrl: urlOf(details.executionContextId),
      }),
    );
  }

  /**
   * Each binding is heard only from its own world, so a page that calls the observer's binding
   * from its main world is ignored, as is a call from a forgotten context.
   */
  #hear({ name, payload }: Events['Runtime.bindingCalled'], context: Context | undefined): void {
    const report = readReport(payload);
    if (!context || !report) return;
    if (name === OBSERVER_BINDING && context.world === SHELL_WORLD)
      this.observed.emit({ frame: context.frame, report: report as ObserverReport });
    if (name === GUARD_BINDING && context.world === MAIN_WORLD)
      this.guarded.emit({ ...context, report: report as GuardReport });
  }

  /** A frame from another site may have its document before the shell has a line to it. */
  #complete({ frame, childFrames = [] }: ReportedTree): void {
    // A frame that already has a URL is left alone, since an event may have brought newer facts
    // than this snapshot. Parents go first because #add needs them.
    if (frame.url && !this.get(frame.id)?.url) this.#describe(frame);
    for (const child of childFrames) this.#complete(child);
  }

  #describe({ id, parentId, url, urlFragment = '', name = '' }: Frame): ChromiumFrame | undefined {
    const frame = this.get(id) ?? this.#add(id, parentId);
    return frame && Object.assign(frame, { url: url + urlFragment, name });
  }

  /**
   * Gives back the existing frame for a known id, so an event and the snapshot may both report it.
   * Without a known parent nothing is added.
   */
  #add(id: string, parentId = ''): ChromiumFrame | undefined {
    const parent = this.get(parentId);
    return parent && this.#frames.getOrInsertComputed(id, () => new ChromiumFrame(id, parent, this.#link));
  }

  #childrenOf(frame: ChromiumFrame): ChromiumFrame[] {
    return [...this.#frames.values()].filter(({ parent }) => parent === frame);
  }

  #removeChildren(frame: ChromiumFrame): void {
    for (const child of this.#childrenOf(frame)) this.#remove(child);
  }

  /**
   * Takes the whole subtree along, so that whoever still holds one of its frames is refused by
   * #reach.
   */
  #remove(frame: ChromiumFrame): void {
    this.#removeChildren(frame);
    frame.detached = true;
    this.#frames.delete(frame.id);
  }
}

/**
 * Checks the outer shape only; the fields stay as the sender wrote them.
 */
function readReport(payload: string): object | undefined {
  const report = parseJson(payload);
  return typeof report === 'object' && report !== null ? report : undefined;
}
