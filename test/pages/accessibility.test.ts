/*
 * Brings the app into one state after another and checks that it stays usable for everyone. A
 * table pairs a scenario, which the page is opened with, with steps that click their way to the
 * state; a few helpers hold the moves that many steps share. Every entry becomes a test with a
 * page of its own, while the host is shared by all. The test runs axe-core in dark and in light
 * colours, and afterwards looks for texts that lie on one another in small windows.
 */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { AxeResults } from 'axe-core';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { PageHost, type OpenOptions } from './open-pages.ts';
import { openFifth } from './steps.ts';
import { textsOnTexts } from './texts-on-texts.ts';

/**
 * Read as source text because it has to run in the page, where it sets up the global `axe`.
 * `createRequire` finds the path of the package from an ES module.
 */
const checker = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');

/**
 * Assigned only in `beforeAll`, so the table of states, which is built earlier, can't use it
 * except through the page that its steps receive.
 */
let host: PageHost;
beforeAll(async () => {
  host = await PageHost.start();
});
// Disposed by hand: `await using` within `beforeAll` would end the host before the first test.
afterAll(() => host[Symbol.asyncDispose]());

/**
 * Playwright matches a name given as a string by any part of it, so the start of a title will do.
 * Staying within the list of threads avoids buttons elsewhere that bear the same title.
 */
const openThread = (page: Page, title: string) =>
  page.getByRole('navigation', { name: 'Threads' }).getByRole('button', { name: title }).click();
/**
 * The tabs are reached from a thread, so one is opened first. The five names listed here go
 * through `openFifth`; any other name must be a tab that can be clicked directly.
 */
const openTab = async (page: Page, name: string) => {
  await openThread(page, 'Stop sending accepted');
  await (['Note', 'Processes', 'Plan', 'Studio', 'Display'].includes(name)
    ? openFifth(page, name)
    : page.getByRole('tab', { name }).click());
};
/**
 * The name has to fit just one button in the navigation, since Playwright refuses to click when
 * several match.
 */
const openSettings = async (page: Page, name: string) => {
  await page.keyboard.press('Control+,');
  await page.getByRole('navigation').getByRole('button', { name }).click();
};

/**
 * The shortcut acts on the open thread, so the thread comes first. A key press doesn't wait for
 * what it brings up, hence the wait for the stages.
 */
const openPlan = async (page: Page, title: string) => {
  await openThread(page, title);
  await page.keyboard.press('Control+Shift+E');
  await page.getByRole('tablist', { name: 'Stages' }).waitFor();
};

/**
 * Without a scenario a state uses `busy`, and without steps the page is checked as it opens. The
 * name becomes the title of the test. Steps should end with a wait for whatever appears late, or
 * the check may see a page that is half drawn.
 */
const states: { name: string; scenario?: OpenOptions['scenario']; steps?: (page: Page) => Promise<unknown> }[] = [
  { name: 'first start', scenario: 'empty' },
  { name: 'a running conversation with its changes', steps: (page) => openThread(page, 'Stop sending accepted') },
  {
    name: 'cards in the conversation and on the rail',
    steps: async (page) => {
      await page.getByRole('button', { name: 'need you' }).click();
      await openThread(page, 'Make the invoice');
    },
  },
  {
    name: 'a provider with an open model',
    steps: async (page) => {
      await openSettings(page, 'Providers');
      await page.getByRole('button', { name: 'model-x' }).click();
    },
  },
  {
    name: 'the engines for local models',
    steps: async (page) => {
      await openSettings(page, 'Providers');
      await page.getByRole('button', { name: 'Engines' }).click();
      await page.getByText('MLX runs on Macs').waitFor();
    },
  },
  ...['Dictation', 'Models', 'Recordings', 'Lessons', 'Playground'].map((tab) => ({
    name: `speech: ${tab}`,
    // One function serves five tabs: the pattern below has a text for each, and whichever shows up
    // ends the wait. `first` is needed because waiting on several matches is an error. The type of
    // `page` is written out since the callback of `map` gets none from the table.
    steps: async (page: Page) => {
      await openSettings(page, 'Speech');
      await page.getByRole('tab', { name: tab }).click();
      await page
        .getByText(/Recording key|Import a model|Retry after|product is called|Read it aloud/)
        .first()
        .waitFor();
    },
  })),
  {
    name: 'computer use, with a program that an agent operates',
    // Waits for two things that come independently, the outcome of the check and the program being
    // operated, so that both are on the page when it is examined.
    steps: async (page) => {
      await openSettings(page, 'Utilities');
      await page.getByRole('tab', { name: 'Computer use' }).click();
      await page.getByRole('button', { name: 'Check' }).click();
      await page.getByText('Version 0.35.0 is out.').waitFor();
      await page.getByRole('region', { name: 'An agent works in Invoices' }).waitFor();
    },
  },
  { name: 'what can be watched', steps: (page) => openTab(page, 'Display') },
  {
    name: 'a device beside a conversation',
    steps: async (page) => {
      await openTab(page, 'Display');
      await page.getByRole('button', { name: 'Pixel 9' }).click();
      await page.getByRole('application').waitFor();
    },
  },
  { name: 'the studio beside a conversation', steps: (page) => openTab(page, 'Studio') },
  {
    name: 'the studio of a project with a chosen screen',
    steps: async (page) => {
      await openTab(page, 'Studio');
      await page.getByRole('button', { name: 'Wide view' }).click();
      await page.getByRole('button', { name: 'Pay By Card' }).click();
      await page.getByText('Offer bank transfer').waitFor();
    },
  },
  {
    name: 'a film that is cut',
    // `exact` keeps `Edit` from also matching longer names that contain it. The last click selects
    // a piece of the film, so its controls are examined as well.
    steps: async (page) => {
      await openTab(page, 'Studio');
      await page.getByRole('button', { name: 'Wide view' }).click();
      await page.getByRole('tab', { name: 'Videos' }).click();
      await page.getByRole('button', { name: 'Edit', exact: true }).click();
      await page.getByRole('button', { name: /^invoices.mp4, from/ }).click();
    },
  },
  {
    name: 'usage',
    steps: async (page) => {
      await openSettings(page, 'Usage');
      await page.getByRole('table', { name: 'Models' }).waitFor();
    },
  },
  {
    name: 'wide changes',
    steps: async (page) => {
      await openThread(page, 'Upgrade Fastify');
      await page.keyboard.press('Control+Shift+D');
      await page.getByRole('button', { name: 'Customers get' }).click();
    },
  },
  {
    name: 'an open file',
    // `.cm-content` is the text area of CodeMirror; it is there only once the editor has been
    // built.
    steps: async (page) => {
      await openTab(page, 'Files');
      await page.getByRole('treeitem', { name: 'package.json' }).click();
      await page.locator('.cm-content').waitFor();
    },
  },
  {
    name: 'an extension of the browser, with a warning and an update',
    // The typed word goes to the palette that the shortcut opened. The option's name has a curved
    // apostrophe, and a straight one would not match it.
    steps: async (page) => {
      await page.keyboard.press('Control+k');
      await page.keyboard.type('extensions');
      await page.getByRole('option', { name: 'Show the browser’s extensions' }).click();
      await page.getByRole('button', { name: 'Update to 2.2' }).waitFor();
    },
  },
  { name: 'a terminal', steps: (page) => openTab(page, 'Terminal') },
  {
    name: 'all that a thread did',
    steps: async (page) => {
      await openThread(page, 'Upgrade Fastify');
      await page.getByRole('combobox', { name: 'Turn' }).click();
      await page.getByRole('option', { name: 'The whole thread' }).click();
      await page.getByRole('button', { name: 'Deleted backoff.ts' }).waitFor();
    },
  },
  {
    name: 'a note and a sticky note',
    // Ends with the choice of colour and icon left open, so that it is examined together with the
    // note.
    steps: async (page) => {
      await openTab(page, 'Note');
      await page.getByRole('button', { name: 'New sticky note' }).click();
      await page.getByRole('button', { name: 'Colour and icon' }).click();
    },
  },
  { name: 'tasks', steps: (page) => openTab(page, 'Processes') },
  {
    name: 'scopes',
    // Narrowed to one project, because other projects may have a `main` too.
    steps: (page) => page.getByRole('region', { name: 'ledger-api' }).getByRole('button', { name: 'main' }).click(),
  },
  {
    name: 'the command palette',
    steps: async (page) => {
      await page.keyboard.press('Control+k');
      await page.keyboard.type('re');
    },
  },
  {
    name: 'the stages of a thread, with the plan of its reader',
    steps: async (page) => {
      await openTab(page, 'Plan');
      await page.getByRole('textbox', { name: 'The plan' }).fill('- One');
    },
  },
  {
    name: 'a specification with remarks',
    scenario: 'planned',
    steps: async (page) => {
      await openPlan(page, 'Per-tenant');
      await page.getByText('With 12 nodes').click();
    },
  },
  {
    name: 'a specification that is written in',
    scenario: 'planned',
    // There can be several such buttons, and a click needs exactly one, so the first is taken.
    steps: async (page) => {
      await openPlan(page, 'Per-tenant');
      await page.getByRole('button', { name: 'Edit', exact: true }).first().click();
    },
  },
  {
    name: 'tasks with their workers',
    scenario: 'planned',
    // Looks only among the tasks, as the same words may stand elsewhere in the plan.
    steps: async (page) => {
      await openPlan(page, 'Rotate certificates');
      await page.getByRole('group', { name: 'Tasks' }).getByRole('button', { name: 'Watch the folder' }).click();
    },
  },
  { name: 'an audit report', scenario: 'planned', steps: (page) => openPlan(page, 'Keep connections') },
  { name: 'a document that waits', scenario: 'planned', steps: (page) => openThread(page, 'A status page') },
  {
    name: 'an assistant and the rail',
    scenario: 'assisted',
    steps: async (page) => {
      await openThread(page, 'Dependency watch');
      await page.getByRole('button', { name: 'New task', exact: true }).click();
      await page.getByRole('button', { name: 'agents at work' }).click();
    },
  },
  {
    name: 'what an assistant knows',
    scenario: 'assisted',
    steps: async (page) => {
      await openThread(page, 'Dependency watch');
      await page.getByRole('tab', { name: 'Knowledge' }).click();
      await page.getByRole('button', { name: 'Version 2' }).click();
      await page.getByRole('button', { name: 'Restore it' }).waitFor();
    },
  },
  {
    name: 'when an assistant runs',
    scenario: 'assisted',
    // The days can be chosen only after `On some days` is picked, so the button for Monday shows
    // that the choice has taken effect.
    steps: async (page) => {
      await openThread(page, 'Dependency watch');
      await page.getByRole('button', { name: 'Schedule:' }).click();
      await page.getByRole('combobox', { name: 'How often' }).click();
      await page.getByRole('option', { name: 'On some days' }).click();
      await page.getByRole('button', { name: 'Mon' }).waitFor();
    },
  },
  { name: 'instructions to save', scenario: 'assisted', steps: (page) => openThread(page, 'Release notes') },
  {
    name: 'a conversation with several',
    scenario: 'assisted',
    steps: async (page) => {
      await openThread(page, 'Orvo');
      await page.getByRole('button', { name: 'Handed' }).waitFor();
    },
  },
  { name: 'settings', steps: (page) => openSettings(page, 'General') },
  { name: 'agents in the settings', steps: (page) => openSettings(page, 'Harnesses') },
  {
    name: 'a list in the settings',
    // Deleting a thread first gives the archive something to list; `press` puts the focus on the
    // button before it sends the key.
    steps: async (page) => {
      await page.getByRole('button', { name: 'Upgrade Fastify' }).press('Delete');
      await openSettings(page, 'Archive');
      await page.getByRole('button', { name: 'Bring back' }).waitFor();
    },
  },
  {
    name: 'an expert for designs',
    // The link for the token shows that the provider was really switched. Only then is the form
    // for an expert opened, so that both are examined in one go.
    steps: async (page) => {
      await openSettings(page, 'Design');
      await page.getByRole('combobox', { name: 'Generation provider' }).click();
      await page.getByRole('option', { name: 'Replicate' }).click();
      await page.getByRole('link', { name: 'Get a token' }).waitFor();
      await page.getByRole('button', { name: 'Add an expert' }).click();
    },
  },
  {
    name: 'another machine, and how to add one',
    scenario: 'assisted',
    // The offer to try again appears once the other machine could not be reached; waiting for it
    // brings that notice into the check along with the form.
    steps: async (page) => {
      await openSettings(page, 'Vantles');
      await page.getByRole('button', { name: 'Try again' }).waitFor();
      await page.getByRole('button', { name: 'Add a Vantle' }).click();
      await page.getByRole('textbox', { name: 'Host' }).waitFor();
    },
  },
  {
    name: 'a file of no project',
    // The list of threads is awaited first because an event sent before the page listens would be
    // lost. The path is passed as an argument, as the function runs in the page and can't see the
    // variables of the test.
    steps: async (page) => {
      await page.getByRole('navigation', { name: 'Threads' }).waitFor();
      const path = '/home/maria/letter.txt';
      await page.evaluate((file) => standIn.emit('openWith:paths', [{ path: file, kind: 'file', name: '' }]), path);
      await page.getByRole('textbox', { name: `Text of ${path}` }).waitFor();
    },
  },
  {
    name: 'the switcher',
    // Control is left down on purpose: letting go would close the switcher before it is examined.
    // The held key harms no other state, since each test opens its own page.
    steps: async (page) => {
      await openThread(page, 'Stop sending accepted');
      await page.keyboard.down('Control');
      await page.keyboard.press('Tab');
      await page.getByRole('listbox', { name: 'What you were at' }).waitFor();
    },
  },
  { name: 'keys in the settings', steps: (page) => openSettings(page, 'Keyboard') },
];

/** The smallest window that is easily worked in, and the same one at 200 %. */
const SMALL = [
  { width: 900, height: 600 },
  { width: 450, height: 300 },
];

test.for(states)(
  '$name: nothing serious for people who see, hear or operate differently',
  async ({ scenario = 'busy', steps }) => {
    const page = await host.open({ scenario });
    await steps?.(page);
    // Given as a string, the source runs as a script in the page. It follows the steps because a
    // reload among them would throw the global away.
    await page.evaluate(checker);
    for (const [colorScheme, rules] of [
      ['dark', ''],
      // Only its colours tell one from the other.
      ['light', ', runOnly: ["color-contrast", "link-in-text-block"]'],
    ] as const) {
      // Less motion also matters to the result: colours measured in the middle of a fade would
      // give a wrong contrast.
      await page.emulateMedia({ colorScheme, reducedMotion: 'reduce' });
      // The page follows the new scheme with a delay, and axe would otherwise measure the previous
      // colours. The class must be there for dark and gone for light.
      await expect
        .poll(() => page.evaluate(() => document.documentElement.classList.contains('dark')))
        .toBe(colorScheme === 'dark');
      // A string again, because `axe` exists only in the page; Playwright awaits the promise it
      // yields. In the light round the options become `{ resultTypes: ["violations"], runOnly:
      // [...] }`, while the dark round runs the default rules.
      const { violations } = await page.evaluate<AxeResults>(
        `axe.run(document, { resultTypes: ["violations"]${rules} })`,
      );
      // Axe grades findings as minor, moderate, serious or critical; the lower two are let
      // through.
      const serious = violations.filter(({ impact }) => impact === 'serious' || impact === 'critical');
      // Compares descriptions instead of a count, so that a failure names the colours, the rule
      // and the start of each element's HTML, cut at 200 characters.
      expect(
        serious.map(
          ({ help, nodes }) => `${colorScheme}: ${help}: ${nodes.map((node) => node.html.slice(0, 200)).join(' | ')}`,
        ),
      ).toEqual([]);
    }
    // Comes last, since resizing changes the layout that axe examined; the page is still in its
    // state, now in light colours. At 200 % a window of 900 by 600 has 900 / 2 = 450 by 600 / 2 =
    // 300 CSS pixels, which is the second size.
    for (const size of SMALL) {
      await page.setViewportSize(size);
      // Polled because the layout needs a moment after resizing. `textsOnTexts` is sent to the
      // page as source, so it must not rely on anything outside its own body.
      await expect.poll(() => page.evaluate(textsOnTexts), { message: `${size.width} px wide` }).toEqual([]);
    }
  },
);
