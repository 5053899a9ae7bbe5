/*
 * Signs the user in to a tool server through the browser and answers the waiting request once the
 * server is connected. signIn keeps busy and failure up to date around that wait, and an
 * unfinished or failed try leaves the request open for another one. decline closes the request
 * instead, and can do so while the browser is still being waited for.
 */
import { useState } from 'react';
import type { McpSignInTarget } from '../../lib/types/agent-message.ts';
import type { PendingQuestionRequest } from '../../lib/types/pending-question.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { Markdown } from '../conversation/markdown/markdown.tsx';
import { sentenceOf } from '../state/notices.ts';
import { useWorkspace } from '../state/workspace.ts';
import { signInThroughBrowser } from '../utilities/sign-in.ts';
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
  const [failure, setFailure] = useState<string>();
  // Only the first question is used, for the title and the description.
  const [question] = card.questions;

  const signIn = async () => {
    setBusy(true);
    // Clears the message of an earlier try, so it doesn't stand there while a new one is running.
    setFailure(undefined);
    try {
      const { state } = await signInThroughBrowser(api, target.utilityId);
      // The outer list holds one entry for each question, and here it is one question with the
      // fixed answer signed_in. The await keeps a failure of this call inside the try, so it is
      // shown as well.
      if (state === 'connected') await waiting.answer(thread, card.requestId, [['signed_in']]);
      else setFailure('The sign-in was not finished.');
    } catch (error) {
      // The text is placed in the middle of the alert, before "Try again", so it has to be a
      // sentence of its own.
      setFailure(sentenceOf(error));
    }
    // Reached after success and failure alike, because the catch doesn't throw again.
    setBusy(false);
  };
  const decline = () => {
    // There is a sign-in to cancel only while busy. The cancelling isn't awaited and its failure
    // is ignored, so it can't hold up the dismissal.
    if (busy) void api.invoke('utilities:oauthCancel', target.utilityId).catch(() => undefined);
    void waiting.dismiss(thread, card.requestId);
  };

  return (
    <CardFrame
      mark="secret"
      label="Sign-in"
      title={question?.prompt ?? `Sign in to ${target.name}`}
      focus={focus}
      asked={
        question?.description && (
          <div className="why">
            <Markdown text={question.description} streaming={false} />
          </div>
        )
      }
    >
      {failure && (
        <p className="why" role="alert">
          You could not be signed in to {target.name}. {failure} Try again, or go on without it.
        </p>
      )}
      <div className="answers">
        <button type="button" className="primary" disabled={busy} onClick={() => void signIn()}>
          {busy ? 'Waiting for the browser' : 'Sign in'}
        </button>
        <button type="button" className="quiet" onClick={decline}>
          Go on without it
        </button>
        <span className="push" />
        <Deadline expiresAt={card.expiresAt} end="Declined" />
      </div>
    </CardFrame>
  );
}
