import { pastedFiles } from '../lib/pasted-files.ts';

const { webkitGetAsEntry: entryOf } = DataTransferItem.prototype;

/**
 * Knows where files from outside lie. The browser tells the main process only, so an event that brings files is
 * held back until their paths are here, and is then raised again: its listeners can ask without waiting.
 */
export class FilePaths {
  readonly #ask: (id: number) => void;
  readonly #known = new WeakMap<File, string>();
  readonly #entries = new WeakMap<File, FileSystemEntry>();
  readonly #asked = new Map<number, { file: File; done: () => void }>();
  #last = 0;

  constructor(ask: (id: number) => void) {
    this.#ask = ask;
    for (const type of ['drop', 'paste', 'change']) addEventListener(type, (event) => this.#hold(event), true);
    // In an event that is raised again, the browser no longer tells a folder from a file.
    const entries = this.#entries;
    DataTransferItem.prototype.webkitGetAsEntry = function get(this: DataTransferItem) {
      const file = this.getAsFile();
      return (file && entries.get(file)) ?? null;
    };
  }

  of(file: File): string {
    return this.#known.get(file) ?? '';
  }

  /** A file whose path was asked for. */
  file(id: number): File | undefined {
    return this.#asked.get(id)?.file;
  }

  learn(id: number, path: string): void {
    const asked = this.#asked.get(id);
    if (!asked) return;
    this.#asked.delete(id);
    this.#known.set(asked.file, path);
    asked.done();
  }

  #hold(event: Event): void {
    const files = filesOf(event).filter((file) => !this.#known.has(file));
    const target = event.target;
    if (!files.length || !target) return;
    event.stopImmediatePropagation();
    // Otherwise the browser opens what was dropped.
    event.preventDefault();
    if (event instanceof DragEvent) this.#noteEntries(event.dataTransfer);
    const again = copyOf(event);
    void Promise.all(files.map((file) => this.#lookUp(file))).then(() => target.dispatchEvent(again));
  }

  #noteEntries(data: DataTransfer | null): void {
    const items = [...(data?.items ?? [])].filter(({ kind }) => kind === 'file');
    for (const [index, file] of [...(data?.files ?? [])].entries()) {
      const entry = items[index] && entryOf.call(items[index]);
      if (entry) this.#entries.set(file, entry);
    }
  }

  #lookUp(file: File): Promise<void> {
    return new Promise((done) => {
      const id = ++this.#last;
      this.#asked.set(id, { file, done });
      this.#ask(id);
    });
  }
}

function filesOf(event: Event): File[] {
  if (event instanceof DragEvent) return [...(event.dataTransfer?.files ?? [])];
  if (event instanceof ClipboardEvent) return event.clipboardData ? pastedFiles(event.clipboardData) : [];
  return event.target instanceof HTMLInputElement ? [...(event.target.files ?? [])] : [];
}

/** The event's own data is closed once its dispatch ends. */
function copyOf(event: Event): Event {
  const common = { bubbles: true, cancelable: true, composed: true };
  if (event instanceof DragEvent) {
    const { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey } = event;
    return new DragEvent('drop', {
      ...common,
      clientX,
      clientY,
      screenX,
      screenY,
      ctrlKey,
      shiftKey,
      altKey,
      metaKey,
      dataTransfer: copyData(event.dataTransfer),
    });
  }
  if (event instanceof ClipboardEvent)
    return new ClipboardEvent('paste', { ...common, clipboardData: copyData(event.clipboardData) });
  return new Event(event.type, common);
}

function copyData(data: DataTransfer | null): DataTransfer {
  const copy = new DataTransfer();
  for (const file of data?.files ?? []) copy.items.add(file);
  for (const type of data?.types ?? []) if (type !== 'Files') copy.setData(type, data?.getData(type) ?? '');
  return copy;
}
