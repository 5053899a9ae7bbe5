import {
  MEMORY_AUDIENCES,
  MEMORY_PLACES,
  type MemoryAudience,
  type MemoryEntry,
  type MemoryOwners,
  type MemoryPlace,
  type MemoryScope,
} from '../types/memory.ts';
import { ASSISTANT_SPACE_ID, GLOBAL_BROWSER_PROJECT_ID, INBOX_PROJECT_ID, type Thread } from '../types/thread.ts';
import { withoutAbsent } from '../without-absent.ts';

/** The browser's chats are no audience of their own: they get what is for everyone, and their own thread's entries. */
export type MemoryContextAudience = MemoryAudience | 'browser';

/** Also the order in which a set of scopes is kept. */
const SCOPES: readonly MemoryScope[] = [...MEMORY_AUDIENCES, ...MEMORY_PLACES];

/** What may be proposed in each kind of conversation. */
export const MEMORY_AUDIENCE_SCOPES: Readonly<Record<MemoryContextAudience, readonly MemoryScope[]>> = {
  projects: ['projects', 'project', 'scope', 'thread'],
  chat: ['chat', 'thread'],
  assistant: ['assistant', 'routine', 'task'],
  browser: ['thread'],
};

function isMemoryScope(value: unknown): value is MemoryScope {
  return SCOPES.some((scope) => scope === value);
}

const isPlace = (scope: MemoryScope): scope is MemoryPlace => MEMORY_PLACES.some((place) => place === scope);

/** The one place that an entry is kept at, if it has one. */
export function memoryPlaceOf(scopes: readonly MemoryScope[]): MemoryPlace | undefined {
  return scopes.find(isPlace);
}

/** Without repeats. */
export function orderMemoryScopes(scopes: readonly MemoryScope[]): MemoryScope[] {
  return SCOPES.filter((scope) => scopes.includes(scope));
}

/** The same for two sets with the same members. */
export function memoryScopeKey(scopes: readonly MemoryScope[]): string {
  return orderMemoryScopes(scopes).join();
}

export interface StoredMemoryScopes {
  scopes?: readonly string[] | undefined;
  /** Older versions knew one scope. */
  scope?: string | undefined;
  projectId?: string | undefined;
}

/** What a stored set means. Its shape is checked when it is next saved. */
export function readMemoryScopes({ scopes, scope, projectId }: StoredMemoryScopes): MemoryScope[] {
  if (scopes) return orderMemoryScopes(scopes.filter(isMemoryScope));
  const isAssistant = projectId === ASSISTANT_SPACE_ID;
  if (scope === 'global') return ['projects', 'chat'];
  if (scope === 'project') return [isAssistant ? 'assistant' : 'project'];
  if (scope === 'thread') return [isAssistant ? 'task' : 'thread'];
  return isMemoryScope(scope) ? [scope] : [];
}

export function validateMemoryScopes(
  value: unknown,
  legacy: Pick<StoredMemoryScopes, 'scope' | 'projectId'> = {},
  label = 'Memory scopes',
): MemoryScope[] {
  if (value === undefined) return readMemoryScopes(legacy);
  if (!Array.isArray(value)) throw new TypeError(`${label} must be an array`);
  const scopes = orderMemoryScopes(
    value.map((item: unknown, index) => {
      if (!isMemoryScope(item)) throw new TypeError(`${label} item ${index} is invalid`);
      return item;
    }),
  );
  const places = scopes.filter(isPlace).length;
  if (places > 1) throw new TypeError(`${label} cannot pin a memory to more than one place`);
  if (places === 1 && scopes.length > 1) throw new TypeError(`${label} cannot mix an audience with a pinned place`);
  return scopes;
}

export function memoryAudienceForContainer(projectId: string): MemoryContextAudience {
  if (projectId === INBOX_PROJECT_ID) return 'chat';
  if (projectId === ASSISTANT_SPACE_ID) return 'assistant';
  return projectId === GLOBAL_BROWSER_PROJECT_ID ? 'browser' : 'projects';
}

/** What a thread's turns have memory of. A run of a task shares that of its task. */
export function memoryOwnersOf({
  projectId,
  id,
  assistantTaskId,
  assistantId,
  scopeBucketId,
}: Pick<Thread, 'projectId' | 'id' | 'assistantTaskId' | 'assistantId' | 'scopeBucketId'>) {
  return withoutAbsent({ projectId, threadId: assistantTaskId ?? id, assistantId, scopeBucketId });
}

/** Where a turn runs, as far as memory is concerned. Outside every container only what is for everyone counts. */
export interface MemoryContext extends MemoryOwners {
  audience: MemoryContextAudience | undefined;
}

export function memoryContextOf(owners: MemoryOwners): MemoryContext {
  return {
    ...owners,
    audience: owners.projectId === undefined ? undefined : memoryAudienceForContainer(owners.projectId),
  };
}

/** Whether an entry is for the context, whatever model runs there. */
export function memoryScopesMatchContext(
  { scopes, ...entry }: Pick<MemoryEntry, 'scopes' | keyof MemoryOwners>,
  context: MemoryContext,
): boolean {
  const { audience } = context;
  const isSame = (id: keyof MemoryOwners): boolean => context[id] !== undefined && context[id] === entry[id];
  switch (memoryPlaceOf(scopes)) {
    case undefined:
      return scopes.length === 0 || scopes.some((scope) => scope === audience);
    case 'project':
      return audience === 'projects' && isSame('projectId');
    case 'scope':
      return audience === 'projects' && isSame('projectId') && isSame('scopeBucketId');
    case 'thread':
      return audience !== undefined && audience !== 'assistant' && isSame('projectId') && isSame('threadId');
    case 'routine':
      return audience === 'assistant' && isSame('assistantId');
    case 'task':
      return audience === 'assistant' && isSame('threadId');
  }
}

/** Whether a turn gets the entry. One for certain models is for no turn whose model is unknown. */
export function entryAppliesToContext(entry: MemoryEntry, context: MemoryContext, modelKey?: string): boolean {
  const { modelKeys = [] } = entry;
  const isForModel = modelKeys.length === 0 || (modelKey !== undefined && modelKeys.includes(modelKey));
  return entry.enabled && isForModel && memoryScopesMatchContext(entry, context);
}

/** The ids that an entry with these scopes carries. They also name its file. */
export function memoryLocationForScopes(scopes: readonly MemoryScope[], place: MemoryOwners): MemoryOwners {
  const { projectId, scopeBucketId, threadId, assistantId } = place;
  switch (memoryPlaceOf(scopes)) {
    case undefined: {
      const [only, ...others] = scopes;
      if (others.length > 0) return {};
      if (only === 'chat') return { projectId: INBOX_PROJECT_ID };
      return only === 'assistant' ? { projectId: ASSISTANT_SPACE_ID } : {};
    }
    case 'project':
      if (!projectId) throw new Error('This memory needs a project to live in.');
      return { projectId };
    case 'scope':
      if (!projectId || !scopeBucketId) throw new Error('This memory needs a project scope to live in.');
      return { projectId, scopeBucketId };
    case 'thread':
      if (!projectId || !threadId) throw new Error('This memory needs a project and a thread to live in.');
      return { projectId, threadId };
    case 'routine':
      if (!assistantId) throw new Error('This memory needs a routine to live in.');
      return { projectId: ASSISTANT_SPACE_ID, assistantId };
    case 'task':
      if (!threadId) throw new Error('This memory needs a task to live in.');
      return { projectId: ASSISTANT_SPACE_ID, threadId };
  }
}
