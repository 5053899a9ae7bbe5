/*
 * Keeps the texts typed for one repository in a store that writes each change through to the kept
 * texts and starts from what they hold.
 */
import { parseRecord } from '../../lib/formats/parse-json.ts';
import type { RepositoryTarget } from '../../lib/types/source-control/github.ts';
import type { KeptTexts } from '../state/kept-texts.ts';
import { Store } from '../state/store.ts';

const PREFIX = 'unsent-github-text/';

export type UnsentTexts = Readonly<Record<string, string>>;

/** What is typed for one repository and not sent yet. It outlives its field, and the app. */
export function unsentTextsOf(
  keptTexts: KeptTexts,
  projectId: string,
  { owner, repo }: RepositoryTarget,
): Store<UnsentTexts> {
  const key = `${PREFIX}${projectId}/${owner}/${repo}`;
  const kept = Object.entries(parseRecord(keptTexts.get(key) ?? '') ?? {});
  // What was kept is parsed text, so entries that are not strings are dropped before the type
  // promises them.
  const texts = new Store<UnsentTexts>(
    Object.fromEntries(kept.filter((entry): entry is [string, string] => typeof entry[1] === 'string')),
  );
  // Subscribed only after the store is filled, so restoring writes nothing back.
  texts.subscribe(() => {
    const now = texts.get();
    // One text that is not empty keeps the whole record. When all are empty, the key itself goes.
    if (Object.values(now).some(Boolean)) keptTexts.keep(key, () => JSON.stringify(now));
    else keptTexts.forget(key);
  });
  return texts;
}
