import type { DocumentAnnotation } from '../../../lib/types/planning/document.ts';

interface Revised {
  content: object;
  annotations: readonly DocumentAnnotation[];
}

/** Of an Assignment: who works on what is the user's choice, which a new version keeps by itself. */
const CHOICES: readonly string[] = ['defaultModel', 'model', 'workerScope'];

/**
 * For the turn of an agent that may hand in the next version of a document. Its user can write there while the agent waits for an
 * answer, and would lose that with the new version: the agent is told of it first.
 */
export function withUsersChanges(read: () => Revised | null | undefined) {
  let known = wordsOf(read());
  return async <T>(handIn: () => Promise<T>): Promise<T> => {
    const now = wordsOf(read());
    if (now !== undefined && now !== known) {
      known = now;
      throw new Error(
        `The user has changed the document since you read it, or has noted something there. Take that in, and submit the whole document once more. This is how it stands:\n${now}`,
      );
    }
    const answer = await handIn();
    known = wordsOf(read());
    return answer;
  };
}

function wordsOf(document: Revised | null | undefined): string | undefined {
  if (!document) return undefined;
  const { content, annotations } = document;
  const openAnnotations = annotations.flatMap(({ status, section, quote, body }) =>
    status === 'open' ? { section, quote, body } : [],
  );
  return JSON.stringify({ content, openAnnotations }, (key, value: unknown) =>
    CHOICES.includes(key) ? undefined : value,
  );
}
