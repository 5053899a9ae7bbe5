/** Channels on a project's files that a machine carries out itself, for a thread that runs there. */
const FILE_CHANNELS = new Set([
  'projectFiles:list',
  'projectFiles:search',
  'projectFiles:getInfo',
  'projectFiles:measure',
  'projectFiles:read',
  'projectFiles:save',
  'projectFiles:createFile',
  'projectFiles:createDirectory',
  'projectFiles:rename',
  'projectFiles:delete',
  'projectFiles:bringBack',
  'projectFiles:resolveCitations',
  'projectFiles:citationsExist',
  // Only its search of the text: language servers run where the app does.
  'projectFiles:ide',
]);
/** They are about the app's own vault and folders, and the editors of this computer. */
const APP_CHANNELS = new Set([
  'git:getCredentialStatus',
  'git:setCredential',
  'git:removeCredential',
  'git:cloneHandoff',
  'git:openInEditor',
]);
const REMOTE_CHANNELS = new Set([
  'git:fetch',
  'git:fetchBranch',
  'git:pull',
  'git:pullIntegrate',
  'git:push',
  'git:deleteRemoteBranch',
  'git:syncWith',
  'git:preparePrResolve',
  'git:finishPrResolve',
]);
/** Git runs the hooks of the repository for these, such as all its tests before a commit. */
const HOOK_CHANNELS = new Set([
  'git:commit',
  'git:amend',
  'git:removeCommitChanges',
  'git:deleteCommit',
  'git:merge',
  'git:rebase',
  'git:rebaseAction',
  'git:checkout',
  'git:createBranch',
  'git:createTrackingBranch',
]);
/** What is staged, by hand or by what they bring. */
const INDEX_CHANNELS = new Set([
  ...HOOK_CHANNELS,
  'git:pull',
  'git:pullIntegrate',
  'git:syncWith',
  'git:preparePrResolve',
  'git:finishPrResolve',
  'git:stage',
  'git:unstage',
  'git:discard',
  'git:restoreFiles',
  'git:reset',
  'git:stash',
  'git:popStash',
  'git:abortMerge',
  'git:abortRebase',
  'git:saveConflictResolution',
  'git:resolveConflicted',
  'git:acceptConflictSide',
]);

/** Whether a channel of the app is carried out where the thread's checkout is. */
export function runsAtCheckout(channel: string): boolean {
  return FILE_CHANNELS.has(channel) || (channel.startsWith('git:') && !APP_CHANNELS.has(channel));
}

/** Such an operation needs the user's identity for the remote. */
export function reachesGitRemote(channel: string): boolean {
  return REMOTE_CHANNELS.has(channel);
}

/** Such an operation may take long, so nothing else must wait behind it. */
export function mayTakeLong(channel: string): boolean {
  return REMOTE_CHANNELS.has(channel) || HOOK_CHANNELS.has(channel);
}

/** Such operations take turns: a file that is staged while the hooks of a commit run would go into that commit. */
export function changesIndex(channel: string): boolean {
  return INDEX_CHANNELS.has(channel);
}

/** These involve this computer: its files, its dialogs and its browser. */
const SHARED_CHANNELS = new Set([
  'projectFiles:importPaths',
  'projectFiles:dropPaths',
  'projectFiles:paste',
  'projectFiles:saveAs',
  'directoryPreview:open',
]);

/** Whether a channel works for the checkout of a thread on another machine. */
export function isRootChannel(channel: string): boolean {
  return SHARED_CHANNELS.has(channel) || runsAtCheckout(channel);
}
