import { useState } from 'react';
import type { McpSignInTarget } from '../../lib/types/agent-message.ts';
import type { PendingQuestionRequest } from '../../lib/types/pending-question.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { isRecord } from '../../lib/validation.ts';
import { Markdown } from '../conversation/markdown.tsx';
import { useWorkspace } from '../state/workspace.ts';
import { CardFrame } from './card-frame.tsx';

/** A server of tools wants its user to sign in, which happens in the browser. */
export function SignInCard({ card, target, thread, focus }: { card: PendingQuestionRequest; target: McpSignInTarget; thread: Thread; focus: boolean }) {
  const { api, notices, waiting } = useWorkspace();
  const [busy, setBusy] = useState(false);
  const [question] = card.questions;

  const signIn = async () => {
    const stop = api.on('utilities:oauthEvent', event => {
      if (!isRecord(event) || event.utilityId !== target.utilityId || event.kind !== 'authorize') return;
      if (typeof event.authUrl === 'string' && /^https?:/i.test(event.authUrl)) window.open(event.authUrl, '_blank', 'noreferrer');
    });
    setBusy(true);
    const status = await notices.attempt(() => api.invoke('utilities:oauthAuthorize', target.utilityId));
    stop();
    if (isRecord(status) && status.state === 'connected') await waiting.answer(thread, card.requestId, [['signed_in']]);
    setBusy(false);
  };

  return (
    <CardFrame mark="secret" label="Sign-in" title={question?.prompt ?? `Sign in to ${target.name}`} focus={focus}>
      {question?.description && <div className="why"><Markdown text={question.description} streaming={false} /></div>}
      <div className="answers">
        <button type="button" className="primary" disabled={busy} onClick={() => void signIn()}>{busy ? 'Waiting for the browser' : 'Sign in'}</button>
        <button type="button" className="quiet" onClick={() => void waiting.dismiss(thread, card.requestId)}>Go on without it</button>
      </div>
    </CardFrame>
  );
}
