/*
 * Shows the context menus of browser pages and carries out what is chosen. A right click is turned
 * into a context, the items are built from it, and the popup is awaited; the chosen command then
 * goes through #run, which handles what needs the window or the tabs, and on to #runOnPage for
 * what needs the live page. Several awaits lie between click and command, so the state of tab,
 * window, boxes and page is checked again at the point of use. Failures while offering or running
 * are logged.
 */
import { buildBrowserSearchUrl } from '../../../lib/browser/search-engines.ts';
import { validateBrowserUrl, validateOptionalBrowserUrl, viewSourceUrl } from '../../../lib/browser/addresses.ts';
import type { BrowserPageOwner } from '../../../lib/types/browser/browser.ts';
import { GLOBAL_BROWSER_PROJECT_ID } from '../../../lib/types/thread.ts';
import type { Point } from '../../../lib/windows/view-layers.ts';
import type { ContextMenuFacts, View } from '../../../shell/index.ts';
import { Logger } from '../../base/logger.ts';
import type { BrowserService } from '../browser-service.ts';
import type { LinkPeek } from '../peek/link-peek.ts';
import type { BrowserTab } from '../tabs/browser-tab.ts';
import { runPageAction } from '../tabs/page-actions.ts';
import { chooseFromMenu, type ChoiceItem } from './chrome-menus.ts';
import {
  buildBrowserContextMenuItems,
  buildBrowserPageMenuItems,
  joinSections,
  type PageCommand,
  type PageMenuContext,
} from './page-menu-items.ts';
import { printPage, savePage } from './page-saving.ts';

/**
 * Evaluated inside the page. The optional chaining makes it false, not an error, in a page that
 * has no such global.
 */
const IS_EDITING_VIDEO = 'globalThis.TDLVideo?.editing === true';

/** The page that a menu acts on, and the tab beside which it opens others. */
export interface MenuPage extends BrowserPageOwner {
  readonly view: View;
}

interface Neighbours {
  readonly peek: Pick<LinkPeek, 'canPeekFrom' | 'openPeekFrom'>;
  /** Null when no side window came of it. */
  readonly openSideWindow: (owner: BrowserPageOwner, url: string) => Promise<string | null>;
}

/** The right-click menu of every page, and what its entries do. */
export class BrowserPageMenus {
  readonly #browser: BrowserService;
  readonly #neighbours: Neighbours;

  constructor(browser: BrowserService, neighbours: Neighbours) {
    this.#browser = browser;
    this.#neighbours = neighbours;
    // Tabs are wired up as the hook reports them. Any other page gets its menu and its wishes
    // handled when its owner calls the public methods.
    browser.hooks.tabCreated.add((tab) => {
      tab.view.onContextMenu((facts) => void this.#showTabContextMenu(tab, facts));
      this.followWishes(tab);
    });
  }

  /** What a page asks for beside its menu. */
  followWishes(page: MenuPage): void {
    const { view } = page;
    // Printing has its own function, and the other wishes are passed on as page actions. The
    // listener doesn't wait for the result.
    view.onWish(
      (wish) => void (wish === 'print' ? printPage(this.#browser, view) : runPageAction(this.#browser, view, wish)),
    );
    view.devTools.onOpenLink((address) => {
      // The address comes from DevTools as text, so it has to validate before a tab is opened for
      // it. Otherwise it is logged and nothing opens.
      const url = validateOptionalBrowserUrl(address);
      if (url) this.#browser.tabs.openNewTabFor(page, url);
      else Logger.error('Browser DevTools rejected a link:', address);
    });
  }

  /** Without what depends on the place of a click. */
  showPageMenu(tab: BrowserTab, at: Point): Promise<void> {
    // The in-page point is a mere filler, since the commands that read it, inspecting and peeking,
    // aren't in this menu.
    return this.#offer(tab, buildBrowserPageMenuItems(this.#contextOf(tab)), at, { x: 0, y: 0 });
  }

  /** Never rejects. */
  async showPageContextMenu(page: MenuPage, facts: ContextMenuFacts, leading: readonly ChoiceItem<() => void>[] = []) {
    const { spelling } = this.#browser.environment;
    // The items are built synchronously, so the word list has to be loaded by then. The wait is
    // skipped when the click wasn't in a place of writing.
    if (facts.writing) await spelling.load();
    const { x, y } = page.view.surface.bounds;
    // Leading items and those of the optional pageMenuItems hook may carry functions as their
    // choice, which is why this list mixes functions and commands.
    const items = joinSections<ChoiceItem<PageCommand | (() => void)>>(
      leading,
      buildBrowserContextMenuItems(facts, this.#contextOf(page), spelling),
      this.#browser.pageMenuItems?.(page, facts) ?? [],
    );
    // The click is given relative to the page, but the popup is placed relative to the window. For
    // a page at 200, 80 and a click at 30, 40 the menu opens at 230, 120, while commands still get
    // 30, 40.
    await this.#offer(page, items, { x: x + facts.x, y: y + facts.y }, { x: facts.x, y: facts.y });
  }

  /** While a composition is being edited, its editor has the right click. */
  async #showTabContextMenu(tab: BrowserTab, facts: ContextMenuFacts): Promise<void> {
    // A tab without a composition skips the evaluation. If the evaluation fails, the click counts
    // as taken and no menu appears.
    const isTaken = tab.composition && (await tab.view.mainFrame.evaluate(IS_EDITING_VIDEO).catch(() => true));
    // The tab may have been closed during the wait above, so it must still be held before a menu
    // opens for it.
    if (!isTaken && this.#browser.tabs.holds(tab)) await this.showPageContextMenu(tab, facts);
  }

  /**
   * Reads the current state at each call and keeps nothing, so #run can call it again to learn
   * which boxes exist by then.
   */
  #contextOf({ view, projectId }: MenuPage): PageMenuContext {
    const { configuration, environment } = this.#browser;
    return {
      canGoBack: view.navigation.canGoBack,
      canGoForward: view.navigation.canGoForward,
      searchEngineName: configuration.searchEngine.name,
      boxes: environment.library.getGlobalBrowserContextMenuBoxes(),
      canPeek: this.#neighbours.peek.canPeekFrom(view),
      hasSidePanel: projectId === GLOBAL_BROWSER_PROJECT_ID,
    };
  }

  async #offer(page: MenuPage, items: readonly ChoiceItem<PageCommand | (() => void)>[], at: Point, inPage: Point) {
    try {
      const chosen = await chooseFromMenu(this.#browser, items, at);
      // A function is called directly and its result isn't awaited. A command is awaited, so that
      // its failure reaches the catch below. Null, from a dismissed menu, does nothing.
      if (typeof chosen === 'function') chosen();
      else if (chosen) await this.#run(page, chosen, inPage);
    } catch (error) {
      Logger.error('Browser context menu failed:', error);
    }
  }

  async #run(page: MenuPage, command: PageCommand, point: Point): Promise<void> {
    const { window, web, tabs, configuration } = this.#browser;
    // The window may have gone while the menu was open. Commands meant for the page stop here as
    // well.
    if (!window) return;
    switch (command.run) {
      case 'copyText':
        return web.copyText(window, command.text);
      case 'openInNewTab': {
        const { url, boxId } = command;
        const { tabId, projectId, threadId } = page;
        // A chosen box may have been removed since the menu was built, and then no tab opens,
        // rather than one in another box. Without a chosen box the new tab takes over the box of
        // the page.
        if (boxId === undefined || this.#contextOf(page).boxes.some(({ id }) => id === boxId))
          tabs.openNewTabFor({ tabId, projectId, threadId, boxId: boxId ?? page.boxId }, url);
        return;
      }
      case 'searchFor': {
        const url = buildBrowserSearchUrl(configuration.searchEngine, command.text);
        try {
          // A search address that is empty opens nothing, and one that fails validation throws and
          // is logged here.
          if (url) tabs.openNewTabFor(page, validateBrowserUrl(url));
        } catch (error) {
          Logger.error('Browser context menu could not run a search:', error);
        }
        return;
      }
      case 'openInSidePanel':
        // Null means that no side window came of it, and the user is told so by a toast.
        if (await this.#neighbours.openSideWindow(page, command.url)) return;
        return this.#browser.send('app:toast', {
          message: 'This link could not be opened in the side panel.',
          type: 'error',
        });
      default:
        // A menu can outlive its page.
        if (!page.view.isDestroyed()) await this.#runOnPage(page, command, point);
    }
  }

  async #runOnPage(page: MenuPage, command: PageCommand, point: Point): Promise<void> {
    const { view } = page;
    switch (command.run) {
      case 'back':
      case 'forward':
      case 'reload':
      case 'hardReload':
        return runPageAction(this.#browser, view, command.run);
      case 'savePage':
        return savePage(this.#browser, view);
      case 'print':
        return printPage(this.#browser, view);
      case 'viewSource': {
        const url = viewSourceUrl(view.navigation.url);
        if (url) this.#browser.tabs.openNewTabFor(page, url);
        return;
      }
      case 'copyPageAddress':
        // Goes back through #run, because copying needs the window and is handled there.
        return this.#run(page, { run: 'copyText', text: view.navigation.url }, point);
      case 'replaceWord':
        return view.input.replaceWord(command.word, command.by);
      case 'copyImage':
        return view.input.copyImage();
      case 'inspectElement':
        return view.devTools.open(point);
      case 'edit':
        return view.input.edit(command.command);
      case 'download':
        return view.session.download(command.url, view);
      case 'openPeekWindow':
        return this.#neighbours.peek.openPeekFrom(view, command.url, point, command.media);
      // What is left are the commands that #run has dealt with itself, so nothing is to be done
      // for them.
      default:
    }
  }
}
