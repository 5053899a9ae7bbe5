import { randomUUID } from 'node:crypto';
import { ELEMENT_PATH_SOURCE } from '../../../lib/design/element-path.ts';
import type { InspectorMarker } from '../../../lib/types/browser/browser.ts';
import type { InspectorCommand, InspectorEvent, InspectorTheme } from '../../../lib/types/browser/inspector.ts';
import { isRecord } from '../../../lib/validation.ts';
import type { View } from '../../../shell/index.ts';
import { Logger } from '../../base/logger.ts';
import { pageBundle } from '../../base/page-bundles.ts';
import { readInspectorEvent } from './inspector-events.ts';

/** The page's own scripts neither see nor reach what lives here. */
const WORLD = 'design-inspector';
/** A page's element could answer to any name that it can guess. */
const KEY = JSON.stringify(`inspector ${randomUUID()}`);
const HELD = `globalThis[${KEY}]`;
const REARM_DELAY_MS = 120;
const MAX_FAILURES = 4;

const inspectorScript = pageBundle('design-inspector');

interface TabRecord {
  view: View;
  desiredArmed: boolean;
  /** A wait for the page's next event is outstanding. */
  pending: boolean;
  /** Counts the documents: an answer of an earlier one is void. */
  generation: number;
  failures: number;
  markers: readonly InspectorMarker[];
  theme: InspectorTheme | null;
  /** Until the page has the element's marker. */
  focus: { readonly id: string; readonly scroll: boolean } | null;
}

/** Lets a person pick elements of a page, and keeps the numbered pins of their comments on it. */
export class BrowserInspector {
  readonly #onEvent: (tabId: string, event: InspectorEvent) => void;
  readonly #records = new Map<string, TabRecord>();

  constructor(onEvent: (tabId: string, event: InspectorEvent) => void) {
    this.#onEvent = onEvent;
  }

  isArmed(tabId: string): boolean {
    return this.#records.get(tabId)?.desiredArmed ?? false;
  }

  /** Settles once the page takes picks, or no longer does. Without a theme the last one stays. */
  async setArmed(tabId: string, view: View, armed: boolean, theme: InspectorTheme | null = null): Promise<void> {
    const record = this.#recordFor(tabId, view);
    record.desiredArmed = armed;
    record.theme = theme ?? record.theme;
    if (!armed) return this.#send(record, { name: 'disarm' });
    this.#arm(tabId);
    // A page that refuses is for the watch to give up.
    await this.#install(record).catch(() => undefined);
  }

  syncTheme(tabId: string, theme: InspectorTheme): void {
    const record = this.#records.get(tabId);
    if (!record) return;
    record.theme = theme;
    this.#send(record, { name: 'theme', theme });
  }

  syncMarkers(tabId: string, view: View, markers: readonly InspectorMarker[]): void {
    const record = this.#recordFor(tabId, view);
    record.markers = markers;
    this.#arm(tabId);
    this.#send(record, { name: 'markers', markers });
  }

  /** Shows the element of a marker, now or once the page has it. */
  focus(tabId: string, view: View, id: string, scroll: boolean): void {
    const record = this.#recordFor(tabId, view);
    record.focus = { id, scroll };
    this.#arm(tabId);
    void this.#publishFocus(record).catch(() => undefined);
  }

  /** The tab shows a new document, in which everything begins anew. */
  reset(tabId: string): void {
    const record = this.#records.get(tabId);
    if (!record) return;
    record.generation += 1;
    record.pending = false;
    this.#arm(tabId);
  }

  forget(tabId: string): void {
    const record = this.#records.get(tabId);
    this.#records.delete(tabId);
    if (record) this.#send(record, { name: 'cease' });
  }

  #recordFor(tabId: string, view: View): TabRecord {
    const record = this.#records.getOrInsertComputed(tabId, () => ({
      view,
      desiredArmed: false,
      pending: false,
      generation: 0,
      failures: 0,
      markers: [],
      theme: null,
      focus: null,
    }));
    record.view = view;
    return record;
  }

  /** A pin that is clicked must reach the app, so the page is also watched while it only has pins. */
  #arm(tabId: string): void {
    const record = this.#records.get(tabId);
    if (!record || record.pending || record.view.isDestroyed()) return;
    if (record.desiredArmed || record.markers.length > 0) void this.#watch(tabId, record);
  }

  async #watch(tabId: string, record: TabRecord): Promise<void> {
    const { generation } = record;
    const isCurrent = (): boolean => this.#records.get(tabId) === record && record.generation === generation;
    record.pending = true;
    try {
      await this.#install(record);
      const event = await this.#evaluate(record, `${HELD}.next()`);
      if (!isCurrent()) return;
      record.pending = false;
      record.failures = 0;
      const known = isRecord(event) ? readInspectorEvent(event) : null;
      if (known?.kind === 'closed') record.desiredArmed = false;
      if (known) this.#onEvent(tabId, known);
    } catch (error) {
      if (!isCurrent()) return;
      record.pending = false;
      if (record.view.isDestroyed()) return;
      record.failures += 1;
      if (record.failures >= MAX_FAILURES) {
        Logger.dev('Design inspector abandoned a tab:', tabId, error);
        record.failures = 0;
        record.desiredArmed = false;
        this.#onEvent(tabId, { kind: 'closed' });
        return;
      }
    }
    setTimeout(() => isCurrent() && this.#arm(tabId), REARM_DELAY_MS).unref();
  }

  /** In this order: picking works at once, no box has the wrong colours, and a focus finds its marker. */
  async #install(record: TabRecord): Promise<void> {
    const path = `(() => { ${ELEMENT_PATH_SOURCE} return elementPath; })()`;
    const isInstalled = await this.#evaluate(
      record,
      `${HELD} ? true : ${await inspectorScript()}.ensure(${KEY}, ${path})`,
    );
    if (isInstalled !== true) throw new Error('inspector refused to install');
    if (record.desiredArmed) await this.#command(record, { name: 'arm' });
    if (record.theme) await this.#command(record, { name: 'theme', theme: record.theme });
    await this.#command(record, { name: 'markers', markers: record.markers });
    await this.#publishFocus(record);
  }

  async #publishFocus(record: TabRecord): Promise<void> {
    const { focus } = record;
    if (!focus || record.view.isDestroyed()) return;
    const isShown = await this.#command(record, { name: 'focus', ...focus });
    if (isShown === true && record.focus === focus) record.focus = null;
  }

  #send(record: TabRecord, command: InspectorCommand): void {
    if (!record.view.isDestroyed()) void this.#command(record, command).catch(() => undefined);
  }

  #command(record: TabRecord, command: InspectorCommand): Promise<unknown> {
    return this.#evaluate(record, `${HELD}?.command(${JSON.stringify(command)})`);
  }

  #evaluate({ view }: TabRecord, source: string): Promise<unknown> {
    return view.mainFrame.evaluate(source, { world: WORLD });
  }
}
