/*
 * Turns what the scripts in a page's frames report into actions of the view and its surface, and
 * carries answers back. Reports from the observer script end in #observed, those from the guard
 * script in #guarded, and file choosers come from each session. Lists and pickers are asked for
 * through the surface's layers, one at a time, and the choice returns to the frame by
 * shell.choose. Many requests are dropped unless input.followsPerson is true. Failures are
 * swallowed, because the frame or session may be gone before an answer arrives.
 */
import type { LayerMenuEntry, Rectangle } from '../../../lib/windows/view-layers.ts';
import type { MediaType, SitePermission } from '../../web/web.ts';
import type { DevToolsSession } from '../devtools-connection.ts';
import type { Events } from '../devtools-protocol.ts';
import type { ChromiumFrame } from './frame-tree.ts';
import { guardAnswer, type GuardReport } from './guard-script.ts';
import { SHELL_WORLD, type ListOption, type ObserverReport } from './observer-script.ts';
import type { ChromiumView } from './view.ts';

const PERMISSIONS: readonly SitePermission[] = ['media', 'geolocation', 'notifications', 'clipboard-read'];
const MEDIA_TYPES: readonly MediaType[] = ['audio', 'video'];
const UNSUPPORTED = ['screen-sharing', 'passkeys', 'devices', 'frame-printing'] as const;
const ESCAPE = { type: 'rawKeyDown', key: 'Escape', code: 'Escape', windowsVirtualKeyCode: 27 } as const;

type OpenedField = Extract<ObserverReport, { kind: 'list' | 'picker' }>;

/** Does for a page what a browser's own windows would: lists, pickers, file choosers, menus, permissions. */
export class PageRequests {
  readonly #view: ChromiumView;
  /** Of the list or picker that the person sees. */
  #choosing: AbortController | undefined;

  constructor(view: ChromiumView) {
    this.#view = view;
    const { frameTree, link, surface, navigation } = view;
    // A page may go at any moment, and takes its request with it.
    frameTree.observed.subscribe(({ frame, report }) => void this.#observed(frame, report).catch(() => {}));
    frameTree.guarded.subscribe(
      ({ frame, origin, report }) => void this.#guarded(frame, origin, report).catch(() => {}),
    );
    link.sessionOpened.subscribe(({ session }) => {
      session.tell('Page.setInterceptFileChooserDialog', { enabled: true });
      session.on('Page.fileChooserOpened', (event) => void this.#chooseFiles(session, event).catch(() => {}));
    });
    surface.entered.subscribe(
      () => void view.mainFrame.evaluate('shell.read()', { world: SHELL_WORLD }).catch(() => {}),
    );
    // With layers still there the open list stays; without them nobody can see it, so the question
    // is withdrawn.
    surface.moved.subscribe(() => surface.layers ?? this.#choosing?.abort());
    navigation.onCommitted(() => {
      this.#choosing?.abort();
      surface.showHover('default', '');
      view.targetUrl.emit('');
    });
  }

  async #observed(frame: ChromiumFrame, report: ObserverReport): Promise<void> {
    const view = this.#view;
    if (report.kind === 'hover') {
      view.surface.showHover(report.cursor, report.title);
      view.targetUrl.emit(report.link);
    }
    if (report.kind === 'reached') view.surface.tell(report.words);
    if (report.kind === 'full' && !report.isFull) view.surface.setFull(false);
    // Hover, words and the end of full screen have been dealt with above, whoever is at work. All
    // that follows needs the person.
    if (!view.input.followsPerson) return;
    // What a program sends to full screen fills its own view alone.
    if (report.kind === 'full') view.surface.setFull(report.isFull);
    if (report.kind === 'copied') await view.input.handOverClipboard();
    if (report.kind === 'zoom') view.wish.emit(report.wish);
    if (report.kind === 'list' || report.kind === 'picker') await this.#choose(frame, report);
    if (report.kind === 'menu') {
      const { facts } = report;
      const { session, id: frameId, url: frameUrl } = frame;
      view.input.clicked = frame;
      view.input.image = session && facts.mediaType === 'image' ? { session, frameId, url: facts.srcUrl } : undefined;
      // The main frame's place is scaled by the zoom, so x 100 at 1.5 becomes 150. An inner frame
      // knows only its distance from its own corner, so the view's pointer is used. Spread after
      // the facts, this replaces their x and y.
      const at = frame.parent ? view.input.pointer : { x: facts.x * view.zoomFactor, y: facts.y * view.zoomFactor };
      view.contextMenu.emit({ ...facts, ...at, frameUrl });
    }
  }

  async #choose(frame: ChromiumFrame, field: OpenedField): Promise<void> {
    const { surface, link } = this.#view;
    // The script looks for an open field after mousedown and again after click, so the same list
    // may be reported twice. The second report must not ask again.
    if (this.#choosing || !surface.layers) return;
    const { signal } = (this.#choosing = new AbortController());
    try {
      // The engine's own list is open where nobody sees it, and would take the keys.
      link.page?.session.tell('Input.dispatchKeyEvent', ESCAPE);
      const anchor = this.#inWindow(frame, field);
      const choice = await (field.kind === 'list'
        ? surface.layers.ask({ kind: 'menu', entries: field.options.map(toEntry), anchor }, signal)
        : surface.layers.ask({ kind: 'picker', picker: field.picker, anchor }, signal));
      if (choice === null) return;
      void frame
        .evaluate(`shell.choose(${JSON.stringify(choice)})`, { world: SHELL_WORLD, userGesture: true })
        .catch(() => {});
    } finally {
      // Also runs when the question fails or is aborted. Otherwise every later list would be
      // turned away.
      this.#choosing = undefined;
    }
  }

  /** Where a frame lies is known from where it and the view saw the pointer. */
  #inWindow(frame: ChromiumFrame, { box, pointer = box }: OpenedField): Rectangle {
    const { surface, input, zoomFactor: zoom } = this.#view;
    // Both saw the same pointer, so the difference is the frame's corner. If the view has it at
    // 300 and the frame at 80 with zoom 1.5, the frame starts at 300 - 120 = 180, and a box at 40
    // lies at 180 + 60 = 240.
    const left = frame.parent ? input.pointer.x - pointer.x * zoom : 0;
    const top = frame.parent ? input.pointer.y - pointer.y * zoom : 0;
    const { x, y, width, height } = surface.bounds;
    const within = (value: number, limit: number): number => Math.min(Math.max(value, 0), limit);
    return {
      x: x + within(left + box.x * zoom, width),
      y: y + within(top + box.y * zoom, height),
      width: within(box.width * zoom, width),
      height: within(box.height * zoom, height),
    };
  }

  async #chooseFiles(
    session: DevToolsSession,
    { mode, backendNodeId }: Events['Page.fileChooserOpened'],
  ): Promise<void> {
    const { input, surface, session: jar } = this.#view;
    if (backendNodeId === undefined || !input.followsPerson) return;
    const { attributes = [] } = (await session.send('DOM.describeNode', { backendNodeId })).node;
    // Names and values alternate in one flat array, so names have even places. In type, file,
    // webkitdirectory and an empty value, the match is at 2; a value that reads the same is not
    // counted.
    const wantsFolder = attributes.some((text, at) => at % 2 === 0 && text === 'webkitdirectory');
    const files = await jar.services.dialogs.showOpen({
      title: wantsFolder ? 'Choose a folder for this page' : 'Choose a file for this page',
      choose: wantsFolder ? 'folder' : 'file',
      multiple: mode === 'selectMultiple' && !wantsFolder,
      parent: surface.layers?.window,
    });
    // Without a choice the input keeps the files it had.
    if (files) await session.send('DOM.setFileInputFiles', { files, backendNodeId });
  }

  async #guarded(frame: ChromiumFrame, origin: string, report: GuardReport): Promise<void> {
    const view = this.#view;
    if (report.kind === 'copied') return view.input.handOverClipboard();
    if (report.kind === 'print') return view.input.followsPerson ? view.wish.emit('print') : undefined;
    const feature = UNSUPPORTED.find((each) => each === report.feature);
    if (feature) return view.unsupported.emit(feature);
    const permission = PERMISSIONS.find((each) => each === report.permission);
    const { id, mediaTypes: named } = report;
    // The report's members are checked before use: an unknown permission or an id that is not a
    // number gets no answer.
    if (!permission || typeof id !== 'number') return;
    const mediaTypes = MEDIA_TYPES.filter(
      (type) => permission === 'media' && Array.isArray(named) && named.includes(type),
    );
    const { permissions } = await view.session.run();
    // A failed decision counts as a refusal, so the page still gets its answer.
    const granted = await permissions.decide({ view, frame, origin, permission, mediaTypes }).catch(() => false);
    if (granted && permission === 'clipboard-read') await view.input.fetchClipboard().catch(() => {});
    await frame.evaluate(guardAnswer(id, granted));
  }
}

function toEntry({ label, index, disabled, selected }: ListOption, at: number): LayerMenuEntry {
  const isHeading = index === undefined;
  // Headings get negative ids, -1 for the first row and -4 for the fourth, so they differ from
  // each other and from option indexes, which start at 0. A heading in the first row is not set
  // apart, as nothing comes before it.
  return { id: index ?? -1 - at, label, disabled, apart: isHeading && at > 0, checked: selected };
}
