import { useEffect, useState } from 'react';
import type { ScopeConfirmationRequest } from '../../lib/types/scope-worktree.ts';
import { capital } from '../planning/decisions.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Confirm } from '../ui/confirm.tsx';
import { lossesOf } from './scope-facts.ts';

/** An agent wants to do something to a scope that can't be undone. */
export function AgentConfirmation() {
  const { api, notices } = useWorkspace();
  const [requests, setRequests] = useState<readonly ScopeConfirmationRequest[]>([]);
  useEffect(
    () =>
      api.on('scope:agentConfirmation', (request) => {
        setRequests((now) => [...now.filter((each) => each.requestId !== request.requestId), request]);
        // Nobody waits for an answer any more then.
        setTimeout(
          () => setRequests((now) => now.filter((each) => each.requestId !== request.requestId)),
          Math.max(0, request.expiresAt - Date.now()),
        );
      }),
    [api],
  );

  const [request] = requests;
  if (!request) return null;
  const answer = (approved: boolean) => {
    setRequests((now) => now.filter((each) => each !== request));
    void notices.attempt(() => api.invoke('scope:answerConfirmation', request.requestId, approved));
  };
  const lines = [...new Set([...request.consequences, ...lossesOf(request, false)])];
  return (
    <Confirm
      key={request.requestId}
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
