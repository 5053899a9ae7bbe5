/*
 * Runs the test that it is given and shows how it stands: not tested, connecting, failed or
 * answered. A test that rejects is turned into a disconnected status, so both kinds of failure
 * take the same path to the screen.
 */
import { useEffect, useState } from 'react';
import type { VantleConnectionStatus } from '../../lib/types/vantle.ts';
import { sentenceOf } from '../state/notices.ts';
import { useWorkspace } from '../state/workspace.ts';
import { StateLine } from '../ui/state-line.tsx';
import { protectionWords } from './protection.ts';

/** Tries a connection that nobody has saved. It ends with the form. */
export function ConnectionTest({
  isReady,
  test,
}: {
  isReady: boolean;
  test: (requestId: string) => Promise<VantleConnectionStatus>;
}) {
  const { api } = useWorkspace();
  // Made once per mount and used for each run, so that the cleanup below can name whichever test
  // is still going.
  const [requestId] = useState(() => crypto.randomUUID());
  const [outcome, setOutcome] = useState<VantleConnectionStatus | 'running'>();
  // The effect has nothing but a cleanup, which withdraws the test when the form goes away. A
  // failure to cancel is dropped, as nobody is left to read it.
  useEffect(
    () => () => {
      void api.invoke('vantle:cancelTest', requestId).catch(() => undefined);
    },
    [api, requestId],
  );
  const run = async () => {
    setOutcome('running');
    const failed = (error: unknown): VantleConnectionStatus => ({
      state: 'disconnected',
      checkedAt: Date.now(),
      error: sentenceOf(error),
    });
    // Without the catch, a rejection would leave the outcome at 'running', and that state shows no
    // button to try again.
    setOutcome(await test(requestId).catch(failed));
  };
  const action = (
    <button type="button" className="plain" disabled={!isReady || outcome === 'running'} onClick={() => void run()}>
      Test the connection
    </button>
  );
  if (outcome === undefined)
    return (
      <StateLine mark="todo" action={action}>
        Not tested yet.
      </StateLine>
    );
  if (outcome === 'running') return <StateLine mark="run">Connecting</StateLine>;
  if (outcome.state === 'disconnected')
    return (
      <StateLine mark="fail" action={action}>
        {outcome.error ?? 'It does not answer.'}
      </StateLine>
    );
  const { specs, sshProtection } = outcome;
  return (
    <StateLine mark="done" action={action}>
      It answers: {specs?.hostname}, {specs?.platform} {specs?.architecture}. {protectionWords(sshProtection)}
    </StateLine>
  );
}
