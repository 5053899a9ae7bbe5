/*
 * Turns the place where a memory holds into words, keys and choices for the pages. memoryPlaceOf
 * makes the split that runs through it: it names a single place, such as a project or a thread, or
 * gives undefined for an audience, such as all chats. placeChoices builds on placeKey and
 * placeLabel, and the label on placeName, which looks names up in the workspace and has words
 * ready for what is gone.
 */
import { memoryPlaceOf, memoryScopeKey } from '../../lib/memory/memory-scopes.ts';
import type { MemoryCategory, MemoryEntry, MemoryOwners, MemoryPriority, MemoryScope } from '../../lib/types/memory.ts';
import type { MemorySettings } from '../../lib/types/app-config.ts';
import { INBOX_PROJECT_ID } from '../../lib/types/thread.ts';
import type { Workspace } from '../state/workspace.ts';

export const PRIORITIES: readonly { value: MemoryPriority; label: string }[] = [
  { value: 'critical', label: 'Must hold' },
  { value: 'high', label: 'Important' },
  { value: 'medium', label: 'Usual' },
  { value: 'low', label: 'Good to know' },
];

/** Entries for certain models are made by agents, and stay what they are. */
export const CATEGORIES: readonly { value: MemoryCategory; label: string }[] = [
  { value: 'preference', label: 'A preference' },
  { value: 'behavioral', label: 'How agents behave' },
  { value: 'project-rule', label: 'A rule of the project' },
  { value: 'identity', label: 'About you' },
];

/**
 * Asks for no more than scopes and owners, so that a proposal can be named as well as an entry.
 */
type Placed = MemoryOwners & { scopes: readonly MemoryScope[] };

/** Chats outside projects have a switch of their own. */
export function isToldAnywhere(
  { scopes, projectId }: Placed,
  { enabled, chatEnabled }: Pick<MemorySettings, 'enabled' | 'chatEnabled'>,
): boolean {
  // A single place hangs on one switch: a thread in the inbox on chatEnabled, one in a project on
  // enabled.
  if (memoryPlaceOf(scopes)) return projectId === INBOX_PROJECT_ID ? chatEnabled : enabled;
  // Empty scopes are for both sides. Otherwise isFor(true) looks for 'chat' and isFor(false) for
  // anything else: ['projects'] gives false and true, so enabled alone decides.
  const isFor = (isChat: boolean): boolean =>
    scopes.length === 0 || scopes.some((scope) => (scope === 'chat') === isChat);
  return (enabled && isFor(false)) || (chatEnabled && isFor(true));
}

/**
 * Looked up by what memoryScopeKey makes of the scopes. Naming all three audiences reads the same
 * as naming none.
 */
const AUDIENCE_NAMES: Readonly<Record<string, string>> = {
  '': 'everywhere',
  projects: 'all projects',
  chat: 'chats',
  assistant: 'assistants',
  'projects,chat': 'projects and chats',
  'projects,assistant': 'projects and assistants',
  'chat,assistant': 'chats and assistants',
  'projects,chat,assistant': 'everywhere',
};

/** Where a memory holds. */
export function placeName({ projects, threads }: Workspace, { scopes, projectId = '', threadId = '' }: Placed): string {
  const project = projects.get(projectId)?.name ?? 'a project that is gone';
  switch (memoryPlaceOf(scopes)) {
    case undefined:
      // A combination that the table does not hold is called everywhere.
      return AUDIENCE_NAMES[memoryScopeKey(scopes)] ?? 'everywhere';
    case 'project':
      return project;
    case 'scope':
      return `a scope of ${project}`;
    case 'thread':
      return threads.get(threadId)?.title ?? 'one conversation';
    case 'routine':
      return 'one assistant';
    case 'task':
      return threads.get(threadId)?.title ?? 'one task';
  }
}

export interface PlaceChoice {
  value: string;
  label: string;
  /** What the memory carries then. */
  owners: Pick<MemoryEntry, 'scopes'> & MemoryOwners;
}

/** Where a person can put a memory. One that is kept elsewhere may also stay there. */
export function placeChoices(workspace: Workspace, now?: Placed): PlaceChoice[] {
  // Combinations such as projects and chats are not offered. They come into the list only when the
  // memory has one already.
  const audiences: MemoryScope[][] = [[], ['projects'], ['chat'], ['assistant']];
  const choices: PlaceChoice[] = [
    ...audiences.map((scopes) => ({ scopes })),
    ...(workspace.projects.list.get() ?? []).map(({ id }) => ({ scopes: ['project' as const], projectId: id })),
  ].map((owners) => ({ value: placeKey(owners), label: placeLabel(workspace, owners), owners }));
  // Compared by key, since the objects differ: a memory for chats finds the choice for chats and
  // is not listed twice.
  if (!now || choices.some(({ value }) => value === placeKey(now))) return choices;
  const { scopes, projectId, scopeBucketId, threadId, assistantId } = now;
  // Picks the fields of the place one by one. A whole entry may be given as now, and its text must
  // not travel with the choice.
  const owners = { scopes: [...scopes], projectId, scopeBucketId, threadId, assistantId };
  return [{ value: placeKey(now), label: placeLabel(workspace, now), owners }, ...choices];
}

/**
 * For a single place the ids belong to the key, as two projects have the same scope. Missing ids
 * leave their gaps: ['project'] with the id shop gives 'project shop' and three spaces.
 */
export function placeKey({ scopes, projectId, scopeBucketId, threadId, assistantId }: Placed): string {
  return memoryPlaceOf(scopes)
    ? [...scopes, projectId, scopeBucketId, threadId, assistantId].join(' ')
    : memoryScopeKey(scopes);
}

/** At the beginning of a line. Names that people gave stay as they are. */
export function placeLabel(workspace: Workspace, placed: Placed): string {
  // So 'all projects' becomes 'All projects', while a project called shop stays 'shop'.
  const name = placeName(workspace, placed);
  return memoryPlaceOf(placed.scopes) ? name : name.charAt(0).toUpperCase() + name.slice(1);
}
