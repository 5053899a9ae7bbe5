import { presentationOf } from '../../lib/conversation/user-presentation.ts';
import { isHigherLevel, isUnrestrictedLevel } from '../../lib/permission-level.ts';
import type { Thread, ThreadSettings } from '../../lib/types/thread.ts';
import { isRecord } from '../../lib/validation.ts';
import { isRemoteVantleId } from '../../lib/vantles/vantle.ts';
import { WORK_CHANNELS } from './agent-channels.ts';
import type { AppControlContext } from './app-control-executor.ts';

export type ThreadLookup = (projectId: string, threadId: string) => Promise<Thread | null | undefined>;

/** An agent gets no more rights through a channel than its turn has: not for itself, and not by way of another thread. */
export async function assertKeepsPermissionLevel(
  channel: string,
  args: readonly unknown[],
  { threadId, permissionLevel }: AppControlContext,
  getThread: ThreadLookup,
): Promise<void> {
  const isHigher = (level: unknown) => isHigherLevel(level, permissionLevel);
  const named = valuesOf('permissionLevel', args);
  if (named.some(isHigher)) throw new Error('An agent cannot raise a permission level above that of its own turn.');
  // Agents may write in the folder that a thread has on another machine.
  const folders = isUnrestrictedLevel(permissionLevel) ? [] : valuesOf('vantlePath', args).filter(Boolean);
  const assertFolder = ({ vantleId, vantlePath }: ThreadSettings = {}) => {
    // Another machine may have a folder of the same name.
    const isElsewhere = valuesOf('vantleId', args).some((id) => isRemoteVantleId(id) && id !== vantleId);
    if (folders.some((folder) => isElsewhere || folder !== vantlePath))
      throw new Error('Only the user can choose a folder on another machine.');
  };
  if (!WORK_CHANNELS.includes(channel)) return assertFolder();

  // Ids are read as the handlers read them, so that no other spelling reaches a thread unchecked.
  const [project = '', target = ''] = args.map((value) => (typeof value === 'string' ? value.trim() : ''));
  const settings = (await getThread(project, target))?.settings;
  assertFolder(settings);
  const current = settings?.permissionLevel ?? 'auto_review';
  const replacesSettings = channel === 'thread:updateSettings' || channel === 'agent:sendPrompt';
  const next = named[0] ?? (replacesSettings ? 'auto_review' : current);
  if (target === threadId && [next, ...named].some((level) => level !== current))
    throw new Error('An agent cannot change the permission level of its own thread.');
  if (target === threadId && !settings?.fileSystemMode && valuesOf('fileSystemMode', args).some(Boolean))
    throw new Error('Only the user can turn on File System mode for this thread.');
  if (isHigher(current)) throw new Error('An agent cannot steer a thread whose permission level is above its own.');
  if (!isUnrestrictedLevel(permissionLevel) && /@tdl-utility/i.test(JSON.stringify(args)))
    throw new Error('Only the user can open utility management with @tdl-utility.');
}

/** Where the text stands among the arguments; the attached files and the details follow it. */
const TEXT_AT: Readonly<Record<string, number>> = { 'agent:sendPrompt': 3, 'agent:steerPrompt': 2 };

/** The user's own words, and the files that they attach, would open files and tools to the thread that gets them. */
export function asAgentsWords(channel: string, args: readonly unknown[]): unknown[] {
  const at = TEXT_AT[channel];
  if (at === undefined) return [...args];
  const [text, attachments, details] = args.slice(at);
  if (Array.isArray(attachments) && attachments.length > 0)
    throw new Error('Only the user can attach files. Name them in the text.');
  const presentation = presentationOf('Message from an agent', typeof text === 'string' ? text : '');
  return [...args.slice(0, at), text, [], { ...(isRecord(details) && details), presentation }];
}

/** At any depth. */
function valuesOf(field: string, value: unknown): unknown[] {
  if (Array.isArray(value)) return value.flatMap((each) => valuesOf(field, each));
  if (!isRecord(value)) return [];
  return Object.entries(value).flatMap(([key, each]) => (key === field ? [each] : valuesOf(field, each)));
}
