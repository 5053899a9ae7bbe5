/*
 * Runs the validators through two tables, one of inputs that are accepted with their exact result,
 * one of inputs that are refused with a part of the message. Each row wraps its call in a
 * function, so that nothing runs, or throws, before its own test does.
 */
import { expect, test } from 'vitest';
import { validateSiteDataScopes, validateSiteMenuOrigin } from './ids.ts';
import {
  validateBrowserBoxMenuInput,
  validateBrowserTabContextMenuInput,
  validateBrowserTabSelectionMenuInput,
} from './menu-inputs.ts';
import { validateInspectorMarkers, validateScrollbarTheme, validateTransportValue } from './page-values.ts';
import { popupWindowViewport, validateBounds, validateViewportRequest } from './viewports.ts';

/**
 * Its sides match no preset and no expected result, so a request that wrongly fell back to it
 * would fail the comparison.
 */
const current = { width: 500, height: 400 };
/**
 * Valid as it stands; rows spread it and change one thing, so a refusal can only come from that
 * change.
 */
const marker = { id: 'm1', number: 1, comment: '', selector: 'h1' };
/**
 * All the flags that the tab context menu demands. With them in place, its row below gets as far
 * as the missing groupId.
 */
const flags = {
  bookmarkAvailable: true,
  bookmarked: false,
  pinned: false,
  hibernated: false,
  active: true,
  canReopenClosedTab: false,
};

// toStrictEqual also tells an absent key from an undefined one, which matters for the marker whose
// frame is null. In the first row 'height' has no number and takes the default 800; in the fifth
// 239.6 is rounded to 240 before the range is checked.
test.each<[() => unknown, unknown]>([
  [() => popupWindowViewport(' innerWidth=500px,height,left=9'), { width: 500, height: 800 }],
  [() => popupWindowViewport('width=1,height=99999'), { width: 240, height: 1920 }],
  [() => popupWindowViewport('left=10,top=20'), null],
  [() => validateViewportRequest({ preset: 'mobile', width: 9 }, current), { width: 390, height: 844 }],
  [() => validateViewportRequest({ width: 239.6, height: 300 }, current), { width: 240, height: 300 }],
  [() => validateInspectorMarkers([{ ...marker, frame: null, more: 1 }]), [marker]],
  [() => [validateTransportValue('rate', 0.1), validateTransportValue('play', 'x')], [0.1, 0]],
  [() => validateSiteDataScopes(['cache', 'cache']), ['cache']],
  [() => ['https://a.example/x', 'about:blank', ''].map(validateSiteMenuOrigin), ['https://a.example', null, null]],
  [
    () => validateBrowserBoxMenuInput({ boxes: [{ id: 'box:a' }, { id: 'box:a', name: 'Twin' }] }),
    { scopeLabel: 'This conversation', boxes: [{ id: 'box:a', name: 'Untitled box' }], currentBoxId: null },
  ],
])('accepts %s', (validate, expected) => expect(validate()).toStrictEqual(expected));

// toThrow with a string looks for that text inside the message, so a row may give only the
// beginning or the end. The row with 3840.5 is refused because it rounds to 3841, and
// 'constructor' shows that an inherited property name is no preset.
test.each<[() => unknown, string]>([
  [
    () => validateViewportRequest({ preset: 'constructor' }, current),
    'Browser viewport preset must be one of: mobile,',
  ],
  [() => validateViewportRequest({ width: 300 }, current), 'Browser viewport needs both a width and a height'],
  [
    () => validateViewportRequest({ width: 3840.5, height: 300 }, current),
    'Browser viewport width must be between 240 and 3840',
  ],
  [
    () => validateBounds({ x: 0.5, y: 0, width: 0, height: 0 }),
    'Browser bounds must contain non-negative integer coordinates',
  ],
  [() => validateInspectorMarkers([{ ...marker, number: 41 }]), 'Inspector marker number is invalid'],
  [() => validateTransportValue('seek', '1'), 'A browser seek must name a non-negative number of seconds'],
  [() => validateSiteDataScopes(['history']), 'Browser site data scope is invalid: history'],
  [() => validateScrollbarTheme({ thumb: '#000 } body { display: none', thumbHover: '#000' }), 'colours are invalid'],
  [
    () => validateBrowserTabSelectionMenuInput({ selectedCount: 2, canCreateGroup: true, groups: [{ id: 'group:' }] }),
    'Browser tab selection group ID is invalid',
  ],
  [
    () => validateBrowserTabContextMenuInput({ tabId: 'browser:a', ...flags }),
    'Browser tab context menu group ID is invalid',
  ],
])('refuses %s', (validate, message) => expect(validate).toThrow(message));
