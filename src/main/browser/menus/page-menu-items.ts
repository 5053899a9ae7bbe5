/*
 * Builds the right-click menu of a web page as plain data: the facts about the click and the
 * context of the browser go in, and items that carry a PageCommand come out. Sections for
 * spelling, editing, links, media and selection each come back empty when they don't apply, and
 * joinSections puts separators between those that are left. Nothing is run here. An address from
 * the page is validated before it goes into a command that opens or downloads it, but is copied
 * just as the page gave it.
 */
import { validateOptionalBrowserUrl } from '../../../lib/browser/addresses.ts';
import { misspelled, type WordPlace } from '../../../lib/spelling/misspelled.ts';
import { MAX_SUGGESTIONS, type WordList } from '../../../lib/spelling/word-list.ts';
import { cutText } from '../../../lib/text-bounds.ts';
import type { PeekMedia } from '../../../lib/types/browser/browser-windows.ts';
import type { NamedChoice } from '../../../lib/types/browser/browser.ts';
import type { ContextMenuFacts, EditCommand } from '../../../shell/index.ts';
import type { ChoiceItem } from './chrome-menus.ts';

const MAX_QUOTED_LENGTH = 32;

/**
 * The run field tells the variants apart, so a switch on it gives access to the data of that
 * variant. A new variant also has to be handled where commands are run.
 */
export type PageCommand =
  | { readonly run: 'back' | 'forward' | 'reload' | 'hardReload' }
  | { readonly run: 'savePage' | 'print' | 'viewSource' | 'copyPageAddress' | 'copyImage' | 'inspectElement' }
  | { readonly run: 'edit'; readonly command: EditCommand }
  | { readonly run: 'replaceWord'; readonly word: WordPlace; readonly by: string }
  | { readonly run: 'copyText' | 'searchFor'; readonly text: string }
  | { readonly run: 'openInNewTab'; readonly url: string; readonly boxId?: string }
  | { readonly run: 'openInSidePanel' | 'download'; readonly url: string }
  | { readonly run: 'openPeekWindow'; readonly url: string; readonly media: PeekMedia | null };

export interface PageMenuContext {
  readonly canGoBack: boolean;
  readonly canGoForward: boolean;
  readonly searchEngineName: string;
  readonly boxes: readonly NamedChoice[];
  readonly canPeek: boolean;
  readonly hasSidePanel: boolean;
}

type Items = ChoiceItem<PageCommand>[];

/**
 * The items are arguments, so they are built even when the condition fails. Their expressions must
 * therefore work in that case too.
 */
const when = (condition: unknown, ...items: Items): Items => (condition ? items : []);
const edit = (label: string, command: EditCommand, enabled = true): ChoiceItem<PageCommand> => ({
  label,
  enabled,
  choice: { run: 'edit', command },
});

/**
 * Empty sections are dropped before separators are placed, so none appears at the start, at the
 * end or twice in a row. The sections [a], [] and [b, c] give a, separator, b, c.
 */
export function joinSections<Item>(...sections: (readonly Item[])[]): (Item | 'separator')[] {
  return sections
    .filter((items) => items.length > 0)
    .flatMap<Item | 'separator'>((items, at) => (at ? ['separator', ...items] : items));
}

/**
 * Also serves as a whole menu of its own. None of its commands needs the place of a click.
 */
export function buildBrowserPageMenuItems({ canGoBack, canGoForward }: PageMenuContext, selectAll = true): Items {
  return [
    { label: 'Back', enabled: canGoBack, choice: { run: 'back' } },
    { label: 'Forward', enabled: canGoForward, choice: { run: 'forward' } },
    'separator',
    { label: 'Reload', choice: { run: 'reload' } },
    { label: 'Hard Reload', choice: { run: 'hardReload' } },
    'separator',
    { label: 'Save Page As…', choice: { run: 'savePage' } },
    { label: 'Print…', choice: { run: 'print' } },
    { label: 'View Page Source', choice: { run: 'viewSource' } },
    'separator',
    { label: 'Copy Page Address', choice: { run: 'copyPageAddress' } },
    ...when(selectAll, edit('Select All', 'selectAll')),
  ];
}

/**
 * The order of the sections is their order in the menu. In an editable field the editing section
 * already has Copy and Select All, so the selection section and the page's own Select All are left
 * out.
 */
export function buildBrowserContextMenuItems(
  facts: ContextMenuFacts,
  context: PageMenuContext,
  spelling: Pick<WordList, 'isMisspelled' | 'suggestions'>,
): Items {
  return joinSections<ChoiceItem<PageCommand>>(
    buildSpellingItems(facts, spelling),
    facts.isEditable ? buildEditingItems(facts) : [],
    buildLinkItems(facts, context),
    buildMediaItems(facts, context),
    facts.isEditable ? [] : buildSelectionItems(facts, context),
    buildBrowserPageMenuItems(context, !facts.isEditable),
    [{ label: 'Inspect Element', choice: { run: 'inspectElement' } }],
  );
}

function buildSpellingItems(
  { writing }: ContextMenuFacts,
  spelling: Pick<WordList, 'isMisspelled' | 'suggestions'>,
): Items {
  if (!writing) return [];
  const wrong = misspelled(writing.text, null, (word) => spelling.isMisspelled(word));
  // Both ends count as part of the word. For a word from 4 to 9, a caret at 4 or at 9 still finds
  // it, and one at 10 doesn't.
  const word = wrong.find(({ from, to }) => from <= writing.at && writing.at <= to);
  if (!word) return [];
  const suggestions = spelling.suggestions(word.word).slice(0, MAX_SUGGESTIONS);
  // The command carries the place of the word along with its replacement, so the right occurrence
  // can be changed. A misspelled word without suggestions adds nothing to the menu.
  return suggestions.map((by) => ({ label: by, choice: { run: 'replaceWord', word, by } }));
}

/**
 * Both paste entries hang on the same flag. Entries that can't be used are disabled, not removed,
 * so the section keeps its layout.
 */
function buildEditingItems({ editFlags: flags }: ContextMenuFacts): Items {
  return [
    edit('Undo', 'undo', flags.canUndo),
    edit('Redo', 'redo', flags.canRedo),
    'separator',
    edit('Cut', 'cut', flags.canCut),
    edit('Copy', 'copy', flags.canCopy),
    edit('Paste', 'paste', flags.canPaste),
    edit('Paste and Match Style', 'pasteAndMatchStyle', flags.canPaste),
    edit('Delete', 'delete', flags.canDelete),
    'separator',
    edit('Select All', 'selectAll', flags.canSelectAll),
  ];
}

function buildLinkItems({ linkUrl, linkText }: ContextMenuFacts, context: PageMenuContext): Items {
  if (!linkUrl) return [];
  // Trimming just decides whether there is text to offer, as for a link around an image. What gets
  // copied is the untrimmed text.
  const copies: Items = [
    ...when(linkText.trim(), { label: 'Copy Link Text', choice: { run: 'copyText', text: linkText } }),
    { label: 'Copy Link Address', choice: { run: 'copyText', text: linkUrl } },
  ];
  const url = validateOptionalBrowserUrl(linkUrl);
  // An address that the browser won't open can still be copied, so the copy entries are all that
  // is left for such a link.
  if (!url) return copies;
  return [
    { label: 'Open Link in New Tab', choice: { run: 'openInNewTab', url } },
    ...when(context.boxes.length, {
      label: 'Open Link in Box',
      submenu: context.boxes.map(({ id, name }) => ({ label: name, choice: { run: 'openInNewTab', url, boxId: id } })),
    }),
    ...when(context.canPeek, { label: 'Peek at Link', choice: { run: 'openPeekWindow', url, media: null } }),
    ...when(context.hasSidePanel, { label: 'Open in Side Panel', choice: { run: 'openInSidePanel', url } }),
    ...copies,
    { label: 'Save Link As…', choice: { run: 'download', url } },
  ];
}

function buildMediaItems({ mediaType: media, srcUrl }: ContextMenuFacts, { canPeek }: PageMenuContext): Items {
  if (media === 'none' || !srcUrl) return [];
  // The check above has ruled out 'none', so the lookup finds a noun for each remaining media
  // type.
  const noun = { image: 'Image', video: 'Video', audio: 'Audio' }[media];
  // Copying the content itself is offered for images alone. Video and audio just get their address
  // copied.
  const copies: Items = [
    ...when(media === 'image', { label: 'Copy Image', choice: { run: 'copyImage' } }),
    { label: `Copy ${noun} Address`, choice: { run: 'copyText', text: srcUrl } },
  ];
  const url = validateOptionalBrowserUrl(srcUrl);
  if (!url) return copies;
  // The peek command names the media type here, where a link passes null.
  return [
    { label: `Open ${noun} in New Tab`, choice: { run: 'openInNewTab', url } },
    ...when(canPeek, { label: `Peek at ${noun}`, choice: { run: 'openPeekWindow', url, media } }),
    ...copies,
    { label: `Save ${noun} As…`, choice: { run: 'download', url } },
  ];
}

function buildSelectionItems({ selectionText }: ContextMenuFacts, { searchEngineName }: PageMenuContext): Items {
  // The search uses the trimmed text in full. Just the label is shortened: runs of white space,
  // line breaks included, become one space, and the result is cut to MAX_QUOTED_LENGTH. A
  // selection of nothing but white space yields no items.
  const text = selectionText.trim();
  const quoted = cutText(text.replaceAll(/\s+/g, ' '), MAX_QUOTED_LENGTH, '…');
  return when(text, edit('Copy', 'copy'), {
    label: `Search ${searchEngineName} for "${quoted}"`,
    choice: { run: 'searchFor', text },
  });
}
