import { autocompletion } from '@codemirror/autocomplete';
import { linter, setDiagnostics, type Diagnostic } from '@codemirror/lint';
import { StateEffect, StateField, type Extension, type Text } from '@codemirror/state';
import { EditorView, hoverTooltip, keymap, showTooltip, type Tooltip } from '@codemirror/view';
import type {
  IdeAction,
  IdeAnswer,
  IdeCodeAction,
  IdeCompletion,
  IdeLocation,
  IdePosition,
  IdeProblem,
} from '../../lib/types/ide.ts';
import type { WorkFolder } from '../files/work-folder.ts';
import { sentenceOf } from '../state/notices.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';
import { completeAt, type CompletionAsker } from './completions.ts';
import { drawExplanation } from './explanation.tsx';
import { ideOf, type Asking, type ConnectedEditor, type DocumentStatus, type Ide } from './ide.ts';
import { positionIn, TextChanges, type TextSince } from './text-since.ts';

/** A pause in typing. */
const SYNC_AFTER_MS = 300;
/** Servers find problems a moment after they get a text, and find others when other files change. */
const LOOK_SOON_MS = 500;
const LOOK_LATER_MS = 2_000;
const SOON_MS = 8_000;
const SEVERITIES = ['error', 'error', 'warning', 'info', 'hint'] as const;

const setExplained = StateEffect.define<Tooltip | null>();
/** What was asked for by keyboard stands until somebody types or moves on. */
const explained = StateField.define<Tooltip | null>({
  create: () => null,
  update(now, { effects, docChanged, selection }) {
    const effect = effects.find((each) => each.is(setExplained));
    if (effect) return effect.value;
    return docChanged || selection ? null : now;
  },
  provide: (field) => showTooltip.from(field),
});

/** What servers offer to change at a place. */
interface Fixes {
  at: IdePosition;
  since: TextSince;
  actions: readonly IdeCodeAction[];
}

/** One file's editor and the language servers for it. */
export class EditorConnection implements ConnectedEditor {
  readonly status = new Store<DocumentStatus>({ problems: [], servers: [], capabilities: null });
  readonly extension: Extension;
  readonly #workspace: Workspace;
  readonly #ide: Ide;
  readonly #view: EditorView;
  readonly #folder: WorkFolder;
  readonly path: string;
  readonly #changes = new TextChanges();
  /** What the servers have. */
  #synced: Text | undefined;
  /** The last text that was sent, by its number. */
  #sent: { revision: number; since: TextSince } | undefined;
  #shown = '';
  #ready = '';
  #timer: ReturnType<typeof setTimeout> | undefined;
  #changedAt = performance.now();
  #isClosed = false;

  constructor(workspace: Workspace, view: EditorView, folder: WorkFolder, path: string) {
    this.#workspace = workspace;
    this.#ide = ideOf(workspace);
    this.#view = view;
    this.#folder = folder;
    this.path = path;
    this.extension = [
      explained,
      keymap.of([{ key: 'Escape', run: () => this.#explain(null) }]),
      EditorView.updateListener.of(({ changes, docChanged }) => {
        if (!docChanged) return;
        this.#changes.add(changes);
        this.#changedAt = performance.now();
        this.#lookIn(SYNC_AFTER_MS);
      }),
      autocompletion({
        override: [(context) => completeAt(this.#asker, context)],
        icons: false,
        optionClass: ({ type }) => type ?? '',
      }),
      linter(null),
      hoverTooltip(async (_view, offset) => {
        const text = await this.#explanationAt(offset).catch(() => '');
        return text ? this.#tooltip(offset, text) : null;
      }),
    ];
  }

  open(): void {
    this.#ide.connect(this);
    this.#lookIn(0);
  }

  close(): void {
    this.#isClosed = true;
    clearTimeout(this.#timer);
    this.#ide.disconnect(this);
  }

  retry(): void {
    this.#ide.close();
    this.#synced = undefined;
    this.#changedAt = performance.now();
    this.status.set({ problems: [], servers: [], capabilities: null });
    this.#lookIn(0);
  }

  goToDefinition(): void {
    const hasGoneOn = this.#watch();
    void this.#find('Definition', 'definition').then(({ locations = [] }) => {
      const [only] = locations;
      if (only && locations.length === 1 && !hasGoneOn()) void this.#ide.goTo(this.#folder, only);
      else this.#ide.part.set('found');
    });
  }

  findReferences(): void {
    this.#ide.part.set('found');
    void this.#find('References', 'references');
  }

  /** A server may take seconds to answer: whoever has moved on in the text or to another file stays there. */
  #watch(): () => boolean {
    const { doc, selection } = this.#view.state;
    return () => this.#isClosed || this.#view.state.doc !== doc || !this.#view.state.selection.eq(selection);
  }

  explain(): void {
    const { head } = this.#view.state.selection.main;
    const hasGoneOn = this.#watch();
    void this.#workspace.notices.attempt(async () => {
      const text = await this.#explanationAt(head);
      if (!hasGoneOn()) this.#explain(this.#tooltip(head, text || 'Nothing is known about this word.'));
    });
  }

  showFixes(): void {
    const hasGoneOn = this.#watch();
    void this.#workspace.notices.attempt(async () => {
      const fixes = await this.#fixesAt(this.#view.state.selection.main.head);
      const at = this.#view.coordsAtPos(this.#view.state.selection.main.head);
      if (!at || hasGoneOn()) return;
      this.#explain(null);
      this.#ide.menu.set({
        at: { x: at.left, y: at.top, height: at.bottom - at.top },
        label: 'Fixes',
        entries: fixes.actions.length
          ? fixes.actions.map(({ title }) => ({ label: title, run: () => void this.#apply(title, fixes) }))
          : [{ label: 'Nothing to fix or change here', disabled: true }],
        onClose: () => this.#view.focus(),
      });
    });
  }

  async #fixesAt(offset: number): Promise<Fixes> {
    const at = positionIn(this.#view.state.doc, offset);
    const { answer, since } = await this.#ask({ action: 'codeActions' }, offset);
    return { at, since, actions: (answer.codeActions ?? []).filter(({ disabled }) => !disabled) };
  }

  /** The whole text comes back; only what differs is changed, and what was typed meanwhile stays. */
  async #apply(title: string, fixes: Fixes): Promise<void> {
    await this.#workspace.notices.attempt(async () => {
      // Others may write to the file while its user chooses, and a fix names places of the text that it was made for.
      while (fixes.since.doc !== this.#view.state.doc) fixes = await this.#fixesAt(fixes.since.offsetNow(fixes.at));
      const action = fixes.actions.find((each) => each.title === title);
      if (!action) throw new Error(`“${title}” no longer fits the text, which has changed meanwhile.`);
      const { answer, since } = await this.#ask({ action: 'applyCodeAction', payload: action });
      if (this.#isClosed) return;
      const { text, skippedFiles = [] } = answer;
      if (text !== undefined) this.#view.dispatch({ changes: since.replacement(text), userEvent: 'input.fix' });
      if (skippedFiles.length)
        this.#workspace.notices.add({
          kind: 'info',
          message: `“${title}” would change other files too. They are left as they are.`,
          details: skippedFiles.join('\n'),
        });
    });
  }

  async #find(
    title: string,
    action: Extract<IdeAction, 'definition' | 'references'>,
  ): Promise<{ locations?: readonly IdeLocation[] }> {
    const { state } = this.#view;
    const { head } = state.selection.main;
    const word = state.wordAt(head);
    return this.#ide.find(
      this.#folder.place,
      word ? `${title} of ${state.sliceDoc(word.from, word.to)}` : title,
      this.#ask({ action }, head).then(({ answer }) => answer),
    );
  }

  async #explanationAt(offset: number): Promise<string> {
    return (await this.#ask({ action: 'hover' }, offset)).answer.hover ?? '';
  }

  #tooltip(pos: number, text: string): Tooltip {
    return { pos, above: true, create: () => drawExplanation(this.#workspace, text) };
  }

  #explain(tooltip: Tooltip | null): boolean {
    if (!tooltip && !this.#view.state.field(explained, false)) return false;
    this.#view.dispatch({ effects: setExplained.of(tooltip) });
    return true;
  }

  readonly #asker: CompletionAsker = {
    ask: async (at) => {
      if (!this.status.get().capabilities?.completion) return undefined;
      return this.#ask({ action: 'completion', ...at }).catch(() => undefined);
    },
    resolve: async (item: IdeCompletion) => {
      const asked = await this.#ask({ action: 'resolveCompletion', payload: item }).catch(() => undefined);
      const [resolved] = asked?.answer.completions ?? [];
      return asked && resolved && { item: resolved, since: asked.since };
    },
    draw: (text) => drawExplanation(this.#workspace, text),
  };

  async #ask(request: Omit<Asking, 'path'>, offset?: number): Promise<{ answer: IdeAnswer; since: TextSince }> {
    const { doc } = this.#view.state;
    const since = this.#changes.since(doc);
    const place = offset === undefined ? {} : positionIn(doc, offset);
    return { answer: await this.#send({ ...place, ...request }, true), since };
  }

  /** Of the text only the change is sent, as long as the other side knows what it was before. */
  async #send(request: Omit<Asking, 'path'>, withText: boolean): Promise<IdeAnswer> {
    const { state } = this.#view;
    const { place } = this.#folder;
    const asked = { path: this.path, ...request };
    if (!withText) return this.#ide.ask(place, asked);
    const before = this.#sent;
    const revision = (this.#ide.revision += 1);
    this.#sent = { revision, since: this.#changes.since(state.doc) };
    if (before) {
      const change = { of: before.revision, ...before.since.asEdit(state) };
      const answer = await this.#ide.ask(place, { ...asked, revision, change });
      if (!answer.needsText) return answer;
    }
    return this.#ide.ask(place, { ...asked, revision, text: state.sliceDoc() });
  }

  #lookIn(delay: number): void {
    clearTimeout(this.#timer);
    if (!this.#isClosed) this.#timer = setTimeout(() => void this.#look(), delay);
  }

  async #look(): Promise<void> {
    if (document.hidden) return this.#lookIn(LOOK_LATER_MS);
    const { doc } = this.#view.state;
    const isStarting = (): boolean => this.status.get().servers.some(({ state }) => state === 'starting');
    try {
      await this.#sync(doc, doc === this.#synced && !isStarting());
    } catch (error) {
      if (!this.#isClosed) this.status.update((status) => ({ ...status, failure: sentenceOf(error) }));
    }
    // Whoever typed meanwhile has set a time already.
    if (this.#view.state.doc !== doc) return;
    this.#lookIn(isStarting() || performance.now() - this.#changedAt < SOON_MS ? LOOK_SOON_MS : LOOK_LATER_MS);
  }

  /** Gives the text to the servers, unless they have it, and takes in what they know of it. */
  async #sync(doc: Text, isKnown: boolean): Promise<void> {
    const since = this.#changes.since(doc);
    const { problems, servers } = await this.#send({ action: 'sync' }, !isKnown);
    // The servers were let go of meanwhile.
    if (!servers) return;
    const before = this.status.get();
    const ready = servers.filter(({ state }) => state === 'ready').map(({ serverId }) => serverId);
    const isSame = ready.join(' ') === this.#ready;
    const { capabilities = null } =
      isSame || ready.length === 0 ? before : await this.#send({ action: 'capabilities' }, false);
    if (this.#isClosed) return;
    this.#synced = doc;
    this.#ready = ready.join(' ');
    if (problems) this.#show(problems, since);
    this.status.set({
      problems: problems ?? before.problems,
      servers,
      capabilities: ready.length > 0 ? capabilities : null,
    });
  }

  /** Marks that stand already move with the text by themselves. */
  #show(problems: readonly IdeProblem[], since: TextSince): void {
    const next = JSON.stringify(problems);
    if (next === this.#shown) return;
    this.#shown = next;
    const marks = problems.map((problem): Diagnostic => {
      const from = since.offsetNow(problem);
      return {
        from,
        to: Math.max(from, since.offsetNow(problem.end, 1)),
        severity: SEVERITIES[problem.severity] ?? 'error',
        message: problem.message,
        ...(problem.source && { source: problem.source }),
      };
    });
    this.#view.dispatch(setDiagnostics(this.#view.state, marks));
  }
}
