/*
 * Tests the input validators by themselves and then the menus built from validated input. The menu
 * tests send partial objects through the validators first, so they also hold the defaults for
 * fields that were left out. Menus are compared as lists of labels, without separators.
 */
import { expect, test } from 'vitest';
import {
  parseJarList,
  parseSiteHostList,
  validateBrowserExtensionBarMenuInput,
  validateBrowserExtensionMenuInput,
  validateExtensionInstallInput,
  validateExtensionUpdatePatch,
} from './extension-inputs.ts';
import { extensionBarMenu, extensionMenu } from './extension-menus.ts';

test('what pages send about extensions is checked', () => {
  const install = { installId: 'i1', source: 'folder', value: ' /x ' };
  expect(validateExtensionInstallInput(install)).toEqual({ ...install, value: '/x', boxes: [] });
  // The empty text is a valid entry beside real boxes, and both are kept once.
  expect(parseJarList(['', '', 'box:a', 'box:a'])).toEqual(['', 'box:a']);
  expect(parseSiteHostList(['*.Shop.example ', 'shop.example'])).toEqual(['shop.example']);
  // Each pair holds a call and the exact message it has to throw, so a refusal by the wrong check
  // fails the test too.
  const refused: [() => unknown, string][] = [
    [() => validateExtensionInstallInput([]), 'Browser extension install input is invalid'],
    [
      () => validateExtensionInstallInput({ ...install, source: 'x' }),
      'Browser extension install source must be webstore or folder',
    ],
    [() => validateExtensionInstallInput({ ...install, value: '  ' }), 'Browser extension install value is invalid'],
    [() => parseJarList(['group:a']), 'Browser extension jar list names an invalid box'],
    [() => parseSiteHostList(['shop.example:80']), 'Browser extension site is invalid'],
    [() => parseSiteHostList(['shop.*']), 'Browser extension site is invalid'],
    [() => validateExtensionUpdatePatch({ name: 'x' }), 'Browser extension update changed nothing'],
    [() => validateExtensionUpdatePatch({ enabled: 1 }), 'Browser extension enabled flag is invalid'],
    [
      () => validateBrowserExtensionMenuInput({ extensionId: 'a', extensionName: 'x'.repeat(201) }),
      'Browser extension menu extension name is invalid',
    ],
  ];
  for (const [check, message] of refused) expect(check).toThrow(new TypeError(message));
});

test('the menus offer what can be done', () => {
  // A leading "- " marks an item that is greyed out. An item that does not state whether it is
  // enabled counts as enabled.
  const items = (input: object) =>
    extensionMenu(validateBrowserExtensionMenuInput({ extensionId: 'a', extensionName: 'Notes', ...input })).flatMap(
      (item) => (item === 'separator' ? [] : [`${item.enabled === false ? '- ' : ''}${item.label}`]),
    );
  // No host was given, so the site item is off and has its general wording. The setup page is off
  // because hasOptions is absent, and pinning because the cap is reached although there is a
  // pop-up.
  expect(items({ enabled: true, hasPopup: true, pinCapReached: true })).toEqual([
    'Open Notes popup',
    '- Open Notes setup page',
    'Disable Notes',
    '- Pin Notes to header',
    '- Disable on this site',
    'Clear per-site rules',
    'Manage extensions',
    'Remove Notes',
  ]);
  // The site is blocked here, so its item offers the opposite. Nothing is set for single tabs,
  // which leaves the reset greyed out.
  const tab = items({ enabled: true, pinned: true, host: 'a.example', runsOnHost: false, tabControl: true });
  expect(tab).toEqual(
    expect.arrayContaining(['Unpin Notes', 'Enable on a.example', '- Use normal settings in all tabs']),
  );

  const bar = (input: object) =>
    extensionBarMenu(validateBrowserExtensionBarMenuInput({ extensions: [], ...input })).flatMap((item) =>
      item === 'separator' ? [] : [item.label],
    );
  expect(bar({ offer: {}, installDoors: true })).toEqual([
    'Install this extension',
    'No extensions run in this tab',
    'Install from Chrome Web Store…',
    'Install from Folder…',
  ]);
  // One entry above the limit of 60, with names of 99 characters that are cut to 60.
  const many = Array.from({ length: 61 }, (_, index) => ({ id: `${index}`, name: 'x'.repeat(99) }));
  expect(bar({ extensions: many, offer: { name: 'Notes', installVerb: 'Installing' } })).toEqual([
    'Installing Notes',
    ...Array<string>(60).fill('x'.repeat(60)),
  ]);
});
