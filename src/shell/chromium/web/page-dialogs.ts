/*
 * Keeps at most one dialog open for a view, whether the page's script raised it or the shell asks
 * to sign in or to send a form again. Each goes through #ask, which stores it with the function
 * that takes its answer, announces it and tries to show it. Without a screen it stays open unseen,
 * and each move of the surface tries again. Answers from the layers, from callers and from the end
 * of the link all meet in answer.
 */
import type { PageDialog, PageDialogAnswer } from '../../../lib/windows/view-layers.ts';
import { Signal } from '../../signal.ts';
import type { ViewDialogs } from '../../web/web.ts';
import type { Surface } from './surface.ts';
import type { ViewLink } from './view-link.ts';

const MAX_MESSAGE_LENGTH = 4_000;
const REFUSED: PageDialogAnswer = { accept: false };

interface OpenDialog {
  readonly dialog: PageDialog;
  readonly settle: (answer: PageDialogAnswer) => void;
  /** While the person sees it. */
  shown?: AbortController;
}

export class PageDialogs implements ViewDialogs {
  label: string | null = null;
  readonly #opened = new Signal<PageDialog>();
  readonly onOpened = this.#opened.subscribe;
  readonly #layer: number;
  readonly #surface: Surface;
  #open: OpenDialog | undefined;

  constructor(layer: number, link: ViewLink, surface: Surface) {
    this.#layer = layer;
    this.#surface = surface;
    surface.moved.subscribe(() => this.#present());
    link.ended.subscribe(() => this.answer(REFUSED));
    link.attached.subscribe(({ session }) => {
      session.on('Page.javascriptDialogOpening', ({ type, url, message, defaultPrompt = '' }) => {
        const dialog = {
          type,
          host: hostOf(url),
          message: message.slice(0, MAX_MESSAGE_LENGTH),
          defaultText: defaultPrompt,
        };
        this.#ask(dialog, ({ accept, text }) =>
          session.tell('Page.handleJavaScriptDialog', { accept, promptText: text }),
        );
      });
    });
  }

  get open(): PageDialog | undefined {
    return this.#open?.dialog;
  }

  /**
   * The dialog is forgotten before it is settled, so a second answer finds nothing open and does
   * nothing.
   */
  answer(answer: PageDialogAnswer): void {
    const open = this.#open;
    this.#open = undefined;
    open?.shown?.abort();
    open?.settle(answer);
  }

  askToSignIn({ origin, realm }: { origin: string; realm: string }): Promise<PageDialogAnswer> {
    const message = realm.slice(0, MAX_MESSAGE_LENGTH);
    return new Promise((settle) =>
      this.#ask({ type: 'sign-in', host: hostOf(origin), message, defaultText: '' }, settle),
    );
  }

  async askToSendAgain(url: string): Promise<boolean> {
    const message =
      'This page is the answer to a form. To load it anew, the form is sent once more, with any order or payment.';
    const dialog = { type: 'send-again', host: hostOf(url), message, defaultText: '' } as const;
    return (await new Promise<PageDialogAnswer>((settle) => this.#ask(dialog, settle))).accept;
  }

  #ask(dialog: PageDialog, settle: OpenDialog['settle']): void {
    // The engine has given up an alert when it raises the next one, and would take its answer for the new one's.
    if ([this.#open?.dialog, dialog].some((each) => each && isOwn(each))) this.answer(REFUSED);
    // Still open here only if both dialogs are the page's. The old one is taken down without an
    // answer.
    this.#open?.shown?.abort();
    this.#open = { dialog, settle };
    this.#opened.emit(dialog);
    this.#present();
  }

  #present(): void {
    const open = this.#open;
    if (!open) return;
    const { layers } = this.#surface;
    if (!layers?.screen) {
      open.shown?.abort();
      open.shown = undefined;
      return;
    }
    if (open.shown) return;
    const { signal } = (open.shown = new AbortController());
    void layers
      .ask({ kind: 'dialog', layer: this.#layer, dialog: open.dialog, label: this.label }, signal)
      .then((answer) => {
        // An aborted dialog was answered, replaced or merely hidden, so its late result must not
        // settle whatever is open now. No answer counts as a refusal.
        if (!signal.aborted) this.answer(answer ?? REFUSED);
      });
  }
}

/**
 * Somebody awaits a promise for these two, so they are refused rather than dropped.
 */
const isOwn = ({ type }: PageDialog): boolean => type === 'sign-in' || type === 'send-again';
const hostOf = (url: string): string => URL.parse(url)?.host ?? '';
