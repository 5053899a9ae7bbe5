import { parseRecord } from '../../lib/formats/parse-json.ts';
import type { RepositoryTarget } from '../../lib/types/source-control/github.ts';
import { Store } from '../state/store.ts';

const PREFIX = 'unsent-github-text/';

export type UnsentTexts = Readonly<Record<string, string>>;

/** What is typed for one repository and not sent yet. It outlives its field, and the app. */
export function unsentTextsOf(projectId: string, { owner, repo }: RepositoryTarget): Store<UnsentTexts> {
  const key = `${PREFIX}${projectId}/${owner}/${repo}`;
  const kept = Object.entries(parseRecord(localStorage.getItem(key) ?? '') ?? {});
  const texts = new Store<UnsentTexts>(
    Object.fromEntries(kept.filter((entry): entry is [string, string] => typeof entry[1] === 'string')),
  );
  texts.subscribe(() => {
    const now = texts.get();
    localStorage.removeItem(key);
    try {
      if (Object.values(now).some(Boolean)) localStorage.setItem(key, JSON.stringify(now));
    } catch {
      // They are too long to be kept, and stay for as long as the window.
    }
  });
  return texts;
}

export function forgetUnsentTexts(projectId: string): void {
  for (const key of Object.keys(localStorage))
    if (key.startsWith(`${PREFIX}${projectId}/`)) localStorage.removeItem(key);
}
