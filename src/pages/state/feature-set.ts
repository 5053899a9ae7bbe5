/*
 * Flattens what the features contribute into one list per place, once, when the set is built. Tabs
 * and settings pages follow the fixed order of their id lists, while the other gathered lists keep
 * the order of the features. Some lists are derived from others, so the assignments depend on
 * their order: settings needs the pages and sections, and shortcuts needs the commands.
 */
import { PLAIN_SETTINGS } from '../../lib/settings/plain-settings.ts';
import type { SettingText } from '../../lib/settings/setting.ts';
import type { Command, Feature, NamedSetting } from '../feature.ts';
import { DOCK_TABS, PROJECT_TABS, SETTINGS_PAGES, type SettingsPageId } from './places.ts';

const PLACED_SETTINGS: readonly SettingText[] = Object.values(PLAIN_SETTINGS);

export type Shortcut = Command & { id: string; keys: string };
export type FoundSetting = NamedSetting & { page: SettingsPageId; pageName: string };

/** What all features add, place by place. */
export class FeatureSet {
  readonly all: readonly Feature[];
  readonly dockTabs;
  readonly pages;
  readonly projectTabs;
  readonly settingsPages;
  readonly settingsSections;
  readonly settings: readonly FoundSetting[];
  readonly cards;
  readonly answers;
  readonly toolRows;
  readonly commands;
  readonly shortcuts: readonly Shortcut[];

  constructor(all: readonly Feature[]) {
    // A feature that leaves a place out adds nothing to it.
    const gather = <T>(of: (feature: Feature) => readonly T[] | undefined): readonly T[] =>
      all.flatMap((feature) => of(feature) ?? []);
    this.all = all;
    this.dockTabs = inOrder(
      DOCK_TABS,
      gather(({ dockTabs }) => dockTabs),
    );
    this.pages = gather(({ pages }) => pages);
    this.projectTabs = inOrder(
      PROJECT_TABS,
      gather(({ projectTabs }) => projectTabs),
    );
    this.settingsPages = inOrder(
      SETTINGS_PAGES,
      gather(({ settingsPages }) => settingsPages),
    );
    this.settingsSections = gather(({ settingsSections }) => settingsSections);
    // For each page come its own settings, then those of its sections, then the placed ones. The
    // slash keeps ids apart that begin alike: page "a" takes "a/b" but not "ab/c". Settings of a
    // section whose page is not listed are left out.
    this.settings = this.settingsPages.flatMap((page) =>
      [page, ...this.settingsSections.filter((section) => section.page === page.id)]
        .flatMap(({ settings = [] }) => settings)
        .concat(PLACED_SETTINGS.filter(({ at }) => at?.startsWith(`${page.id}/`)))
        .map((setting) => ({ ...setting, page: page.id, pageName: page.name })),
    );
    this.cards = gather(({ cards }) => cards);
    this.answers = gather(({ answers }) => answers);
    this.toolRows = gather(({ toolRows }) => toolRows);
    this.commands = gather(({ commands }) => commands);
    this.shortcuts = this.commands.filter((command): command is Shortcut => Boolean(command.id && command.keys));
  }
}

/**
 * Walks the ids, not the places: ids a, b, c with places c, a give a, c. A place with an unlisted
 * id is dropped, and of two with the same id only the first is kept.
 */
function inOrder<T extends { id: string }>(ids: readonly string[], places: readonly T[]): readonly T[] {
  return ids.flatMap((id) => places.find((place) => place.id === id) ?? []);
}
