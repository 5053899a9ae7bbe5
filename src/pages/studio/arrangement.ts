/*
 * Sorts screens and parts them into their groups for display, and moves an entry of a list by one
 * place. All screens are sorted once and then filtered by group, so every group keeps the chosen
 * order. The lists passed in stay unchanged.
 */
import type { DesignScreen, ScreenBoard, ScreenOrder } from '../../lib/types/design.ts';

export interface ScreenGroupShown<Screen> {
  /** Null for the screens that are in no group. */
  id: string | null;
  name: string;
  collapsed: boolean;
  screens: Screen[];
}

type Compare = (one: DesignScreen, other: DesignScreen) => number;

const byName: Compare = (one, other) => one.name.localeCompare(other.name);
const newestFirst: Compare = (one, other) => other.updatedAt - one.updatedAt;

/** The screens as the person has arranged them; those without a place come first. */
export function arrangeScreens<Screen extends DesignScreen>(
  screens: readonly Screen[],
  { groups, placements, order }: Pick<ScreenBoard, 'groups' | 'placements' | 'order'>,
): ScreenGroupShown<Screen>[] {
  const places = new Map(placements.map((each) => [each.entry, each]));
  // Placed before position 0; several screens without a place tie, and the stable sort keeps their
  // incoming order.
  const positionOf = ({ entry }: DesignScreen): number => places.get(entry)?.position ?? -1;
  const compare: Record<ScreenOrder, Compare> = {
    latest: newestFirst,
    oldest: (one, other) => newestFirst(other, one),
    name: byName,
    'name-desc': (one, other) => byName(other, one),
    custom: (one, other) => positionOf(one) - positionOf(other),
  };
  const sorted = screens.toSorted(compare[order]);
  const groupOf = ({ entry }: DesignScreen): string | null => places.get(entry)?.groupId ?? null;
  const loose = sorted.filter((screen) => groupOf(screen) === null);
  // With no groups and no screens, one empty "Screens" group still comes back.
  return [
    ...(loose.length > 0 || groups.length === 0
      ? [{ id: null, name: groups.length > 0 ? 'Without a group' : 'Screens', collapsed: false, screens: loose }]
      : []),
    ...groups.map(({ id, name, collapsed }) => ({
      id,
      name,
      collapsed,
      screens: sorted.filter((screen) => groupOf(screen) === id),
    })),
  ];
}

/** The list with one of its entries moved by a place. */
export function shifted(entries: readonly string[], entry: string, by: -1 | 1): string[] {
  const at = entries.indexOf(entry);
  const to = at + by;
  // A missing entry needs its own check: -1 moved by 1 would give 0, a valid place.
  if (at < 0 || to < 0 || to >= entries.length) return [...entries];
  // `to` counts after the removal: moving a by 1 in [a, b, c] leaves [b, c], then gives [b, a, c].
  return entries.toSpliced(at, 1).toSpliced(to, 0, entry);
}
