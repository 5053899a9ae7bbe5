/*
 * Reads the host and the fingerprint out of the SSH client's prompt and passes the reader's
 * decision to the shared store.
 */
import type { VantleHostTrustRequest } from '../../lib/types/vantle.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Confirm } from '../ui/confirm.tsx';
import { hostTrustOf } from './host-trust.ts';

/** Whoever answers compares the fingerprint with the one that the machine's owner names. */
export function HostTrustDialog({ question: { requestId, prompt } }: { question: VantleHostTrustRequest }) {
  const trust = hostTrustOf(useWorkspace());
  const host = /authenticity of host '([^' ]+)/.exec(prompt)?.[1];
  // Finds the key type and the SHA256 fingerprint. If the prompt is worded otherwise, both are
  // undefined and the whole prompt is shown instead.
  const [, kind, fingerprint] = /(\S+) key fingerprint is (SHA256:[\w+/=]+)/.exec(prompt) ?? [];
  return (
    <Confirm
      isUnasked
      title={host ? `Trust ${host}?` : 'Trust this machine?'}
      confirm="Trust it"
      onAnswer={(approved) => trust.answer(requestId, approved)}
    >
      <p>This computer has never connected to it. Go on if this is the fingerprint that the machine itself shows:</p>
      <pre className="log">{fingerprint ? `${kind} ${fingerprint}` : prompt}</pre>
      <p>Whoever has another key could be somebody between you and the machine.</p>
    </Confirm>
  );
}
