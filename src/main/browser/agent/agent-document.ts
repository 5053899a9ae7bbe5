/*
 * Runs the agent's scripts in one document of a page and limits how long an answer is waited for.
 * A request becomes source text, made of the script bundle, a call on it and the arguments as
 * JSON, which the frame evaluates. `askPage` stands around that: it refuses a destroyed view or
 * one with an open dialog, and gives up when a dialog opens or the time runs out. Documents are
 * found by their place in the current list of frames, which also gives the prefix handed to the
 * scripts.
 */
import { withTimeout } from '../../../lib/async/timing.ts';
import { errorText } from '../../../lib/error-text.ts';
import { cutText } from '../../../lib/text-bounds.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import type { PageDialog } from '../../../lib/windows/view-layers.ts';
import type { View, ViewFrame } from '../../../shell/index.ts';
import { pageBundle } from '../../base/page-bundles.ts';
import type { PageRequests } from './page-requests.ts';
import { agentSelector, frameNumber } from './tool-input.ts';

export const PAGE_GONE = 'The browser page is no longer available';
export const BROWSER_WAIT_MAX_TIMEOUT_MS = 30_000;
/**
 * 30,000 + 5,000 = 35,000 ms, so a wait of the greatest length can still answer before this limit
 * cuts it off.
 */
const ANSWER_TIMEOUT_MS = BROWSER_WAIT_MAX_TIMEOUT_MS + 5_000;
const MAX_AGENT_FRAME_DEPTH = 8;
const pageScripts = pageBundle('agent-page-scripts');

/** An element as the page scripts are told of it. */
export interface AgentTarget {
  readonly document: AgentDocument;
  readonly selector: string;
}

/** One document of a page, in which the agent's scripts run. */
export class AgentDocument {
  readonly view: View;
  readonly frame: ViewFrame;
  /** 0 for the page's own. */
  readonly index: number;

  constructor(view: View, frame = view.mainFrame, index = 0) {
    this.view = view;
    this.frame = frame;
    this.index = index;
  }

  /** Numbered by their place now, so a number holds as long as the page keeps its frames. */
  static allOf(view: View): AgentDocument[] {
    // A frame without a parent has depth 0, so depths up to 7 are kept and 8 is left out. Numbers
    // are given after the filter, so a frame that drops out shifts those behind it.
    const depthOf = ({ parent }: ViewFrame): number => (parent ? depthOf(parent) + 1 : 0);
    return view
      .frames()
      .filter((frame) => frame === view.mainFrame || (!frame.detached && depthOf(frame) < MAX_AGENT_FRAME_DEPTH))
      .map((frame, index) => new AgentDocument(view, frame, index));
  }

  /** The one that a call's `ref` or `frame` names. */
  static named(view: View, input: UnknownRecord): AgentDocument {
    const index = frameNumber(input);
    const document = AgentDocument.allOf(view)[index];
    if (document) return document;
    throw new Error(
      `The page has no frame ${index}. A snapshot lists every frame it read, and a reference from one of them works on its own.`,
    );
  }

  /**
   * Undefined for a frame that has no parent, and also where the parent is not among the listed
   * frames.
   */
  get parent(): AgentDocument | undefined {
    return AgentDocument.allOf(this.view).find(({ frame }) => frame === this.frame.parent);
  }

  /** What an answer says of an embedded document. */
  get mention(): { frame?: number } {
    return this.index > 0 ? { frame: this.index } : {};
  }

  /** Undefined when the script answered no record. */
  async run<Name extends keyof PageRequests>(name: Name, request: PageRequests[Name]) {
    // JSON turns the arguments into literals, so a quote in a selector stays inside its string.
    return this.#evaluate(`${await pageScripts()}.run(...${JSON.stringify([this.#refPrefix, name, request])})`);
  }

  async evaluate(expression: string): Promise<UnknownRecord | undefined> {
    // The line breaks around the expression matter: one that ends in a line comment would
    // otherwise swallow the closing brackets.
    return this.#evaluate(`${await pageScripts()}.evaluate("${this.#refPrefix}", async () => (\n${expression}\n))`);
  }

  async setInputFiles(selector: string, paths: readonly string[]): Promise<void> {
    const source = `${await pageScripts()}.resolveElement(${JSON.stringify(selector)})`;
    await askPage(this.view, () => this.frame.setInputFiles(source, paths));
  }

  get #refPrefix(): string {
    return this.index > 0 ? `f${this.index}` : '';
  }

  async #evaluate(source: string): Promise<UnknownRecord | undefined> {
    // Index 0 is the page's own document, so its loss is told as the loss of the whole page.
    if (this.frame.detached) throw new Error(this.index ? 'That frame of the page is no longer there' : PAGE_GONE);
    const answer = await askPage(this.view, () =>
      this.frame.evaluate(source).catch((cause: unknown) => {
        throw new Error(`The page could not be read: ${cutText(errorText(cause), 400)}`, { cause });
      }),
    );
    return isRecord(answer) ? answer : undefined;
  }
}

export const agentTarget = (view: View, input: UnknownRecord): AgentTarget => ({
  document: AgentDocument.named(view, input),
  selector: agentSelector(input),
});

/** A page answers nothing while it hangs or shows a dialog, and no call may wait for it without end. */
export async function askPage<T>(view: View, ask: () => Promise<T>): Promise<T> {
  if (view.isDestroyed()) throw new Error(PAGE_GONE);
  if (view.dialogs.open) throw new Error(dialogSentence(view.dialogs.open));
  // This promise can only reject. The listener is added before `ask()` runs, so a dialog that the
  // request itself raises ends the wait at once with that dialog's sentence. The request is not
  // cancelled by this, only no longer waited for.
  const asked = Promise.withResolvers<never>();
  const stop = view.dialogs.onOpened((dialog) => asked.reject(new Error(dialogSentence(dialog))));
  return whileAnswering(Promise.race([ask(), asked.promise])).finally(stop);
}

export const whileAnswering = <T>(work: Promise<T>): Promise<T> =>
  withTimeout(work, ANSWER_TIMEOUT_MS, 'The page does not answer. Reload it, or try again later.');

export function dialogSentence({ type, message }: PageDialog): string {
  // A sign-in is told apart because accepting it with a key is no use without the user's details.
  if (type === 'sign-in')
    return 'The site asks for a user name and a password, which only the user can give. Ask them, or press Escape to cancel.';
  return `The page waits for the answer to its ${type} dialog: "${cutText(message, 400)}". Press Enter to accept it or Escape to dismiss it, without naming an element.`;
}
