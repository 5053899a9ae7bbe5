/*
 * Answers dialogs from a list instead of showing them. Every dialog without a signal takes the
 * next entry, whatever its kind, so the entries must lie in the order in which the dialogs come
 * up. An entry of the wrong type, or none left, raises `DialogUnavailableError`.
 */
import { once } from 'node:events';
import {
  DialogUnavailableError,
  type Dialogs,
  type MessageBoxOptions,
  type OpenDialogOptions,
  type SaveDialogOptions,
} from './dialogs.ts';

/** Gives prepared answers, one after the other, in place of dialogs. */
export class AnsweredDialogs implements Dialogs {
  readonly #read: () => unknown;
  #given = 0;

  constructor(read: () => unknown) {
    this.#read = read;
  }

  async showOpen({ title }: OpenDialogOptions): Promise<readonly string[] | null> {
    const answer = this.#next(title);
    if (answer === null) return null;
    // A single path may stand without a list: `"/a"` becomes `["/a"]`.
    const paths = Array.isArray(answer) ? answer : [answer];
    if (!paths.every((path) => typeof path === 'string')) throw this.#unfit(title, answer);
    return paths;
  }

  async showSave({ title }: SaveDialogOptions): Promise<string | null> {
    const answer = this.#next(title);
    if (answer !== null && typeof answer !== 'string') throw this.#unfit(title, answer);
    return answer;
  }

  async showMessage({ title, signal, cancelId = 0 }: MessageBoxOptions): Promise<number> {
    // A busy machine raises it at any time: it is left open until it goes by itself, and takes no other dialog's answer.
    if (signal) {
      // A signal that is already aborted does not raise the event again, so waiting for it would
      // never end.
      if (!signal.aborted) await once(signal, 'abort');
      return cancelId;
    }
    const answer = this.#next(title);
    if (typeof answer !== 'number') throw this.#unfit(title, answer);
    return answer;
  }

  #next(title: string): unknown {
    // The list is read anew for each dialog and only the count is remembered, so entries already
    // given must keep their places.
    const answers = this.#read();
    if (!Array.isArray(answers) || this.#given >= answers.length)
      throw new DialogUnavailableError(`There is no answer left for the dialog "${title}".`);
    // The count moves on before the caller checks the type: an unfit answer is used up too.
    return answers[this.#given++];
  }

  #unfit(title: string, answer: unknown): DialogUnavailableError {
    return new DialogUnavailableError(`The answer ${JSON.stringify(answer)} does not fit the dialog "${title}".`);
  }
}
