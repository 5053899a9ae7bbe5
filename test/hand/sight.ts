import type { Page } from 'playwright-core';
import type { PageApi } from '../../src/lib/ipc/page-api.ts';

declare const api: PageApi;

/** Something that can be pressed where it stands. */
export interface Thing {
  /** What it is called and where it stands. The tenth of a list is called like the first. */
  name: string;
  kind: 'button' | 'field' | 'thread' | 'edge';
  x: number;
  y: number;
}

/** What a person sees at one moment. */
export interface Sight {
  text: string;
  things: Thing[];
  /** What has the keyboard; nothing where that is the page itself. */
  focus: string | undefined;
  /** Dialogs, with the names of what can be pressed in them, keys included. */
  dialogs: { name: string; answers: string[] }[];
  hasComposer: boolean;
  /** What lies over the composer, or cuts it off. */
  overComposer: string | undefined;
  /** A notice over a card. */
  overCard: string | undefined;
  spinners: string[];
  /** The last turn of the conversation. */
  said: string[];
  /** Cards that presses have answered since the page was loaded. */
  answered: string[];
}

/** Pages that are being loaded have nothing to show yet. */
export const look = (page: Page): Promise<Sight> => page.evaluate(lookAround);

/** Runs in the page. */
function lookAround(): Sight {
  const PRESSED =
    'button, a[href], input, textarea, select, summary, [contenteditable=true], [tabindex][role], .item, .hit, .entry';
  const FIELDS =
    'textarea, [contenteditable=true], input:not([type=checkbox], [type=radio], [type=range], [type=color], [type=file])';
  const PARTS = [0.02, 0.25, 0.5, 0.75, 0.98];
  const all = <Kind extends HTMLElement>(selector: string) =>
    [...document.querySelectorAll<Kind>(selector)].filter((each) =>
      each.checkVisibility({ opacityProperty: true, visibilityProperty: true }),
    );
  const wordsOf = (element: Element) => element.textContent.trim().replace(/\s+/g, ' ');
  const nameOf = (element: HTMLElement) => {
    const label = element.getAttribute('aria-labelledby')?.split(' ')[0];
    const by = (label && document.getElementById(label)) || (element as HTMLInputElement).labels?.[0];
    return (element.ariaLabel || (by && wordsOf(by)) || wordsOf(element) || element.title).slice(0, 50);
  };
  const at = (x: number, y: number) => document.elementFromPoint(x, y);

  const things = all(PRESSED).flatMap((element): Thing[] => {
    const box = element.getBoundingClientRect();
    const [x, y] = [box.x + box.width / 2, box.y + box.height / 2];
    const hit = at(x, y);
    const isReached = hit && (element.contains(hit) || hit.closest('label')?.contains(element));
    if (!isReached || box.width < 3 || element.matches(':disabled, [aria-disabled=true]')) return [];
    const region = element.closest<HTMLElement>('.card, [role=dialog], [role=alertdialog], [role=menu], [aria-label]');
    const place = region && region !== element ? ` in ${region.ariaLabel ?? region.className}` : '';
    const kind = element.matches(FIELDS)
      ? 'field'
      : element.role === 'separator'
        ? 'edge'
        : element.dataset['line']
          ? 'thread'
          : 'button';
    return [{ name: `${nameOf(element)}${place}`.replace(/\d+/g, '#'), kind, x, y }];
  });

  const dialogs = all('[role=dialog], [role=alertdialog]').map((dialog) => ({
    name: nameOf(dialog),
    answers: [...dialog.querySelectorAll<HTMLElement>('button:enabled, a[href], [role=option], label > kbd')].map(
      nameOf,
    ),
  }));
  const [composer] = all('textarea[aria-label=Message]');
  const send = composer?.closest('form')?.querySelector('.send .primary');
  const isOpen = dialogs.length || document.querySelector('[role=menu], [role=listbox]');
  const overComposer =
    composer && !isOpen
      ? [composer, send].flatMap((element) => {
          if (!element) return [];
          const { left, right, top, bottom } = element.getBoundingClientRect();
          const points = [left + 4, (left + right) / 2, right - 4].map((x) => [x, (top + bottom) / 2] as const);
          return points.flatMap(([x, y]) => {
            const hit = at(x, y);
            if (hit && element.contains(hit)) return [];
            return `${hit ? `${hit.tagName} ${hit.className} ${wordsOf(hit).slice(0, 40)}` : 'the edge of the window'} over ${nameOf(element as HTMLElement)}`;
          });
        })[0]
      : undefined;

  // What is cut off or lies behind something else is not in its way.
  const overCard = all('.notice').flatMap((notice) => {
    const { x, y, width, height } = notice.getBoundingClientRect();
    return PARTS.flatMap((across) =>
      PARTS.flatMap((down) => {
        const [hit, ...below] = document.elementsFromPoint(x + width * across, y + height * down);
        const card = below.find((each) => !each.closest('.notices'))?.closest('.card');
        return card && notice.contains(hit ?? null)
          ? [`"${wordsOf(notice)}" over "${wordsOf(card).slice(0, 80)}"`]
          : [];
      }),
    );
  })[0];

  const memory = globalThis as { answeredCards?: string[] };
  if (!memory.answeredCards) {
    const answered: string[] = (memory.answeredCards = []);
    /** Whether each press that nothing has come of said no. */
    const presses: boolean[] = [];
    const press = ({ target }: Event) => {
      const button = target instanceof Element && target.closest<HTMLElement>('button');
      if (button) presses.push(/^(Reject|Dismiss)/.test(nameOf(button)));
    };
    addEventListener('click', press, true);
    api.on('agent:event', (event) => {
      if (event.type !== 'permission.replied' && event.type !== 'question.resolved') return;
      // Agents take back what they have asked, which looks like a no.
      const isNo = event.type === 'permission.replied' ? event.reply === 'reject' : event.resolution === 'dismissed';
      const by = presses.lastIndexOf(isNo);
      if (by === -1) return;
      presses.splice(by, 1);
      answered.push(`${event.sessionId} ${event.requestId}`);
    });
  }
  const { activeElement: active, body } = document;
  const turns = all('[aria-label=Conversation] .turn');
  const asked = turns.findLastIndex((turn) => turn.querySelector('.ask'));
  return {
    text: body.innerText,
    things,
    focus: active && active !== body ? `${nameOf(active as HTMLElement)} ${active.tagName}` : undefined,
    dialogs,
    hasComposer: Boolean(composer && !(composer as HTMLTextAreaElement).disabled),
    overComposer,
    overCard,
    spinners: all('.m-run, [aria-busy=true]').map((each) => wordsOf(each.parentElement ?? each).slice(0, 60)),
    said: turns.slice(asked).flatMap((turn) => [...turn.querySelectorAll('.read')].map(wordsOf)),
    answered: [...memory.answeredCards],
  };
}
