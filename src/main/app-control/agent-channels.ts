import { invokeContracts, type InvokeChannel } from '../../lib/ipc/contracts.ts';
import type { AppConfig } from '../../lib/types/app-config.ts';
import { isRecord } from '../../lib/validation.ts';

/**
 * A channel is closed to agents until it stands here. None may stand here that answers a card or approves for the user,
 * that reads or stores a key, that acts with the user's sign-in to another service, that runs a command or installs a
 * program, or that reads or writes arbitrary files.
 */
const OPEN_CHANNELS: readonly InvokeChannel[] = [
  'project:list',
  'project:get',
  'project:search',
  'project:findByPath',
  'project:create',
  'project:reorder',
  'project:setPinned',
  'project:clearIcon',
  'project:openInEditor',
  'project:delete',
  'thread:list',
  'thread:listAll',
  'thread:listRecent',
  'thread:get',
  'thread:create',
  'thread:fork',
  'thread:forkOrigin',
  'thread:update',
  'thread:updateSettings',
  'thread:loadMessages',
  'thread:loadUserMessages',
  'thread:markRead',
  'thread:markUnread',
  'thread:setPinned',
  'thread:setBookmarked',
  'thread:reorder',
  'thread:harnessUsage',
  'thread:delete',
  'threads:search',
  'agent:sendPrompt',
  'agent:steerPrompt',
  'agent:retry',
  'agent:abort',
  'agent:compactSession',
  'agent:getSessionStatus',
  'agent:listArtifacts',
  'agent:listProcesses',
  'agent:listCommands',
  'agent:listProviders',
  'agent:deleteMessages',
  'archive:list',
  'archive:set',
  'scope:getBoard',
  'scope:create',
  'scope:updateAppearance',
  'scope:setPinned',
  'scope:setArchive',
  'scope:worktree:health',
  'checkpoint:list',
  'checkpoint:latestSummary',
  'checkpoint:diff',
  'checkpoint:rollback',
  'checkpoint:redo',
  'checkpoint:rollbackPaths',
  'checkpoint:redoPaths',
  'projectFiles:list',
  'projectFiles:search',
  'projectFiles:getInfo',
  'projectActions:list',
  // Notes are read by people alone: an agent may leave a new one.
  'note:createSticky',
  'plan:get',
  'checklist:get',
  'checklist:updateItem',
  'config:get',
  'config:update',
  'notification:listInbox',
  'notification:dismissInbox',
  'notification:clearInbox',
  'account:getLocalUsage',
  'providers:getStatus',
  'storageManager:usage',
  'capabilities:listContext',
  'capabilities:listAll',
  'utilities:list',
  'utilities:search',
  'utilities:listSkillMarket',
  'utilities:listSkillLocations',
  'plugins:list',
  'plugins:listInstalled',
  'git:status',
  'git:log',
  'git:branches',
  'git:listStashes',
  'git:stage',
  'git:unstage',
  'git:createBranch',
  'git:checkout',
  'git:commit',
  'git:discard',
  'assistant:list',
  'assistant:get',
  'assistant:listTasks',
  'followUps:list',
  'memory:getMergedEntries',
  'memory:searchEntries',
  'memory:createProposal',
  'prd:getActive',
  'brainstorm:getActive',
  'spec:getActive',
  'assignment:getActive',
  'audit:getActive',
  'design:projectWork',
  'design:screens',
  'updater:getStatus',
];

export const AGENT_CHANNELS: readonly string[] = OPEN_CHANNELS;

const DESTRUCTIVE_VERB = /[:.](delete|remove|clear|discard|rollback|redo)/;

/** They set the thread in their first two arguments to work, at that thread's own permission level. */
export const WORK_CHANNELS: readonly string[] = [
  'agent:sendPrompt',
  'agent:steerPrompt',
  'agent:retry',
  'agent:compactSession',
  'thread:updateSettings',
  'thread:update',
  'thread:fork',
] satisfies InvokeChannel[];

export const CHANNEL_ARGUMENT_HINTS: Readonly<Record<string, string>> = {
  'project:list': '[]',
  'project:get': '[projectId]',
  'project:create': '[{ name, path }]',
  'project:setPinned': '[projectId, pinned]',
  'thread:list': '[projectId]',
  'thread:listRecent': '[{ projectId?, limit?, offset? }?]',
  'thread:get': '[projectId, threadId]',
  'thread:create': '[{ projectId, providerId, title }]',
  'thread:fork': '[projectId, threadId, title]',
  'thread:update': '[projectId, threadId, { title? }]',
  'thread:updateSettings': '[projectId, threadId, settings]; the whole settings, as thread:get answers them',
  'thread:loadMessages': '[projectId, threadId, before?, limit?]',
  'thread:setPinned': '[projectId, threadId, pinned]',
  'thread:setBookmarked': '[projectId, threadId, bookmarked]',
  'thread:delete': '[projectId, threadId]',
  'threads:search': '[query, { projectId?, limit? }?]',
  'agent:sendPrompt': '[projectId, threadId, { harnessId, providerId, modelId, permissionLevel? }, text, []]',
  'agent:steerPrompt': '[projectId, threadId, text, []]',
  'agent:abort': '[projectId, threadId]',
  'scope:getBoard': '[projectId]',
  'checkpoint:list': '[projectId, threadId]',
  'checkpoint:rollback':
    '[projectId, threadId, checkpointId]; undoes all that its message led to and answers the turns; `left` names the files that stay',
  'checkpoint:redo': '[projectId, threadId, checkpointId]; brings back what was undone of it',
  'note:createSticky':
    '[{ title, color, iconType: null, customSvg: null, imagePath: null }, body]; color as "#ffcc00"; leaves the user a note, which no agent can read or change',
  'config:update': '[patch]; only the look of the app and its conveniences can be changed',
} satisfies Partial<Record<InvokeChannel, string>>;

/** Every other setting is the user's own: what agents may do and are told, and which programs the app starts. */
const AGENT_SETTINGS: readonly string[] = [
  'theme',
  'fontFamily',
  'appFontSize',
  'contrastLevel',
  'zoomLevel',
  'inAppNotificationSound',
  'switcherTerminalTabs',
  'switcherFileTabs',
  'switcherThreadBrowserTabs',
  'keepAwakeWhileWorking',
] satisfies (keyof AppConfig)[];

/** The variables and flags of these programs may hold keys. */
const SETTINGS_WITH_KEYS: readonly string[] = ['ideLanguageServers', 'llamaCppServers'] satisfies (keyof AppConfig)[];

export function isForbiddenChannel(channel: string): boolean {
  return !AGENT_CHANNELS.includes(channel) && invokeContracts.some((contract) => Object.hasOwn(contract, channel));
}

export function isDestructive(channelOrAction: string): boolean {
  return DESTRUCTIVE_VERB.test(channelOrAction);
}

/** At Auto Review. Agents may write in a project's folder, so one of their own choice would open any folder to them. */
export function needsConsent(channelOrAction: string): boolean {
  return isDestructive(channelOrAction) || channelOrAction === 'project:create';
}

export function withoutKeyBearingSettings(config: unknown): unknown {
  if (typeof config !== 'object' || config === null) return config;
  return Object.fromEntries(Object.entries(config).filter(([key]) => !SETTINGS_WITH_KEYS.includes(key)));
}

export function withoutUserOwnedSettings(patch: unknown): unknown {
  if (typeof patch !== 'object' || patch === null) return patch;
  return Object.fromEntries(Object.entries(patch).filter(([key]) => AGENT_SETTINGS.includes(key)));
}

export function userOwnedSettingsIn(patches: readonly unknown[]): string[] {
  return patches
    .filter(isRecord)
    .flatMap(Object.keys)
    .filter((key) => !AGENT_SETTINGS.includes(key));
}
