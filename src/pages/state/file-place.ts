import type { PageApi } from '../../lib/ipc/page-api.ts';
import { DEFAULT_SCOPE_BUCKET_ID } from '../../lib/types/scope.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { folderKeyOf, parseRemoteScopeKey, remoteScopeKey } from '../../lib/vantles/remote-scope-key.ts';
import { isRootChannel } from '../../lib/vantles/root-channels.ts';
import { isRemoteVantleId } from '../../lib/vantles/vantle.ts';
import { resolveThreadBoundScope } from '../../lib/workspace/bound-scope.ts';

/** A folder that threads work in, as the channels of files name it. */
export interface FilePlace {
  projectId: string;
  scopeBucketId?: string;
  /** Only for a thread with a folder of its own. */
  threadId?: string;
}

/** What a project elsewhere does without. */
export const ONLY_HERE = 'This works only with files on this computer.';

/** Who answers for the files and the git of a place, and the arguments by which it knows them. */
export interface Reach {
  api: PageApi;
  projectId: string;
  /** They close most calls. Another machine is asked about one checkout, and needs none. */
  rest: [scopeBucketId?: string, threadId?: string];
}

export function reach(api: PageApi, place: FilePlace): Reach {
  const { projectId, scopeBucketId, threadId } = place;
  const asked = parseRemoteScopeKey(scopeBucketId);
  if (!asked) return { api, projectId, rest: [scopeBucketId, threadId] };
  const invoke = (channel: string, ...args: unknown[]): Promise<unknown> => {
    if (!isRootChannel(channel)) return Promise.reject(new Error(ONLY_HERE));
    // A copy names both of its ends.
    const own = channel === 'projectFiles:paste' ? args : args.slice(1);
    const remote = parseRemoteScopeKey(place.scopeBucketId) ?? asked;
    return api.invoke('vantle:rootOperation', projectId, remote.threadId, channel, own, remote.vantleId);
  };
  // The contracts type what each channel answers, wherever it runs.
  return { api: { ...api, invoke: invoke as PageApi['invoke'] }, projectId, rest: [] };
}

export function placeOfThread(thread: Thread): FilePlace {
  const { vantleId, vantlePath } = thread.settings ?? {};
  if (isRemoteVantleId(vantleId))
    return { projectId: thread.projectId, scopeBucketId: remoteScopeKey(vantleId, thread.id, vantlePath) };
  const checkout = resolveThreadBoundScope(thread);
  if (!checkout) return { projectId: thread.projectId, threadId: thread.id };
  const { projectId, scopeBucketId } = checkout;
  return { projectId, ...(scopeBucketId !== DEFAULT_SCOPE_BUCKET_ID && { scopeBucketId }) };
}

/** As the addresses of files name it: they know a checkout on another machine by its thread. */
export function addressedPlace(place: FilePlace): FilePlace {
  const remote = parseRemoteScopeKey(place.scopeBucketId);
  return remote ? { projectId: place.projectId, threadId: remote.threadId } : place;
}

export const keyOfPlace = ({ projectId, scopeBucketId = DEFAULT_SCOPE_BUCKET_ID, threadId = '' }: FilePlace): string =>
  [projectId, folderKeyOf(scopeBucketId), threadId].join(' ');

/** Another machine is asked by way of a thread. Of those that share a folder there, the first may be gone or have moved. */
export function askBy(known: FilePlace, { scopeBucketId }: FilePlace): void {
  if (scopeBucketId !== undefined) known.scopeBucketId = scopeBucketId;
}
