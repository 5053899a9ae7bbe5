/*
 * Turns the flat menu records of extensions into the nested items of a page's context menu, and
 * reports a pick back to the extension. The facts of the click are first reduced to context names,
 * which decide together with URL patterns what is shown. Building works on plain values and leaves
 * the meaning of a choice to its caller; the app passes a callback that sends a `menu-click`
 * message. Nothing is sent until such a callback runs.
 */
import type { ExtensionMenuRecord } from '../../../lib/extensions/wire.ts';
import { matchPatternCoversUrl } from '../../../lib/extensions/match-patterns.ts';
import { cutText } from '../../../lib/text-bounds.ts';
import type { ContextMenuFacts } from '../../../shell/index.ts';
import type { ChoiceItem } from '../../browser/menus/chrome-menus.ts';
import type { MenuPage } from '../../browser/menus/page-menus.ts';
import type { BrowserExtensionService, ExtensionMenuSection } from '../extension-service.ts';

/** In the place of `%s` in a label. */
const MAX_SELECTION_LENGTH = 50;

type Items<Choice> = ChoiceItem<Choice>[];
/**
 * Facts left out count as empty strings, so a caller passes only those that matter to it.
 */
type Clicked = Partial<Pick<ContextMenuFacts, 'selectionText' | 'linkUrl' | 'srcUrl' | 'frameUrl'>>;
/**
 * Called once for each item that ends up without a submenu, separators aside.
 */
type Choose<Choice> = (section: ExtensionMenuSection, item: ExtensionMenuRecord) => Choice;

/** What the extensions of its jar add to the menu of a page. */
export function extensionItemsFor(
  extensions: BrowserExtensionService,
  page: MenuPage,
  facts: ContextMenuFacts,
): Items<() => void> {
  return buildExtensionMenuItems(
    extensions.menuSections(page),
    extensionClickContexts(facts),
    ({ extensionId }, item) =>
      () =>
        void tellChoice(extensions, page, facts, extensionId, item),
    facts,
  );
}

/** Most specific first. */
export function extensionClickContexts({ isEditable, selectionText, linkUrl, mediaType, srcUrl }: ContextMenuFacts) {
  // More than one context can hold at once: a linked image with a source gives `link` and `image`.
  // An image without a source adds nothing, whereas other media count without one.
  const contexts = [
    ...(isEditable ? ['editable'] : []),
    ...(selectionText.trim() ? ['selection'] : []),
    ...(linkUrl ? ['link'] : []),
    ...(mediaType !== 'none' && (mediaType !== 'image' || srcUrl) ? [mediaType] : []),
  ];
  // `page` stands in only when nothing more specific was hit, so an item meant for `page` alone is
  // not offered on a link.
  return contexts.length > 0 ? contexts : ['page'];
}

export function buildExtensionMenuItems<Choice>(
  sections: readonly ExtensionMenuSection[],
  contexts: readonly string[],
  choose: Choose<Choice>,
  { selectionText = '', frameUrl = '', linkUrl = '', srcUrl = '' }: Clicked = {},
): Items<Choice> {
  // Whitespace is folded before the cut, so line breaks and runs of blanks do not use up the
  // limit: ' red\nfox ' becomes 'red fox'.
  const selected = cutText(selectionText.replace(/\s+/g, ' ').trim(), MAX_SELECTION_LENGTH, '…');
  // An empty list of patterns is no restriction; otherwise one match is enough.
  const covers = (patterns: readonly string[], url: string): boolean =>
    patterns.length === 0 || patterns.some((pattern) => matchPatternCoversUrl(pattern, url));
  // The contexts that point at something with an address of its own. Others, such as `selection`,
  // are missing here, and target patterns are not asked about them.
  const targets = new Map([['link', linkUrl], ...['image', 'video', 'audio'].map((media) => [media, srcUrl] as const)]);
  return sections.flatMap((section) => {
    const { items, iconDataUrl } = section;
    const fits = ({
      visible,
      contexts: wanted,
      documentUrlPatterns,
      targetUrlPatterns,
    }: ExtensionMenuRecord): boolean => {
      // Each context is tested against its own address. On a linked image, `link` is matched by
      // the link's URL and `image` by the source, and an item that wants both needs only one to
      // fit.
      const isWanted = (context: string): boolean => {
        const target = targets.get(context);
        return contexts.includes(context) && (target === undefined || covers(targetUrlPatterns, target));
      };
      const isOpen = wanted.length === 0 || wanted.includes('all');
      return visible && (isOpen || wanted.some(isWanted)) && covers(documentUrlPatterns, frameUrl);
    };
    // Items may name each other as parents.
    const render = (item: ExtensionMenuRecord, above: readonly string[]): Items<Choice> => {
      // `above` holds the ids from the root down to the parent. Meeting one of them again ends the
      // branch, so records that form a loop cannot recurse for ever.
      const { id, type, title, enabled, checked } = item;
      if (!fits(item) || above.includes(id)) return [];
      if (type === 'separator') return ['separator'];
      // The replacement is a function because a string would have patterns such as `$&` in the
      // selected text interpreted. An empty label becomes a single blank.
      const label = title.replaceAll('%s', () => selected) || ' ';
      // Only top-level items carry the extension's icon.
      const looks = { label, enabled, ...(above.length === 0 && iconDataUrl && { icon: iconDataUrl }) };
      const path = [...above, id];
      const submenu = items.filter(({ parentId }) => parentId === id).flatMap((child) => render(child, path));
      // An item with a submenu has no choice of its own. If none of its children fit the click, it
      // falls through and can be picked like any other.
      if (submenu.length > 0) return [{ ...looks, submenu }];
      const isTicked = type === 'checkbox' || type === 'radio';
      return [{ ...looks, ...(isTicked && { checked }), choice: choose(section, item) }];
    };
    // A parent missing from the list makes the item a root. One that is listed but does not fit
    // still counts as its parent, so the children vanish with it.
    return items
      .filter(({ parentId }) => parentId === null || !items.some(({ id }) => id === parentId))
      .flatMap((item) => render(item, []));
  });
}

/**
 * Sends the picked item with the facts of the click. `rawId` goes out rather than `id`, which
 * keeps a numeric id a number; optional facts are left out instead of sent empty.
 */
async function tellChoice(
  extensions: BrowserExtensionService,
  page: MenuPage,
  { isEditable, linkUrl, srcUrl, selectionText, mediaType }: ContextMenuFacts,
  extensionId: string,
  { rawId, parentId, type, checked }: ExtensionMenuRecord,
): Promise<void> {
  const { view, projectId, boxId, tabId } = page;
  // The menu may outlive its page, so this is checked at the time of the pick, before anything is
  // read from the view.
  if (view.isDestroyed()) return;
  // Read before the wait below, so a navigation in the meantime does not change the address and
  // title that are reported.
  const { url, title } = view.navigation;
  // A failed lookup gives -1 and the click is still delivered. Without a bridge for the extension
  // the message is dropped.
  const id = await view.extensionTabId().catch(() => -1);
  await extensions.bridge(projectId, boxId, extensionId)?.push({
    kind: 'menu-click',
    info: {
      menuItemId: rawId,
      editable: isEditable,
      pageUrl: url,
      frameId: 0,
      ...(parentId !== null && { parentMenuItemId: parentId }),
      ...(linkUrl && { linkUrl }),
      ...(srcUrl && { srcUrl }),
      ...(selectionText.trim() && { selectionText }),
      ...(mediaType !== 'none' && { mediaType }),
      ...((type === 'checkbox' || type === 'radio') && { wasChecked: checked, checked: !checked }),
    },
    tab: {
      id,
      url,
      title,
      active: tabId === extensions.environment.browser.views.activeTabId,
      windowId: 0,
      index: 0,
    },
  });
}
