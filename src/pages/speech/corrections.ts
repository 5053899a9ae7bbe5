import { INBOX_PROJECT_ID, type Thread } from '../../lib/types/thread.ts';
import type { SpeechScope } from '../../lib/types/speech.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import type { Workspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { speechModelsOf } from './speech-models.ts';
import { valueOf } from './value-of.ts';

export const speechScopeOf = ({ projectId, id }: Pick<Thread, 'projectId' | 'id'>): SpeechScope =>
  projectId === INBOX_PROJECT_ID ? { kind: 'inbox', threadId: id } : { kind: 'project', projectId, threadId: id };

interface Dictated {
  /** What stood in the composer before. */
  before: string;
  text: string;
}

/** What dictation wrote into composers, to be compared with what is sent. */
class Corrections {
  readonly #workspace: Workspace;
  readonly #dictated = new Map<string, Dictated>();

  constructor(workspace: Workspace) {
    this.#workspace = workspace;
  }

  note(threadId: string, before: string, text: string): void {
    this.#dictated.set(threadId, joinDictated(this.#dictated.get(threadId), before, text));
  }

  /** A correction teaches how the next dictation is cleaned up. */
  async learn(thread: Thread, sent: string): Promise<void> {
    const dictated = this.#dictated.get(thread.id);
    this.#dictated.delete(thread.id);
    const sentText = dictated && correctedText(dictated, sent);
    if (!dictated || !sentText || !speechModelsOf(this.#workspace).cleansUp()) return;
    const { api, notices, navigation } = this.#workspace;
    const lessons = await valueOf(
      api.invoke('speech:observeCorrection', {
        insertedText: dictated.text,
        sentText,
        scope: speechScopeOf(thread),
        sentAt: Date.now(),
      }),
    );
    const [first] = lessons;
    if (!first) return;
    notices.add({
      kind: 'info',
      message: `Your correction taught the next dictation ${lessons.length > 1 ? count(lessons.length, 'lesson') : `“${first.instruction}”`}`,
      action: { label: 'Show', run: () => navigation.openSettings('speech', 'lessons') },
    });
  }
}

export const correctionsOf = perWorkspace((workspace) => new Corrections(workspace));

/** A second dictation goes on with the first, unless the composer was emptied meanwhile. */
export function joinDictated(earlier: Dictated | undefined, before: string, text: string): Dictated {
  const goesOn = earlier && before.length > earlier.before.length && before.startsWith(earlier.before);
  return goesOn ? { before: earlier.before, text: `${earlier.text} ${text}` } : { before, text };
}

/** What became of a dictated text in a message; undefined where it stands as it was heard. */
export function correctedText({ before, text }: Dictated, sent: string): string | undefined {
  const start = before.trim();
  const rest = sent.startsWith(start) ? sent.slice(start.length).trimStart() : sent;
  return rest === '' || rest.startsWith(text) ? undefined : rest;
}
