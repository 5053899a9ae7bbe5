/*
 * Holds what a simulated, impatient user can do to the app's window, and plans runs of it from a
 * seed. A step names a deed and carries a number, `pick`, from which the deed takes its choices;
 * `another` derives further numbers from it, so a step can be repeated with the same choices.
 * Deeds find their targets through the hand, which chooses among the things it last saw, and act
 * with the page's mouse and keyboard. Some also check a truth themselves and add to `hand.faults`
 * when it is broken, while the run goes on.
 */
import type { PageApi } from '../../src/lib/ipc/page-api.ts';
import { another, one, planSteps } from '../support/plays.ts';
import type { Hand } from './hand.ts';
import type { Thing } from './sight.ts';

/**
 * Lives in the app's page, so it can be reached solely from functions passed to `page.evaluate`.
 */
declare const api: PageApi;

/** Answers what was done, in words; nothing where it could not be done. */
type Deed = (hand: Hand, pick: number) => Promise<string | undefined>;
const deed = (weight: number, run: Deed) => ({ weight, run });
/** Of a list that is never empty. */
const oneOf = <T>(list: readonly T[], pick: number): T => one(list, pick) as T;

/**
 * Texts that tend to break fields: very long, blank, with markup, paths, numbers, signs that may
 * open a list, several scripts and line breaks.
 */
const WORDS = [
  'a',
  'fix the exports',
  'x'.repeat(600),
  'zwei\tWörter — «ß» 漢字 🥖',
  '<b>bold</b> & "quotes"',
  '../../etc',
  '   ',
  '-1',
  '99999999999',
  '@',
  '#',
  '$(date)',
  'line\nline two\n\nline four',
];
const KEYS =
  'Control+k Control+j Control+n Control+, Control+. Control+l Control+u Control+Shift+m Alt+PageUp Alt+PageDown Control+Shift+e Control+Shift+b Control+Shift+d Control+= Control+- Control+0 Control+Shift+f Alt+ArrowUp Alt+ArrowDown Control+Shift+a F2 Delete Control+z Control+f Control+o Control+s F6 Control+Tab Control+a'.split(
    ' ',
  );
/**
 * Tab and Enter stand twice to come up more often than the others.
 */
const SMALL_KEYS = 'Tab Tab Shift+Tab ArrowDown ArrowUp ArrowLeft ArrowRight Enter Enter Space Home End PageDown'.split(
  ' ',
);
const WINDOWS = [
  [1360, 860],
  [1000, 700],
  [1900, 1000],
] as const;
const LETTERS = [13, 16, 20];
/** What follows a message at once, or comes before it is sent. */
const HASTE = [
  ['Enter', 'Control+z'],
  ['Enter', 'Escape'],
  ['Enter', 'Control+r'],
  ['Enter', 'Control+n'],
  ['Enter', 'Alt+PageDown'],
  ['Alt+PageUp'],
  ['Control+n'],
  ['Control+r'],
];
const OPENS = 'Control+k Control+j Control+n Control+f Control+Shift+f Control+, Control+o Alt+PageDown'.split(' ');
const FAST_MS = 40;
/** What was written is saved within this, also by a page that was loaded again. */
const SAVED_MS = 4_000;
/** As fast as a hand can, or as it sees that nothing has happened. */
const AGAIN_MS = [30, 120, 600];
/**
 * Two presses closer than this count as one double press. Of the gaps above, 30 and 120 fall below
 * it and 600 does not.
 */
const DOUBLE_MS = 500;
/** Nobody reads a card faster. */
const READ_MS = 700;
const SETTLED_MS = 1_000;

/** What an impatient hand does with whatever it sees. */
export const DEEDS = {
  presses: deed(20, async (hand, pick) => {
    const thing = hand.choose(pick, ({ kind }) => kind === 'button');
    if (!thing) return undefined;
    await hand.press(thing);
    return `pressed "${thing.name}"`;
  }),
  'goes on before it is said': deed(2, async (hand, pick) => {
    const field = hand.choose(pick, ({ name }) => name.startsWith('Message'));
    if (!field) return undefined;
    // The number of deeds done so far makes the text unique within a run, so counting it below
    // cannot find an earlier message.
    const words = `Do step-${hand.did.length} as ${pick.toFixed(2)}`;
    const keys = oneOf(HASTE, another(pick));
    await hand.press(field);
    await hand.page.keyboard.insertText(words);
    for (const key of keys) await hand.page.keyboard.press(key);
    await hand.page.waitForTimeout(SAVED_MS);
    // Holds whether the message was sent or merely left standing: 0 means it was lost, 2 that it
    // was kept double.
    const times = hand.timesKept(words);
    if (times !== 1) hand.faults.push({ broken: 'what was written is kept once', what: `${times} times: "${words}"` });
    return `wrote "${words}", ${keys.join(', ')} at once`;
  }),
  'types before it is there': deed(1, async (hand, pick) => {
    const key = oneOf(OPENS, pick);
    await hand.page.keyboard.press(key);
    // At 40 ms a letter the typing goes on while the view is still opening, which is when letters
    // could end up in two places.
    await hand.page.keyboard.type('qxzj', { delay: FAST_MS });
    await hand.page.waitForTimeout(SETTLED_MS);
    const fields = await hand.page.evaluate(() =>
      [...document.querySelectorAll<HTMLInputElement>('input, textarea')].map(({ value }) => value),
    );
    // Wherever the four letters are torn apart, `qx` or `zj` stays whole: q|xzj, qx|zj, qxz|j.
    // Letters that reached no field at all are no fault, since a shortcut need not open one.
    const part = fields.find((value) => /qx|zj/.test(value));
    if (part && !fields.some((value) => value.includes('qxzj')))
      hand.faults.push({ broken: 'what is typed at once stays together', what: `${key}: "${part}"` });
    return `typed right behind ${key}`;
  }),
  'drags one onto another': deed(1, async (hand, pick) => {
    const [from, to] = [pick, another(pick)].map((each) => hand.choose(each, ({ kind }) => kind !== 'edge'));
    if (!from || !to) return undefined;
    const { mouse, keyboard } = hand.page;
    await mouse.move(from.x, from.y);
    await mouse.down();
    await mouse.move(to.x, to.y, { steps: 4 });
    // About three in ten drags are called off while the button is down. The button is released in
    // either case, or it would stay pressed for the deeds that follow.
    if (another(another(pick)) < 0.3) await keyboard.press('Escape');
    await mouse.up();
    return `dragged "${from.name}" onto "${to.name}"`;
  }),
  'presses twice': deed(5, pressTwice),
  'answers a card': deed(5, async (hand, pick) => {
    const isAnswer = ({ name }: Thing) => /^(Allow once|Reject|Answer|Dismiss)/.test(name);
    // With no card in view, goes to one that waits. If there is still none, `pressTwice` finds
    // nothing to press and answers undefined.
    if (!hand.choose(pick, isAnswer)) await DEEDS['looks at what waits'].run(hand, pick);
    return pressTwice(hand, pick, isAnswer);
  }),
  'presses the other button': deed(1, async (hand, pick) => {
    const thing = hand.choose(pick, ({ kind }) => kind !== 'edge');
    if (!thing) return undefined;
    await hand.press(thing, 'right');
    return `pressed the other button on "${thing.name}"`;
  }),
  'opens a thread': deed(5, async (hand, pick) => {
    const thing = hand.choose(pick, ({ kind }) => kind === 'thread');
    if (!thing) return undefined;
    await hand.press(thing);
    return `opened "${thing.name}"`;
  }),
  'looks at what waits': deed(2, async (hand, pick) => {
    const thing = hand.choose(pick, ({ name }) => /^\S+ needs? you/.test(name));
    if (!thing) return undefined;
    await hand.press(thing);
    await hand.page.waitForTimeout(SETTLED_MS);
    // Refreshes what the hand chooses from, because "answers a card" chooses again right after
    // this.
    await hand.look();
    return 'looked at what waits';
  }),
  'tells an agent': deed(5, async (hand, pick) => {
    const field = hand.choose(pick, ({ name }) => name.startsWith('Message'));
    if (!field) return undefined;
    await hand.press(field);
    await hand.page.keyboard.insertText(`Do this as ${pick.toFixed(2)}`);
    await hand.page.keyboard.press('Enter');
    return `told the agent "${pick.toFixed(2)}"`;
  }),
  /** As assistants and workers do. */
  'has an agent work elsewhere': deed(6, async ({ page }, pick) => {
    // Playwright sends the source of the function to the page, so `workElsewhere` can use nothing
    // of this module but its argument.
    await page.evaluate(workElsewhere, pick);
    return `had another thread do "${pick.toFixed(2)}"`;
  }),
  writes: deed(5, async (hand, pick) => {
    const field = hand.choose(pick, ({ kind }) => kind === 'field');
    if (!field) return undefined;
    const words = oneOf(WORDS, another(pick));
    const end = oneOf(['Enter', 'Enter', 'Escape', 'Tab', 'Control+Enter', undefined], another(another(pick)));
    await hand.press(field);
    // Puts the text in as a whole without key presses, so its tabs and line breaks do not move the
    // focus or send anything.
    await hand.page.keyboard.insertText(words);
    if (end) await hand.page.keyboard.press(end);
    return `wrote ${JSON.stringify(words.slice(0, 20))} into "${field.name}"${end ? `, ${end}` : ''}`;
  }),
  'presses a shortcut': deed(5, (hand, pick) => pressKey(hand, oneOf(KEYS, pick))),
  'presses a key': deed(4, (hand, pick) => pressKey(hand, oneOf(SMALL_KEYS, pick))),
  'goes back': deed(2, (hand) => pressKey(hand, 'Escape')),
  scrolls: deed(1, async ({ page, sight }, pick) => {
    const { x, y } = one(sight.things, pick) ?? { x: 500, y: 300 };
    await page.mouse.move(x, y);
    // Between 1,200 px up and 1,800 px down, so that it goes down more often.
    await page.mouse.wheel(0, (another(pick) - 0.4) * 3_000);
    return 'scrolled';
  }),
  'drags an edge': deed(1, async (hand, pick) => {
    const edge = hand.choose(pick, ({ kind }) => kind === 'edge');
    if (!edge) return undefined;
    await hand.page.mouse.move(edge.x, edge.y);
    await hand.page.mouse.down();
    // Up to 450 px to either side: a pick of 0.5 leaves the edge where it is, and 0.9 moves it 360
    // px to the right.
    await hand.page.mouse.move(edge.x + (pick - 0.5) * 900, edge.y, { steps: 4 });
    await hand.page.mouse.up();
    return `dragged "${edge.name}"`;
  }),
  'loads the window again': deed(1, async ({ page }) => {
    await page.keyboard.press('Control+r');
    await page.waitForTimeout(SETTLED_MS);
    // An empty page counts as not loaded yet; some text has to be there before the next deed.
    await page.locator('body', { hasText: /\S.{20}/ }).waitFor();
    return 'loaded the window again';
  }),
  'has a window of another size': deed(1, async ({ page }, pick) => {
    const [width, height] = oneOf(WINDOWS, pick);
    await page.setViewportSize({ width, height });
    return `made the window ${width} by ${height}`;
  }),
  'has larger or smaller letters': deed(1, async ({ page }, pick) => {
    const appFontSize = oneOf(LETTERS, pick);
    // Whatever the update answers is dropped, as `evaluate` would otherwise have to carry it back
    // to this process.
    await page.evaluate((size) => api.config.update({ appFontSize: size }).then(() => undefined), appFontSize);
    return `made the letters ${appFontSize} px high`;
  }),
  waits: deed(1, async () => 'waited'),
};

export type Step = readonly [deed: keyof typeof DEEDS, pick: number, pauseMs: number];

/** The same seed plans the same run. Each third is played in another window, and with other letters. */
export function planRun(seed: number, length: number): Step[] {
  // Gives 1/6, 1/2 or 5/6, the middle of a third, for lists of three. Seed 5578 gives 1/2 for the
  // window and, as 1859 % 3 is 2, 5/6 for the letters. Nine seeds in a row go through all pairs of
  // the two.
  const third = (by: number) => ((Math.floor(seed / by) % 3) + 0.5) / 3;
  return [
    ['has a window of another size', third(1), 0],
    ['has larger or smaller letters', third(3), 0],
    ...planSteps(DEEDS, seed, length, 1_000),
  ];
}

/**
 * Presses one thing twice at the same place, whatever has come up there in between, and compares
 * what the hand sees and what exists before, between and after.
 */
async function pressTwice(
  hand: Hand,
  pick: number,
  isMeant: Parameters<Hand['choose']>[1] = ({ kind }) => kind === 'button',
): Promise<string | undefined> {
  const thing = hand.choose(pick, isMeant);
  if (!thing) return undefined;
  const { answered, dialogs } = await hand.look();
  const before = hand.made();
  const gap = oneOf(AGAIN_MS, another(pick));
  const pressedAt = performance.now();
  await hand.press(thing);
  await hand.page.waitForTimeout(gap);
  // After a gap of 600 ms the second press may well be meant, so there is no look in between, and
  // the two checks that need one are skipped.
  const between = gap < DOUBLE_MS ? await hand.look() : undefined;
  await hand.press(thing, 'left', between ? 2 : 1);
  // On a busy machine it may have been long enough to read what came meanwhile.
  const isBlind = performance.now() - pressedAt < READ_MS;
  await hand.page.waitForTimeout(SETTLED_MS);
  const after = await hand.look();
  const fresh = [...hand.made().keys()].filter((each) => !before.has(each));
  const note = (broken: string, what: string) => hand.faults.push({ broken, what: `"${thing.name}" twice: ${what}` });

  // Relies on answers being added at the end of the list. A card that was answered twice counts
  // once in the set; two different cards are a fault.
  const cards = new Set(after.answered.slice(answered.length));
  if (isBlind && cards.size > 1) note('no press for one card answers another', `${cards.size} cards were answered`);
  // The last word of a key is cut off to get its kind, so two new keys that differ in that word
  // alone are two of one kind. Messages are exempt.
  for (const kind of new Set(fresh.map((each) => each.replace(/ \S+$/, ''))))
    if (between && kind !== 'message' && fresh.filter((each) => each.startsWith(`${kind} `)).length > 1)
      note('a second press makes nothing twice', `two of ${kind}`);
  // Compares the number of dialogs: 0, then 1, then 0 again is a fault, while 0, 1, 1 is not. The
  // last in the list is taken for the one that was opened.
  if (between && between.dialogs.length > dialogs.length && after.dialogs.length <= dialogs.length)
    note('a second press closes nothing that the first has opened', between.dialogs.at(-1)?.name ?? '');
  return `pressed "${thing.name}" twice within ${gap} ms`;
}

/**
 * The focus named is the one from the last look, before the key was pressed.
 */
async function pressKey({ page, sight }: Hand, key: string): Promise<string | undefined> {
  await page.keyboard.press(key);
  return `pressed ${key}${sight.focus ? ` on "${sight.focus}"` : ''}`;
}

async function workElsewhere(pick: number): Promise<void> {
  // Leaves out threads in any other state, such as those still at work, and those that have a role
  // in an assignment.
  const threads = (await api.invoke('thread:listRecent')).filter(
    ({ status, assignmentRole }) => /created|completed/.test(status) && !assignmentRole,
  );
  // Spreads the pick without `another`, which does not exist in the page: 0.5 times 7 leaves 0.5,
  // the third of four threads. An empty list gives undefined, and nothing is sent.
  const thread = threads[Math.floor(((pick * 7) % 1) * threads.length)];
  // Not awaited, so the deed ends while the agent works and the next one meets it at work. A
  // refused prompt is ignored.
  if (thread)
    void api
      .invoke(
        'agent:sendPrompt',
        thread.projectId,
        thread.id,
        thread.settings ?? {},
        `Do that as ${pick.toFixed(2)}`,
        [],
      )
      .catch(() => {});
}
