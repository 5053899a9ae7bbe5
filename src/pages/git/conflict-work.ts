/*
 * Holds a document for each opened conflict file of a checkout, with what was settled or written
 * in it, and sends the results to git. Opening a file analyses it anew and rebuilds its document
 * only when the content differs from the source of the one held, carrying earlier decisions over.
 * Each change of a conflict goes both to the store and to the workspace's unsaved work, where an
 * open after a restart finds it. A resolution is saved only if the file still reads as the
 * document it was made from.
 */
import type { ConflictAnalysis, ConflictSide } from '../../lib/types/source-control/git.ts';
import { nameOf } from '../files/path-names.ts';
import { keyOfPlace } from '../state/file-place.ts';
import { Store } from '../state/store.ts';
import { unsavedWorkOf } from '../state/unsaved.ts';
import type { Checkout } from './checkout.ts';
import {
  carryOver,
  type Conflict,
  type ConflictDocument,
  documentOf,
  draftOf,
  type Settlement,
} from './conflict-document.ts';

/**
 * Only the conflicts are kept; open makes the rest of a document anew from the file.
 */
type Kept = Pick<ConflictDocument, 'conflicts'>;

/** The conflicts of a checkout. What the reader has settled in a file stays while they look at another, and outlives the app. */
export class ConflictWork {
  readonly documents = new Store<ReadonlyMap<string, ConflictDocument>>(new Map());
  readonly #checkout: Checkout;

  constructor(checkout: Checkout) {
    this.#checkout = checkout;
  }

  async open(path: string): Promise<ConflictAnalysis> {
    const { api, projectId, scope } = this.#checkout;
    const analysis = await api.invoke('git:analyzeConflict', projectId, path, scope);
    // A binary or cut file gets no document, and one held from before is dropped together with its
    // kept text.
    if (analysis.binary || analysis.truncated)
      this.keepOnly([...this.documents.get().keys()].filter((other) => other !== path));
    else if (this.documents.get().get(path)?.source !== analysis.content) {
      // Reached only when the content is new, so opening an unchanged file again leaves its
      // settlements alone.
      const document = documentOf(await api.invoke('git:prepareConflictWorkFile', projectId, path, scope));
      const kept = unsavedWorkOf(this.#checkout.workspace).all.get().get(this.#keyOf(path))?.content;
      // What was decided comes from the document in memory, and from the kept work only when there
      // is none, as after a restart. Asking for it inside the update takes in what was settled
      // while the work file was being prepared.
      this.documents.update((all) =>
        new Map(all).set(path, carryOver(all.get(path) ?? (kept as Kept | undefined), document)),
      );
    }
    return analysis;
  }

  /** Agents resolve conflicts too, and nobody may have the file open then. */
  async lookAgain(): Promise<void> {
    // A file that fails to open keeps the document it had, and its error is swallowed so that the
    // others are still looked at.
    await Promise.all([...this.documents.get().keys()].map((path) => this.open(path).catch(() => undefined)));
  }

  /**
   * Drops each held document whose path is not named, and its kept text too. With 'a' and 'b'
   * held, ['b', 'c'] keeps 'b', clears 'a' and ignores 'c', which has no document.
   */
  keepOnly(paths: readonly string[]): void {
    const all = this.documents.get();
    const kept = new Map([...all].filter(([path]) => paths.includes(path)));
    // The kept map is a part of the whole one, so equal sizes mean that nothing goes.
    if (kept.size === all.size) return;
    this.documents.set(kept);
    const unsaved = unsavedWorkOf(this.#checkout.workspace);
    for (const path of all.keys()) if (!kept.has(path)) unsaved.put(this.#keyOf(path), null);
  }

  /**
   * Null takes the settlement back.
   */
  settle(path: string, index: number, settlement: Settlement | null): void {
    const before = this.documents.get().get(path)?.conflicts[index]?.settlement;
    // An undone text comes back to be written on.
    const writing = !settlement && before?.how === 'written' ? before.text.replace(/\n$/, '') : undefined;
    // Writing is passed even when undefined, since that clears an unfinished text. Only undoing a
    // 'written' settlement brings its text back, without the last line end: 'x\n' returns as 'x'.
    this.#change(path, index, { settlement, writing });
  }

  write(path: string, index: number, writing: string | undefined): void {
    this.#change(path, index, { writing });
  }

  /**
   * Both settle and write end here, so that the store and the kept text hold the same conflicts. A
   * path without a document is ignored, and an index that fits no conflict alters none.
   */
  #change(path: string, index: number, change: Partial<Conflict>): void {
    const document = this.documents.get().get(path);
    if (!document) return;
    const conflicts = document.conflicts.map((conflict, at) => (at === index ? { ...conflict, ...change } : conflict));
    this.documents.update((all) => new Map(all).set(path, { ...document, conflicts }));
    const content: Kept = { conflicts };
    unsavedWorkOf(this.#checkout.workspace).put(this.#keyOf(path), { content, from: '' });
  }

  /**
   * Putting, finding and clearing a kept text must use this same key. The place is part of it
   * because two checkouts can have the same path in conflict.
   */
  #keyOf(path: string): string {
    return `conflicts ${keyOfPlace(this.#checkout.place)} ${path}`;
  }

  async saveDraft(path: string, document: ConflictDocument): Promise<void> {
    const checkout = this.#checkout;
    const { api, projectId, scope } = checkout;
    const { content, hunks } = draftOf(document);
    const saved = await checkout.act('Saving the draft', () =>
      api.invoke('git:saveConflictDraft', projectId, path, content, JSON.stringify(hunks), scope),
    );
    // Told only when act answers that the draft went through.
    if (saved) checkout.tell(`The draft of ${nameOf(path)} is saved.`);
  }

  markResolved(path: string, document: ConflictDocument): Promise<boolean> {
    const { api, projectId, scope } = this.#checkout;
    return this.#checkout.act('Saving the resolution', async () => {
      // Opening again reads the file as it is now. If a text file has moved on, its document is
      // already rebuilt when this throws, so the reader's next look is at the new content.
      if ((await this.open(path)).content !== document.source)
        throw new Error(`${nameOf(path)} was changed elsewhere meanwhile. Look at it again.`);
      // A document without conflicts has no choices to put into a text, so that call sends no
      // content.
      const { conflicted } =
        document.conflicts.length > 0
          ? await api.invoke('git:saveConflictResolution', projectId, path, draftOf(document).content, scope)
          : await api.invoke('git:resolveConflicted', projectId, path, scope);
      // The answer lists what is still in conflict. Throwing while the path is among them makes
      // this a failure inside act, not a resolution.
      if (conflicted.includes(path))
        throw new Error(`${nameOf(path)} still holds conflict markers. Remove them in an editor.`);
    });
  }

  /** Of one file, or of all. */
  takeSide(side: ConflictSide, path?: string): void {
    const checkout = this.#checkout;
    checkout.askThen(
      `Take the ${side} side of ${path ? nameOf(path) : 'every conflicted file'}?`,
      'The whole file becomes that side’s version, or is deleted where that side deleted it. The other side’s changes, and what you have settled in it, are lost.',
      `Take ${side}`,
      () =>
        checkout.act('Taking a side', () =>
          checkout.api.invoke('git:acceptConflictSide', checkout.projectId, side, path, checkout.scope),
        ),
    );
  }
}
