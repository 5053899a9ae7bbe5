/*
 * Supplies chrome.contextMenus, whose changes travel over the line while click functions stay
 * here. Creating an item returns its id at once and sends a copy without the function. A click
 * comes back as a command, which runs the item's own function, if this context has one, and then
 * raises the shared event.
 */
import { asynchronous, type Callable, SuppliedEvent, supply } from './interfaces.ts';
import type { Line } from './line.ts';
import type { Handlers } from './preamble.ts';

const CONTEXTS = 'all page frame selection link editable image video audio launcher browser_action page_action action';
const TYPES = 'normal checkbox radio separator';
const enumOf = (names: string): Record<string, string> =>
  Object.fromEntries(names.split(' ').map((name) => [name.toUpperCase(), name]));

type ItemId = string | number;
type Item = Record<string, unknown> & { id?: ItemId; parentId?: ItemId };

export function supplyMenus(line: Line): Handlers {
  const onClicked = new SuppliedEvent();
  /** Of items that a page made; a worker forgets them with its end. */
  const clicks = new Map<unknown, Callable>();
  let unnamed = 0;
  // Functions can't be cloned for the channel, so onclick is left out. An id of 7 is sent as id
  // '7' and rawId 7, which keeps its type.
  const itemOf = ({ onclick: _onclick, parentId, id, ...item }: Item): Item => ({
    ...item,
    ...(id !== undefined && { id: String(id), rawId: id }),
    ...(parentId !== undefined && { parentId: String(parentId) }),
  });
  supply(chrome, 'contextMenus', {
    ACTION_MENU_TOP_LEVEL_LIMIT: 6,
    ContextType: enumOf(CONTEXTS),
    ItemType: enumOf(TYPES),
    onClicked,
    create(properties: Item, callback?: Callable) {
      // The line's id keeps the unnamed items of two pages apart, since each page counts from 1.
      const id = properties['id'] ?? `${line.id}:${(unnamed += 1)}`;
      if (typeof properties['onclick'] === 'function') clicks.set(id, properties['onclick'] as Callable);
      const contexts = properties['contexts'] ?? ['page'];
      const create = asynchronous(() => line.call('menus.create', itemOf({ ...properties, contexts, id })));
      // The extension gets an id and no promise, so the empty callback turns a failure into
      // lastError instead of an unhandled rejection.
      create(callback ?? (() => void 0));
      return id;
    },
    update: asynchronous((id: ItemId, changes: Item) => line.call('menus.update', String(id), itemOf(changes))),
    remove: asynchronous((id: ItemId) => line.call('menus.remove', String(id))),
    removeAll: asynchronous(() => line.call('menus.remove', null)),
  });
  return {
    'menu-click': ({ info, tab }) => {
      clicks.get(info['menuItemId'])?.(info, tab);
      onClicked.raise(info, tab);
    },
  };
}
