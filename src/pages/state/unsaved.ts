import { parseRecord } from '../../lib/formats/parse-json.ts';
import { holdsKnownKey } from '../../lib/secrets/redaction.ts';
import { isTypedFor } from '../../lib/workspace/typed-for.ts';
import type { KeptTexts } from './kept-texts.ts';
import { perWorkspace } from './per-workspace.ts';
import { Store } from './store.ts';

const PREFIX = 'unsaved/';

export interface Unsaved {
  content: unknown;
  /** The version that it began with, as `versionOf` tells it. */
  from: string;
}

/** What was typed into texts and forms and is saved nowhere else yet. It outlives a look elsewhere, and, where it holds no key, the app. */
export class UnsavedWork {
  readonly all: Store<ReadonlyMap<string, Unsaved>>;
  readonly #kept: KeptTexts;

  constructor(texts: KeptTexts) {
    this.#kept = texts;
    const kept = texts.keysFrom(PREFIX).flatMap((key): [string, Unsaved][] => {
      const { content, from } = parseRecord(texts.get(key) ?? '') ?? {};
      return typeof from === 'string' ? [[key.slice(PREFIX.length), { content, from }]] : [];
    });
    this.all = new Store(new Map(kept));
    texts.onForget((owner) => {
      for (const id of this.all.get().keys()) if (isTypedFor(owner, id)) this.put(id, null);
    });
  }

  put(id: string, work: Unsaved | null): void {
    const next = new Map(this.all.get());
    if (work) next.set(id, work);
    else next.delete(id);
    this.all.set(next);
    const text = work && JSON.stringify(work);
    // It would lie on the disk in the clear.
    if (text && !holdsKnownKey(text)) this.#kept.keep(PREFIX + id, () => text);
    else this.#kept.forget(PREFIX + id);
  }

  /** `sent` is saved now; what was typed since then has begun with that. */
  settle(id: string, sent: unknown): void {
    const work = this.all.get().get(id);
    if (work) this.put(id, work.content === sent ? null : { content: work.content, from: versionOf(sent) });
  }
}

export const unsavedWorkOf = perWorkspace(({ keptTexts }) => new UnsavedWork(keptTexts));

/** Another version stands there `now`, and this is that one or the former: it holds nothing that is not saved. */
export const isPassed = ({ content, from }: Unsaved, now: string): boolean =>
  from !== now && [from, now].includes(versionOf(content));

/** Tells whether two contents are the same without keeping them. */
export function versionOf(content: unknown): string {
  const text = JSON.stringify(content) ?? '';
  let sum = 0;
  for (let at = 0; at < text.length; at++) sum = (Math.imul(sum, 31) + text.charCodeAt(at)) | 0;
  return `${text.length}.${sum}`;
}
