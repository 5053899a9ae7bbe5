/*
 * Collects requests that need the user's consent and shows them one at a time, the one at the
 * front first. They arrive by two events, and those already open when this mounts come from one
 * call; both ways lead through `hear`. A request leaves when it is answered or when its time is
 * up, and the next one then takes its place. Requests with programs list the commands to run, the
 * others what would be lost.
 */
import { useEffect, useState } from 'react';
import { showMarks } from '../../lib/direction-marks.ts';
import type { ConfirmationRequest } from '../../lib/types/scope-worktree.ts';
import { capital } from '../planning/decisions.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Confirm } from '../ui/confirm.tsx';
import { lossesOf } from './scope-facts.ts';

/** An agent wants to do something to a scope that can't be undone, or a project's own programs are to run. */
export function AgentConfirmation() {
  const { api, notices } = useWorkspace();
  const [requests, setRequests] = useState<readonly ConfirmationRequest[]>([]);
  useEffect(() => {
    const hear = (request: ConfirmationRequest) => {
      // The same request can come by event and from the call for open ones. Filtering by id first
      // keeps it from being asked twice.
      setRequests((now) => [...now.filter((each) => each.requestId !== request.requestId), request]);
      // Nobody waits for an answer any more then.
      setTimeout(
        () => setRequests((now) => now.filter((each) => each.requestId !== request.requestId)),
        Math.max(0, request.expiresAt - Date.now()),
      );
    };
    // Listening begins before the open ones are asked for, so a request that arrives during that
    // call is heard too.
    const stops = [api.on('scope:agentConfirmation', hear), api.on('scope:askPrograms', hear)];
    api.invoke('scope:getConfirmations').then(
      (open) => open.forEach(hear),
      () => undefined,
    );
    return () => stops.forEach((stop) => stop());
  }, [api]);

  const [request] = requests;
  if (!request) return null;
  const answer = (approved: boolean) => {
    // Taken out before the call has ended, so the dialog goes at once and the next request can
    // show.
    setRequests((now) => now.filter((each) => each !== request));
    void notices.attempt(() => api.invoke('scope:answerConfirmation', request.requestId, approved));
  };
  if ('programs' in request)
    return (
      <Confirm
        key={request.requestId}
        isUnasked
        title="Run this project's own commands?"
        confirm="Allow always"
        cancel="Reject"
        onAnswer={answer}
      >
        <p>
          Whoever wrote the files of {request.projectName} chose them. If you reject them,{' '}
          {request.isNeeded ? 'git does not begin' : 'the work goes on without them'}.
        </p>
        <ol className="steps">
          {request.programs.map(({ file, command }, index) => (
            <li key={index}>
              <code>{showMarks(command)}</code>
              {/* From a work tree, the way to the repository is long. */}
              <span>{showMarks(file.replace(/^(\.\.\/)+/, '…/'))}</span>
            </li>
          ))}
        </ol>
      </Confirm>
    );
  // A consequence and a loss may be the same sentence. The set leaves one of them, which also
  // keeps the lines unique as keys below.
  const lines = [...new Set([...request.consequences, ...lossesOf(request, request.deletesBranch === true)])];
  return (
    <Confirm
      key={request.requestId}
      isUnasked
      title={`${capital(request.summary)}?`}
      confirm="Allow it"
      cancel="Don’t allow it"
      onAnswer={answer}
    >
      <p>
        “{request.threadTitle}” asks for this in {request.scopeName}, {request.projectName}.
      </p>
      {lines.map((line) => (
        <p key={line}>
          <b>{line}</b>
        </p>
      ))}
    </Confirm>
  );
}
