/*
 * Builds two menus as plain data, each item with a label, a choice and often whether it is
 * enabled. What cannot be done now is mostly greyed out and not removed, so the items keep their
 * places; the tab items, the offer and the install doors come and go as whole groups. Both
 * functions depend on nothing but their input and expect it to be validated, with names that are
 * not empty.
 */
import { cutText } from '../../../lib/text-bounds.ts';
import type {
  BrowserExtensionBarMenuChoice,
  BrowserExtensionBarMenuInput,
  BrowserExtensionMenuChoice,
  BrowserExtensionMenuInput,
} from '../../../lib/types/extension.ts';
import type { ChoiceItem } from '../../browser/menus/chrome-menus.ts';

const MAX_LABEL_LENGTH = 60;

/** Of one extension, on its button or its row. */
export function extensionMenu(input: BrowserExtensionMenuInput): ChoiceItem<BrowserExtensionMenuChoice>[] {
  const { extensionName: name, enabled, pinned, hasPopup, host, runsOnHost, tabControl, enabledInTab } = input;
  // A disabled extension, or one that does not run in this jar, has no page to open, whatever its
  // manifest offers.
  const canOpen = enabled && input.runsInJar;
  // Brings its own separator, so leaving the group out leaves no double line. The second item
  // names the action that reverses the present state.
  const tabItems: ChoiceItem<BrowserExtensionMenuChoice>[] = [
    'separator',
    { label: 'Enable only in this tab', choice: 'only-tab' },
    enabledInTab
      ? { label: 'Disable in this tab', choice: 'disable-tab' }
      : { label: 'Enable in this tab', choice: 'enable-tab' },
    { label: 'Use normal settings in all tabs', enabled: input.tabScoped, choice: 'reset-tabs' },
  ];
  // Unpinning is possible even at the pin cap, while pinning needs a pop-up and free room. For the
  // site item, label and choice both turn on runsOnHost and have to stay in step: with it false
  // and the host a.example, "Enable on a.example" goes with allow-site.
  return [
    { label: `Open ${name} popup`, enabled: hasPopup && canOpen, choice: 'open-popup' },
    { label: `Open ${name} setup page`, enabled: input.hasOptions && canOpen, choice: 'open-options' },
    'separator',
    { label: `${enabled ? 'Disable' : 'Enable'} ${name}`, choice: 'toggle-enabled' },
    {
      label: pinned ? `Unpin ${name}` : `Pin ${name} to header`,
      enabled: pinned || (hasPopup && !input.pinCapReached),
      choice: 'toggle-pin',
    },
    'separator',
    {
      label: host === undefined ? 'Disable on this site' : `${runsOnHost ? 'Disable' : 'Enable'} on ${host}`,
      enabled: host !== undefined && enabled,
      choice: runsOnHost ? 'block-site' : 'allow-site',
    },
    { label: 'Clear per-site rules', choice: 'clear-site-rules' },
    ...(tabControl ? tabItems : []),
    'separator',
    { label: 'Manage extensions', choice: 'manage' },
    { label: `Remove ${name}`, choice: 'remove' },
  ];
}

/** Of the toolbar's one button for all extensions. */
export function extensionBarMenu({
  extensions,
  offer,
  installDoors,
}: BrowserExtensionBarMenuInput): ChoiceItem<BrowserExtensionBarMenuChoice>[] {
  const offered = cutText(offer?.name ?? 'this extension', MAX_LABEL_LENGTH);
  // A verb is present only while something else than a plain install is to be shown, such as
  // "Installing". Its presence also greys the item out, so the offer cannot be chosen again.
  const verb = offer?.installVerb;
  const install: ChoiceItem<BrowserExtensionBarMenuChoice>[] = [
    { label: `${verb ?? 'Install'} ${offered}`, enabled: verb === undefined, choice: { kind: 'install-offer' } },
    'separator',
  ];
  const doors: ChoiceItem<BrowserExtensionBarMenuChoice>[] = [
    'separator',
    { label: 'Install from Chrome Web Store…', choice: { kind: 'install-webstore' } },
    { label: 'Install from Folder…', choice: { kind: 'install-folder' } },
  ];
  // An extension with neither a pop-up nor an options page is still listed, but cannot be chosen.
  const rows = extensions.map(({ id, name, hasPopup, hasOptions }) => ({
    label: cutText(name, MAX_LABEL_LENGTH),
    enabled: hasPopup || hasOptions,
    choice: { kind: 'extension' as const, extensionId: id },
  }));
  // The groups carry their separators on the side that faces the rows: the offer after itself, the
  // doors before. The middle is never empty, so no separator stands at an edge.
  return [
    ...(offer ? install : []),
    ...(rows.length > 0 ? rows : [{ label: 'No extensions run in this tab', enabled: false }]),
    ...(installDoors ? doors : []),
  ];
}
