// The order of the window's places. Each joins its row or menu once a feature fills it.

const DOCK_SEATS = ['changes', 'git', 'files', 'terminal'] as const;
/** The last chosen of these has the dock's fifth seat; its menu draws a line between the groups. */
export const FIFTH_SEAT = [
  ['browser', 'plan', 'studio', 'display'],
  ['context', 'tasks', 'aside', 'note'],
] as const;
export const DOCK_TABS = [...DOCK_SEATS, ...FIFTH_SEAT.flat()];
export type DockTabId = (typeof DOCK_TABS)[number];
export const hasOwnSeat = (id: DockTabId): boolean => DOCK_SEATS.some((seat) => seat === id);

export const PROJECT_TABS = ['scopes', 'git', 'pull-requests', 'issues', 'deployments', 'studio', 'inbox'] as const;
export type ProjectTabId = (typeof PROJECT_TABS)[number];

export const SETTINGS_GROUPS = [
  { name: 'App', pages: ['general', 'notifications', 'keyboard', 'speech', 'search', 'ide'] },
  { name: 'Agents', pages: ['harnesses', 'providers', 'models', 'rules', 'utilities', 'memory', 'design'] },
  { name: 'Access', pages: ['vantles', 'cloud-accounts', 'secrets'] },
  { name: 'Data', pages: ['usage', 'archive', 'storage', 'about'] },
] as const;
export const SETTINGS_PAGES = SETTINGS_GROUPS.flatMap(({ pages }) => pages);
export type SettingsPageId = (typeof SETTINGS_PAGES)[number];
