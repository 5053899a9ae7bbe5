/*
 * Shows a menu at the point held in `film.menuAt`, which also decides whether it is there at all.
 * The entries depend on the selection, which should already be the thing under the pointer, as
 * `Remove` acts on what is selected.
 */
import { Menu as BaseMenu } from '@base-ui/react/menu';
import { useStore } from '../state/store.ts';
import { Entries } from '../ui/menu.tsx';
import type { FilmActions } from './film-actions.ts';
import type { FilmEdit } from './film-edit.ts';

/** What a right click on the picture offers for the thing under it. */
export function PictureMenu({ film, actions }: { film: FilmEdit; actions: FilmActions }) {
  const point = useStore(film.menuAt);
  const selection = useStore(film.selection);
  if (!point) return null;
  // Stands in for an element, as the menu belongs to a point. That point is a share of the
  // picture: x 0.5 in a place 800 wide starting at 100 gives 500. Measuring on request keeps it
  // right after a resize.
  const anchor = {
    getBoundingClientRect(): DOMRect {
      const { left, top, width, height } =
        document.querySelector('.film-stage .view-place')?.getBoundingClientRect() ?? new DOMRect();
      return new DOMRect(left + point.x * width, top + point.y * height, 0, 0);
    },
  };
  const isClip = selection?.kind === 'clip';
  const entries = [
    ...(isClip ? [{ label: 'Split at the playhead', run: () => actions.split() }] : []),
    { label: 'Remove', run: () => actions.remove(false) },
    ...(isClip
      ? [
          { label: 'Remove and close the gap', run: () => actions.remove(true) },
          { label: 'Cut from all tracks', run: () => actions.cut() },
        ]
      : []),
    { label: 'Cover an area', apart: true, run: () => film.coverArea() },
    { label: 'Add a caption', run: () => actions.addCaption() },
  ];
  // Drawn open; closing clears the point, which removes the menu.
  return (
    <BaseMenu.Root open modal={false} onOpenChange={(open) => !open && film.menuAt.set(null)}>
      <BaseMenu.Portal>
        <BaseMenu.Positioner className="floating" anchor={anchor} align="start">
          <BaseMenu.Popup className="menu" finalFocus={false}>
            <Entries entries={entries} />
          </BaseMenu.Popup>
        </BaseMenu.Positioner>
      </BaseMenu.Portal>
    </BaseMenu.Root>
  );
}
