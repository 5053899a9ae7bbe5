/*
 * Drives a browser through a list of places in the app and saves pictures of each one, in dark and
 * light and at one or three window sizes. An entry names the picture, the scenario that the page
 * starts with and, where needed, the clicks and keys that lead to the place. The loop at the end
 * opens a page for an entry, runs its steps once and then resizes and recolours that same page, so
 * what the steps brought about stays in all its pictures. States that clicks cannot bring about
 * are set on `standIn`, the global that answers the page's calls. Errors from the steps or the
 * page are printed under the entry's name and the run goes on.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { PageHost, type OpenOptions } from './open-pages.ts';
import { openFifth } from './steps.ts';

/** Pictures of every place in both themes, wide and narrow, to be looked at: `node test/pages/shots.ts [folder] [name …]`. */
const [folder = '/tmp/reroruv-shots', ...only] = process.argv.slice(2);
/**
 * `as const` keeps the literal types that `emulateMedia` asks for; as plain strings the values
 * would not type-check there. The value also ends the file name.
 */
const THEMES = ['dark', 'light'] as const;
/**
 * The first size is also the one that the page is opened at, so the steps of an entry without a
 * `width` have to find their targets at 1360 by 860. The others are reached by resizing
 * afterwards.
 */
const SIZES = [
  { width: 1360, height: 860 },
  { width: 900, height: 600 },
  { width: 2560, height: 1440 },
];

/**
 * The name picks the entry on the command line, marks its lines in the log and begins its file
 * names, so it has to be unique: two entries with one name would write over each other's pictures.
 */
interface Shot {
  name: string;
  /**
   * Taken from `OpenOptions`, so that a scenario which `PageHost` does not know fails the type
   * check.
   */
  scenario: OpenOptions['scenario'];
  /** The only width that it is looked at in. */
  width?: number;
  /**
   * Run once, before the first picture. Without steps the page is pictured as it opens. The result
   * is `unknown` because nobody reads it, so a step may return whatever its last call gives.
   */
  steps?: (page: Page) => Promise<unknown>;
}

/**
 * Gives back a step instead of running one, so it can stand as `steps` by itself or be called
 * inside a longer one as `openThread(title)(page)`. Playwright matches a text name as a part of
 * the label, without regard to case, so the beginning of a title is enough, as long as it fits one
 * button in the list.
 */
const openThread = (title: string) => (page: Page) =>
  page.getByRole('navigation', { name: 'Threads' }).getByRole('button', { name: title }).click();
/**
 * No wait is needed between the shortcut and the click: Playwright holds the click back until the
 * button is there.
 */
const openSettings = (name: string) => async (page: Page) => {
  await page.keyboard.press('Control+,');
  await page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name }).click();
};

/**
 * Shared by two entries: one pictures this state, the other goes on from it.
 */
const missFolder = async (page: Page) => {
  await openThread('Stop sending accepted')(page);
  // The function runs inside the page, where `standIn` is a global. It cannot use variables of
  // this module unless they are passed as arguments.
  await page.evaluate(() => {
    // This is the list that `project:listMissing` answers with. Assigning it sends no event, so
    // the page learns nothing from this line alone.
    standIn.world.missing = ['ledger-api'];
    // Acts out the user coming back to the window, which gives the page an occasion to ask again.
    dispatchEvent(new Event('focus'));
  });
};

/**
 * `host.open` is called anew for each entry, so steps do not build on an earlier entry: they open
 * their own thread or settings page again, and any entry can be run alone.
 */
const shots: Shot[] = [
  { name: 'first-start', scenario: 'empty' },
  { name: 'nothing-open', scenario: 'busy' },
  { name: 'conversation', scenario: 'busy', steps: openThread('Stop sending accepted') },
  { name: 'new-thread', scenario: 'busy', steps: (page) => page.keyboard.press('Control+n') },
  ...['Dictation', 'Models', 'Recordings', 'Lessons', 'Playground'].map((tab): Shot => ({
    name: `speech-${tab.toLowerCase()}`,
    scenario: 'busy',
    // One label serves twice: 'Dictation' gives the name `speech-dictation` and is also the tab to
    // click. A renamed tab therefore renames its pictures too.
    steps: async (page) => {
      await openSettings('Speech')(page);
      await page.getByRole('tab', { name: tab }).click();
    },
  })),
  {
    name: 'display-sources',
    scenario: 'busy',
    // Stops before a source is chosen. The next entry takes the same way and one click more, so
    // the two show the tab before and after the choice.
    steps: async (page) => {
      await openThread('Stop sending accepted')(page);
      await openFifth(page, 'Display');
    },
  },
  {
    name: 'display',
    scenario: 'busy',
    steps: async (page) => {
      await openThread('Stop sending accepted')(page);
      await openFifth(page, 'Display');
      await page.getByRole('button', { name: 'Pixel 9' }).click();
    },
  },
  {
    name: 'computer-use',
    scenario: 'busy',
    steps: async (page) => {
      await openSettings('Utilities')(page);
      await page.getByRole('tab', { name: 'Computer use' }).click();
    },
  },
  {
    name: 'cards',
    scenario: 'busy',
    steps: async (page) => {
      await openThread('Drop the legacy')(page);
      await page.getByRole('button', { name: 'need you' }).click();
      // Names the thread once more, so that the picture ends on it whatever the 'need you' button
      // has opened in between.
      await openThread('Drop the legacy')(page);
    },
  },
  {
    name: 'rail',
    scenario: 'busy',
    steps: async (page) => {
      await page.getByRole('button', { name: 'need you' }).click();
      await openThread('Make the invoice')(page);
    },
  },
  {
    name: 'film',
    scenario: 'busy',
    steps: async (page) => {
      await openThread('Stop sending accepted')(page);
      await openFifth(page, 'Studio');
      await page.getByRole('button', { name: 'Wide view' }).click();
      await page.getByRole('tab', { name: 'Videos' }).click();
      // `exact` is needed because a plain name also fits longer labels that contain it, and
      // Playwright refuses to click when more than one element matches.
      await page.getByRole('button', { name: 'Edit', exact: true }).click();
      // The pattern is tied to the start of the label and leaves the rest open, so the step does
      // not depend on what follows 'from'.
      await page.getByRole('button', { name: /^invoices.mp4, from/ }).click();
    },
  },
  {
    name: 'studio-dock',
    scenario: 'busy',
    steps: async (page) => {
      await openThread('Stop sending accepted')(page);
      await openFifth(page, 'Studio');
      // The picture waits for a loaded tile to be visible, not just for the tab. `first()` is
      // there because waiting on several matches at once is an error in Playwright.
      await page.locator('.tile img').first().waitFor();
    },
  },
  {
    name: 'studio',
    scenario: 'busy',
    steps: async (page) => {
      await openThread('Stop sending accepted')(page);
      await openFifth(page, 'Studio');
      await page.getByRole('button', { name: 'Wide view' }).click();
      await page.getByRole('button', { name: 'Pay By Card' }).click();
      // Waits for text that belongs to the opened item, so that the pictures do not catch the
      // moment before it is shown.
      await page.getByText('Offer bank transfer').waitFor();
    },
  },
  {
    name: 'changes',
    scenario: 'busy',
    steps: async (page) => {
      await openThread('Upgrade Fastify')(page);
      await page.keyboard.press('Control+Shift+D');
      await page.getByRole('button', { name: 'Customers get' }).click();
      await page.getByRole('button', { name: 'sender.ts' }).click();
      await page.getByRole('button', { name: 'Undo this turn' }).click();
    },
  },
  { name: 'assistant', scenario: 'assisted', steps: openThread('Dependency watch') },
  {
    name: 'assistant-knowledge',
    scenario: 'assisted',
    steps: async (page) => {
      await openThread('Dependency watch')(page);
      await page.getByRole('tab', { name: 'Knowledge' }).click();
      await page.getByRole('button', { name: 'Version 2' }).click();
    },
  },
  {
    name: 'instructions-changed-elsewhere',
    scenario: 'assisted',
    // Brings about a clash: the field holds 'Report every Monday.', not yet saved, when 'Report
    // every Friday.' arrives from elsewhere. The order matters, since without typed text there
    // would be nothing for the update to clash with.
    steps: async (page) => {
      await openThread('Dependency watch')(page);
      await page.getByRole('tab', { name: 'Knowledge' }).click();
      await page.getByRole('button', { name: 'Edit', exact: true }).click();
      await page.getByRole('textbox', { name: 'Instructions' }).fill('Report every Monday.');
      // Called on `standIn` and not through the form, so the page has not asked for this change
      // itself.
      await page.evaluate(() => standIn.invoke('assistant:update', 'watch', { knowledge: 'Report every Friday.' }));
    },
  },
  { name: 'assistant-recap', scenario: 'assisted', steps: openThread('Release notes') },
  { name: 'orvo', scenario: 'assisted', steps: openThread('Orvo') },
  { name: 'changes-dock', scenario: 'busy', steps: openThread('Upgrade Fastify') },
  {
    name: 'scopes',
    scenario: 'busy',
    steps: (page) => page.getByRole('region', { name: 'ledger-api' }).getByRole('button', { name: 'main' }).click(),
  },
  {
    name: 'new-scope',
    scenario: 'busy',
    steps: async (page) => {
      await page.getByRole('region', { name: 'ledger-api' }).getByRole('button', { name: 'main' }).click();
      await page.getByRole('button', { name: 'New scope' }).click();
    },
  },
  {
    name: 'merge-scope',
    scenario: 'busy',
    steps: async (page) => {
      await page.getByRole('region', { name: 'ledger-api' }).getByRole('button', { name: 'main' }).click();
      // 'Webhook' is only a part of the scope's name, which is enough for the match. The entry
      // after this one opens the same menu and differs in the last click.
      await page.getByRole('button', { name: 'More for Webhook' }).click();
      await page.getByRole('menuitem', { name: 'Merge' }).click();
    },
  },
  {
    name: 'delete-scope',
    scenario: 'busy',
    steps: async (page) => {
      await page.getByRole('region', { name: 'ledger-api' }).getByRole('button', { name: 'main' }).click();
      await page.getByRole('button', { name: 'More for Webhook' }).click();
      await page.getByRole('menuitem', { name: 'Delete' }).click();
    },
  },
  {
    name: 'scope-of-thread',
    scenario: 'busy',
    steps: async (page) => {
      await openThread('Stop sending accepted')(page);
      await page.getByRole('button', { name: 'fix/webhook-retries' }).click();
    },
  },
  {
    name: 'files',
    scenario: 'busy',
    steps: async (page) => {
      await openThread('Stop sending accepted')(page);
      await page.getByRole('tab', { name: 'Files' }).click();
      // The tree is opened from the outside in. Each click waits for its row, so a folder may take
      // a moment to show what it holds.
      await page.getByRole('treeitem', { name: 'src' }).click();
      await page.getByRole('treeitem', { name: 'webhooks' }).click();
      await page.getByRole('treeitem', { name: 'sender.ts' }).click();
    },
  },
  {
    name: 'git',
    scenario: 'busy',
    steps: async (page) => {
      await openThread('Stop sending accepted')(page);
      await page.getByRole('tab', { name: 'Git' }).click();
    },
  },
  {
    name: 'git-wide',
    scenario: 'busy',
    steps: async (page) => {
      await openThread('Stop sending accepted')(page);
      await page.getByRole('tab', { name: 'Git' }).click();
      await page.getByRole('button', { name: 'Wide view' }).click();
      // More than one button may carry this file name in the wide view, and a click needs a single
      // match, hence `first()`.
      await page.getByRole('button', { name: 'sender.ts' }).first().click();
    },
  },
  {
    name: 'plan-empty',
    scenario: 'busy',
    steps: async (page) => {
      await openThread('Round invoice')(page);
      await page.keyboard.press('Control+Shift+E');
    },
  },
  {
    name: 'files-wide',
    scenario: 'busy',
    // Ends in a save that meets a file changed in the meantime. The page has to load the old text
    // and be typed in first; only then is the stored text replaced, and Control+S comes last. With
    // the replacement earlier, the editor would simply open the new text.
    steps: async (page) => {
      await openThread('Stop sending accepted')(page);
      await page.getByRole('tab', { name: 'Files' }).click();
      await page.getByRole('textbox', { name: 'Find a file' }).fill('sender');
      await page.getByRole('option', { name: 'sender.ts' }).click();
      await page.getByRole('button', { name: 'Wide view' }).click();
      // `.cm-content` is the editable element of CodeMirror. The click puts the cursor there,
      // without which the typed keys would go elsewhere.
      await page.locator('.cm-content').click();
      await page.keyboard.type('// mine');
      await page.evaluate(() => {
        // Changes the file behind the page's back: no event is sent, so the page can first notice
        // it when it saves.
        standIn.world.texts['src/webhooks/sender.ts'] = 'import { nothing } from "./else.ts";\n';
      });
      await page.keyboard.press('Control+s');
    },
  },
  {
    name: 'terminal',
    scenario: 'busy',
    steps: async (page) => {
      await openThread('Stop sending accepted')(page);
      await page.getByRole('tab', { name: 'Terminal' }).click();
    },
  },
  {
    name: 'run-menu',
    scenario: 'busy',
    steps: async (page) => {
      await openThread('Stop sending accepted')(page);
      await page.getByRole('tab', { name: 'Terminal' }).click();
      await page.getByRole('button', { name: 'Run a command' }).click();
    },
  },
  {
    name: 'delete-project',
    scenario: 'busy',
    steps: async (page) => {
      // The pointer goes to the heading first because Playwright clicks only what is visible, and
      // a row's buttons may wait for the pointer.
      await page.getByRole('heading', { name: 'ledger-api' }).hover();
      await page.getByRole('button', { name: 'More for ledger-api' }).click();
      await page.getByRole('menuitem', { name: 'Delete…' }).click();
    },
  },
  {
    name: 'note',
    scenario: 'busy',
    steps: async (page) => {
      await openThread('Stop sending accepted')(page);
      await openFifth(page, 'Note');
      await page
        .getByRole('textbox', { name: 'Your note' })
        .fill('Ask Ada whether 409 can mean something else at Northwind.');
    },
  },
  {
    name: 'colour-and-icon',
    scenario: 'busy',
    steps: async (page) => {
      await page.getByRole('heading', { name: 'ledger-api' }).click({ button: 'right' });
      await page.getByRole('menuitem', { name: 'Colour and icon' }).click();
    },
  },
  {
    name: 'whole-thread',
    scenario: 'busy',
    steps: async (page) => {
      await openThread('Upgrade Fastify')(page);
      await page.getByRole('combobox', { name: 'Turn' }).click();
      await page.getByRole('option', { name: 'The whole thread' }).click();
    },
  },
  {
    name: 'sticky-note',
    scenario: 'busy',
    steps: (page) => page.getByRole('button', { name: 'New sticky note' }).click(),
  },
  {
    name: 'search',
    scenario: 'busy',
    steps: async (page) => {
      await page.getByRole('heading', { name: 'ledger-api' }).hover();
      await page.getByRole('button', { name: 'Search threads in ledger-api' }).click();
      // The keys go to whatever has the focus, so this relies on the click before it having put
      // the cursor in the search field.
      await page.keyboard.type('worker');
    },
  },
  {
    name: 'tasks',
    scenario: 'busy',
    steps: async (page) => {
      await openThread('Stop sending accepted')(page);
      await openFifth(page, 'Processes');
    },
  },
  {
    name: 'message-menu',
    scenario: 'busy',
    steps: async (page) => {
      await openThread('Upgrade Fastify')(page);
      await page.getByText('Customers get the same').hover();
      // `nth` counts from 0, so this is the second such button on the page. It has to belong to
      // the message under the pointer; a message added earlier in the thread's fixture can shift
      // the count.
      await page.getByRole('button', { name: 'More for this message' }).nth(1).click();
    },
  },
  {
    name: 'commands',
    scenario: 'busy',
    steps: async (page) => {
      await openThread('Upgrade Fastify')(page);
      await page.keyboard.type('/re');
    },
  },
  {
    name: 'references',
    scenario: 'busy',
    steps: async (page) => {
      await openThread('Upgrade Fastify')(page);
      await page.keyboard.type('Look at @re');
    },
  },
  {
    name: 'jump',
    scenario: 'busy',
    steps: async (page) => {
      await openThread('Upgrade Fastify')(page);
      await page.keyboard.press('Control+Shift+M');
    },
  },
  {
    name: 'aside',
    scenario: 'busy',
    steps: async (page) => {
      await openThread('Stop sending accepted')(page);
      await page.keyboard.press('Control+Shift+A');
      await page.getByRole('textbox', { name: 'Side question' }).fill('What does 409 mean here?');
      await page.keyboard.press('Enter');
    },
  },
  {
    name: 'palette',
    scenario: 'busy',
    steps: async (page) => {
      await openThread('Stop sending accepted')(page);
      await page.keyboard.press('Control+k');
      await page.keyboard.type('re');
    },
  },
  { name: 'settings', scenario: 'busy', steps: (page) => page.keyboard.press('Control+,') },
  {
    name: 'harnesses',
    scenario: 'busy',
    steps: async (page) => {
      await page.keyboard.press('Control+,');
      await page.getByRole('button', { name: 'Harnesses' }).click();
    },
  },
  {
    name: 'account-menu',
    scenario: 'busy',
    steps: async (page) => {
      await page.keyboard.press('Control+,');
      await page.getByRole('button', { name: 'Harnesses' }).click();
      await page.getByRole('button', { name: 'More for Work' }).click();
    },
  },
  {
    name: 'add-agent',
    scenario: 'busy',
    steps: async (page) => {
      await page.keyboard.press('Control+,');
      await page.getByRole('button', { name: 'Harnesses' }).click();
      await page.getByRole('button', { name: 'Add an ACP agent' }).click();
    },
  },
  {
    name: 'sign-in',
    scenario: 'busy',
    steps: async (page) => {
      await page.keyboard.press('Control+,');
      await page.getByRole('button', { name: 'Harnesses' }).click();
      await page.getByRole('button', { name: 'Install: Antigravity' }).click();
    },
  },
  { name: 'models', scenario: 'busy', steps: openSettings('Models and profiles') },
  {
    name: 'archive',
    scenario: 'busy',
    steps: async (page) => {
      // `press` focuses the button and sends the key, so neither thread has to be opened. Both
      // come before the Archive page, which would otherwise have nothing from these steps to show.
      for (const name of ['Upgrade Fastify', 'Round invoice']) await page.getByRole('button', { name }).press('Delete');
      await openSettings('Archive')(page);
    },
  },
  {
    name: 'fifth-seat',
    scenario: 'busy',
    steps: async (page) => {
      await openThread('Stop sending accepted')(page);
      await openFifth(page, 'Note');
      await page.getByRole('button', { name: 'More tabs' }).click();
    },
  },
  { name: 'narrow-settings', scenario: 'busy', width: 560, steps: openSettings('Archive') },
  ...[
    'Notifications',
    'Search',
    'IDE Mode',
    'Providers',
    'Utilities',
    'Memory',
    'Design',
    'Vantles',
    'Cloud accounts',
    'Secrets',
    'About',
  ].map((page): Shot => ({
    name: `settings-${page.toLowerCase().replace(' ', '-')}`,
    scenario: 'busy',
    steps: openSettings(page),
  })),
  {
    name: 'context',
    scenario: 'busy',
    steps: async (page) => {
      await openThread('Stop sending accepted')(page);
      await openFifth(page, 'Context');
    },
  },
  {
    name: 'context-failed',
    scenario: 'busy',
    steps: async (page) => {
      await openThread('Stop sending accepted')(page);
      // Has to come before the tab is opened: `invoke` looks into `failing` at the moment of the
      // call, so a request that is already on its way would still succeed.
      await page.evaluate(() => {
        for (const channel of ['memory:getMergedEntries', 'capabilities:listContext', 'project:previewLaunchEnv'])
          standIn.failing.set(channel, 'The database is busy. Try again in a moment.');
      });
      await openFifth(page, 'Context');
    },
  },
  {
    name: 'orvo-new',
    scenario: 'assisted',
    steps: async (page) => {
      await openThread('Orvo')(page);
      await page.getByRole('button', { name: 'Conversations' }).click();
      await page.getByRole('menuitem', { name: 'New conversation' }).click();
    },
  },
  { name: 'rules', scenario: 'busy', steps: openSettings('Rules for agents') },
  { name: 'usage', scenario: 'busy', steps: openSettings('Usage') },
  { name: 'storage', scenario: 'busy', steps: openSettings('Storage') },
  {
    name: 'clone',
    scenario: 'empty',
    steps: async (page) => {
      await page.getByRole('button', { name: 'Clone a repository' }).click();
      await page.keyboard.type('git@example.org:fennec/ledger-api.git');
    },
  },
  {
    name: 'no-room',
    scenario: 'busy',
    steps: async (page) => {
      await openThread('Upgrade Fastify')(page);
      // Set after the thread is open and before Enter, so that only the sending fails.
      await page.evaluate(() => standIn.failing.set('agent:sendPrompt', 'This computer is too short of memory.'));
      await page.getByRole('textbox', { name: 'Message' }).fill('Also look at the plug-ins');
      await page.keyboard.press('Enter');
    },
  },
  {
    name: 'keyboard',
    scenario: 'busy',
    steps: async (page) => {
      await page.keyboard.press('Control+,');
      await page.getByRole('button', { name: 'Keyboard' }).click();
    },
  },
  {
    name: 'menu',
    scenario: 'busy',
    steps: (page) => page.getByRole('button', { name: 'Round invoice' }).click({ button: 'right' }),
  },
  {
    name: 'picker',
    scenario: 'busy',
    steps: async (page) => {
      await openThread('Stop sending accepted')(page);
      await page.getByRole('combobox', { name: 'Model' }).click();
    },
  },
  ...['Permissions', 'Stages'].map((label): Shot => ({
    name: label.toLowerCase(),
    scenario: 'busy',
    // As with the speech tabs, the label is both the name of the picture, in lower case, and the
    // name of the control to open.
    steps: async (page) => {
      await openThread('Stop sending accepted')(page);
      await page.getByRole('combobox', { name: label }).click();
    },
  })),
  {
    name: 'delete',
    scenario: 'busy',
    steps: async (page) => {
      await page.getByRole('button', { name: 'Round invoice' }).click({ button: 'right' });
      await page.getByRole('menuitem', { name: 'Delete…' }).click();
    },
  },
  { name: 'missing-folder', scenario: 'busy', steps: missFolder },
  {
    name: 'text-changed-elsewhere',
    scenario: 'busy',
    // The same kind of clash as in `instructions-changed-elsewhere`, but in the settings: 'Answer
    // in Dutch.' is typed before another text comes in from outside.
    steps: async (page) => {
      await openSettings('Rules for agents')(page);
      const rules = page.getByRole('textbox', { name: 'What every agent is told' });
      await rules.fill('Answer in Dutch.');
      await page.evaluate(() => {
        // A new object with the other settings spread in, so that just this text changes.
        standIn.config = { ...standIn.config, agentBehaviorPrompt: 'Answer in French.\nUse tabs.' };
        // The assignment alone reaches nobody. The event is what tells the page, through the
        // listeners it has registered.
        standIn.emit('config:changed', standIn.config);
      });
      // Waits for the button to appear and moves it into view; the pictures show only the visible
      // part of the page.
      await page.getByRole('button', { name: 'Keep mine' }).scrollIntoViewIfNeeded();
    },
  },
  {
    name: 'project-settings',
    scenario: 'busy',
    steps: async (page) => {
      await missFolder(page);
      await page.getByRole('button', { name: 'Folder missing' }).click();
    },
  },
  {
    name: 'failed',
    scenario: 'busy',
    steps: async (page) => {
      // Set before the thread is opened, because opening it is what loads the messages.
      await page.evaluate(() =>
        standIn.failing.set('thread:loadMessages', 'The database is busy. Try again in a moment.'),
      );
      await openThread('Stop sending accepted')(page);
    },
  },
];

// With `recursive` a folder that already exists is no error and missing parents are made. Pictures
// of an earlier run with the same names are written over.
await mkdir(folder, { recursive: true });
// `await using` closes the host when the module ends, also when something below throws, so there
// is no closing call to forget.
await using host = await PageHost.start();
for (const { name, scenario, width, steps } of shots) {
  // Without names on the command line everything runs. Names are compared whole: `studio` does not
  // bring `studio-dock` along.
  if (only.length && !only.includes(name)) continue;
  // A `width` of 560 gives one size, 560 by 860, and so two pictures. An entry without it gives
  // three sizes and six pictures.
  const sizes = width ? [{ width, height: 860 }] : SIZES;
  const page = await host.open({ scenario, ...sizes[0] });
  // Both listeners are attached once the page is open, so they report from the steps on.
  page.on('console', (message) => console.log(`${name}: ${message.text()}`));
  page.on('pageerror', (error) => console.log(`${name}: ${error.message}`));
  // Without steps the `?.` skips the `catch` as well. A failed step is printed and the pictures
  // are still taken, showing how far it got. The text is cut at 600 characters, as Playwright's
  // errors can carry a long log.
  await steps?.(page).catch((error: unknown) => console.log(`${name}: ${String(error).slice(0, 600)}`));
  await page.waitForTimeout(500);
  for (const size of sizes) {
    // The page is resized, not opened again, so menus, dialogs and typed text have to outlive the
    // change of size.
    await page.setViewportSize(size);
    for (const colorScheme of THEMES) {
      await page.emulateMedia({ colorScheme });
      // Gives the page time to redraw in the other colours before it is pictured.
      await page.waitForTimeout(200);
      // For example `menu-900-dark.png`. Only the width is in the name, so two sizes of equal
      // width would write over each other.
      await page.screenshot({ path: join(folder, `${name}-${size.width}-${colorScheme}.png`) });
    }
  }
  // Keeps late messages of this page out of the log while the next entry runs.
  page.removeAllListeners();
}
console.log(`Pictures are in ${folder}`);
