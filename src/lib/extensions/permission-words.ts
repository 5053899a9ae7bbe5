/** What a permission lets an extension do, for those that a person would want to know of. */
const WORDS: Readonly<Record<string, string>> = {
  activeTab: 'Read and change the page on which you press its button',
  bookmarks: 'Read and change your bookmarks',
  clipboardRead: 'Read the clipboard',
  clipboardWrite: 'Write to the clipboard',
  cookies: 'Read cookies, with which you are signed in, of the sites below',
  declarativeNetRequest: 'Block and change what pages load',
  declarativeNetRequestWithHostAccess: 'Block and change what pages load',
  downloads: 'See and stop your downloads',
  geolocation: 'Know where you are',
  history: 'Read and change the history',
  management: 'Manage other extensions',
  nativeMessaging: 'Talk to its program on this computer',
  notifications: 'Show notifications',
  proxy: 'Choose the way of all traffic',
  scripting: 'Run its code in the sites below',
  tabs: 'See the addresses of your tabs',
  userScripts: 'Run scripts that you add to it',
  webNavigation: 'See which pages you open',
  webRequest: 'See what pages load',
};

const ALL_SITES = new Set(['<all_urls>', '*://*/*', 'http://*/*', 'https://*/*']);

/** In the order of the manifest; what says the same stands once. */
export function permissionLines(permissions: readonly string[]): string[] {
  const isSite = (permission: string): boolean => permission === '<all_urls>' || permission.includes('://');
  const sites = permissions.filter(isSite);
  const reach = sites.some((site) => ALL_SITES.has(site)) ? 'every site' : [...new Set(sites.map(hostOf))].join(', ');
  const lines = permissions.filter((each) => !isSite(each)).flatMap((permission) => WORDS[permission] ?? []);
  return [...new Set(lines), ...(reach ? [`Read and change your data on ${reach}`] : [])];
}

const hostOf = (pattern: string): string => /:\/\/(?:\*\.)?([^/]+)/.exec(pattern)?.[1] ?? pattern;

/** What a newer version may do that the user has not agreed to yet. */
export function addedPermissionLines(before: readonly string[], after: readonly string[]): string[] {
  const known = permissionLines(before);
  return permissionLines([...before, ...after]).filter((line) => !known.includes(line));
}
