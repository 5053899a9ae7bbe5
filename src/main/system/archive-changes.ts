import type { ArchiveKind } from '../../lib/types/archive.ts';

interface ArchiveChange {
  kind: ArchiveKind;
  id: string;
  archived: boolean;
}

type ArchiveListener = (change: ArchiveChange) => void | Promise<void>;

/** Tells the parts of the app that keep lists of their own what went to the archive and what came back. */
export class ArchiveChanges {
  readonly #listeners = new Set<ArchiveListener>();

  subscribe(listener: ArchiveListener): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  /** Once every listener has taken it in. */
  async emit(change: ArchiveChange): Promise<void> {
    for (const listener of this.#listeners) await listener(change);
  }
}
