/*
 * Runs a connection test on request and shows the tools or the error it brought. The result lives
 * in this component alone, and a change of `version` discards it, so a list is not shown beside
 * settings it was not tested with. A test goes through `before`, the probe, the result and then
 * `after`, in that order.
 */
import { RefreshCw } from 'lucide-react';
import { useState } from 'react';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { McpProbeResult, McpProbeTarget } from '../../lib/types/utility.ts';
import { sentenceOf } from '../state/notices.ts';
import { useWorkspace } from '../state/workspace.ts';
import { DetailHeading } from '../ui/patterns/frame.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { atTime } from '../ui/times.ts';

interface Props {
  target: McpProbeTarget;
  /** What a test found is shown only while this stays the same. */
  version?: string;
  /** Waited for before a test. */
  before?: () => Promise<void>;
  /**
   * Called once the result is in, also when the server failed, because `testServer` turns a
   * rejection into a result.
   */
  after?: () => void;
}

/** Tests a server as a turn would start it, and lists its tools. */
export function ServerTools({ target, version, before, after }: Props) {
  const { api } = useWorkspace();
  const [testing, setTesting] = useState(false);
  const [last, setLast] = useState<{ result: McpProbeResult; at: number }>();
  const [testedVersion, setTestedVersion] = useState(version);
  // Setting state during rendering makes React render again before it shows anything, so the
  // outdated result does not flash up. The comparison stops the repetition after one round.
  // Without a `version`, both sides are undefined and a result stays.
  if (version !== testedVersion) {
    setTestedVersion(version);
    setLast(undefined);
  }
  async function test(): Promise<void> {
    // Set before the wait, so the button is disabled while earlier changes are still being stored.
    setTesting(true);
    await before?.();
    setLast({ result: await testServer(api, target), at: Date.now() });
    setTesting(false);
    after?.();
  }
  // Hides the earlier result during a test, while `last` itself stays and keeps the button at
  // 'Test again'.
  const result = testing ? undefined : last?.result;
  return (
    <>
      <DetailHeading
        title="Its tools"
        fact={last && result?.ok ? `${result.tools.length}, tested at ${atTime(last.at)}` : undefined}
      >
        <button type="button" className="quiet" disabled={testing} onClick={() => void test()}>
          <RefreshCw className="i" />
          {last ? 'Test again' : 'Test'}
        </button>
      </DetailHeading>
      <div className="server-tools">
        {testing && <StateLine mark="run">Connecting and asking for its tools</StateLine>}
        {!testing && !last && (
          <StateLine mark="todo">A test connects as an agent would, and lists its tools.</StateLine>
        )}
        {result?.ok === false && <StateLine mark="fail">{result.error}</StateLine>}
        {result?.ok && result.tools.length === 0 && <StateLine mark="done">It answers, and has no tools.</StateLine>}
        {result?.ok &&
          result.tools.map(({ name, description }) => (
            <div key={name} className="record" title={description}>
              <code>{name}</code>
              <span className="cut">{description}</span>
            </div>
          ))}
      </div>
    </>
  );
}

/**
 * Folds a failed call into the same shape as a failed probe, so a caller needs to look only at
 * `ok`.
 */
export function testServer(api: PageApi, target: McpProbeTarget): Promise<McpProbeResult> {
  return api
    .invoke('capabilities:testMcp', target)
    .catch((error: unknown) => ({ ok: false, error: sentenceOf(error), needsAuthorization: false }));
}
