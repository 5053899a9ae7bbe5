import type { PageApi } from '../../lib/ipc/page-api.ts';
import { parseRemoteScopeKey } from '../../lib/vantles/remote-scope-key.ts';
import { isRootChannel } from '../../lib/vantles/root-channels.ts';

/** Where the copying of files names the scope that they come from. */
const SOURCE_SCOPE = 5;

/**
 * A thread on another machine has a scope that names that machine. What the window asks about such a scope is asked
 * there, so that its files and its git look and work like those of this computer.
 */
export function withCheckoutCalls(api: PageApi): PageApi {
  const invoke = (channel: string, ...args: unknown[]): Promise<unknown> => {
    const ask = (...call: unknown[]): Promise<unknown> => Reflect.apply(api.invoke, api, call);
    const at = args.findIndex(parseRemoteScopeKey);
    const key = parseRemoteScopeKey(args[at]);
    if (!key) return ask(channel, ...args);
    // A copy names two projects, and may have another machine at each end.
    if (channel === 'projectFiles:paste')
      return ask('vantle:rootOperation', args[at === SOURCE_SCOPE ? 0 : 2], key.threadId, channel, args, key.vantleId);
    const [projectId, ...rest] = args.map((value) => (parseRemoteScopeKey(value) ? undefined : value));
    // Terminals are opened by thread.
    if (channel.startsWith('pty:')) return ask(channel, projectId, ...rest);
    if (!isRootChannel(channel)) return Promise.reject(new Error('This works only with files on this computer.'));
    return ask('vantle:rootOperation', projectId, key.threadId, channel, rest, key.vantleId);
  };
  // The contracts type what each channel answers, wherever it runs.
  return { ...api, invoke: invoke as PageApi['invoke'] };
}
