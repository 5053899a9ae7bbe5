import { useState } from 'react';
import type { McpSignInTarget } from '../../lib/types/agent-message.ts';
import type { PendingQuestionRequest } from '../../lib/types/pending-question.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { isRecord } from '../../lib/validation.ts';
import { Markdown } from '../conversation/markdown.tsx';
import { useWorkspace } from '../state/workspace.ts';
import { CardFrame } from './card-frame.tsx';
import { Deadline } from './deadline.tsx';

/** A server of tools wants its user to sign in, which happens in the browser. */
export function SignInCard({
  card,
  target,
  thread,
  focus,
}: {
  card: PendingQuestionRequest;
  target: McpSignInTarget;
  thread: Thread;
  focus: boolean;
}) {
  const { api, waiting } = useWorkspace();
  const [busy, setBusy] = useState(false);
  const [failed, setFailed] = useState(false);
  const [question] = card.questions;

  const signIn = async () => {
    const stop = api.on('utilities:oauthEvent', (event) => {
      if (!isRecord(event) || event.utilityId !== target.utilityId || event.kind !== 'authorize') return;
      if (typeof event.authUrl === 'string' && /^https?:/i.test(event.authUrl))
        window.open(event.authUrl, '_blank', 'noreferrer');
    });
    setBusy(true);
    setFailed(false);
    const status = await api.invoke('utilities:oauthAuthorize', target.utilityId).catch(() => null);
    stop();
    const connected = isRecord(status) && status.state === 'connected';
    if (connected) await waiting.answer(thread, card.requestId, [['signed_in']]);
    setFailed(!connected);
    setBusy(false);
  };

  return (
    <CardFrame mark="secret" label="Sign-in" title={question?.prompt ?? `Sign in to ${target.name}`} focus={focus}>
      {question?.description && (
        <div className="why">
          <Markdown text={question.description} streaming={false} />
        </div>
      )}
      {failed && (
        <p className="why" role="alert">
          You could not be signed in to {target.name} from here. Sign in to it with the agent’s own program in a
          terminal and ask again, or go on without it.
        </p>
      )}
      <div className="answers">
        <button type="button" className="primary" disabled={busy} onClick={() => void signIn()}>
          {busy ? 'Waiting for the browser' : 'Sign in'}
        </button>
        <button type="button" className="quiet" onClick={() => void waiting.dismiss(thread, card.requestId)}>
          Go on without it
        </button>
        <span className="push" />
        <Deadline expiresAt={card.expiresAt} end="Declined" />
      </div>
    </CardFrame>
  );
}
