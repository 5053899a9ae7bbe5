import { PI_AGENT_ID } from '../../lib/agents.ts';
import { holdsKnownKey } from '../../lib/secrets/redaction.ts';
import type { Thread } from '../../lib/types/thread.ts';
import type { Workspace } from '../state/workspace.ts';

/** The messages that their writers want to send all the same. */
const insisted = new WeakMap<Workspace, string>();

/** A key alone, or with nothing but its name, as `export EXAMPLE_API_KEY=…` and "Here is my key: …". */
const ONLY_KEY = /^(?:[\w '’]{0,40}(?:key|token)(?: is)?(?:\s*[:=]\s*|\s+))?["']?([\w-]+)["']?$/i;

/** A message that is nothing but a key was most likely meant for the provider's own field. */
export function holdPastedKey(workspace: Workspace, thread: Thread, text: string): false | Promise<boolean> {
  const [, key = ''] = ONLY_KEY.exec(text.trim()) ?? [];
  if (!holdsKnownKey(key) || insisted.get(workspace) === key) return false;
  workspace.notices.add({
    kind: 'error',
    message: 'This message is only a key. A provider’s key is kept where you connect it, and no agent has to read it.',
    action: { label: 'Connect a provider', run: () => workspace.harnesses.connecting.set({ harnessId: PI_AGENT_ID }) },
    also: {
      label: 'Send it all the same',
      run: () => {
        // Other words may stand there by now.
        if (workspace.drafts.of(thread).get().text !== text) return;
        insisted.set(workspace, key);
        void workspace.outbox.send(thread);
      },
    },
  });
  return Promise.resolve(true);
}
