/*
 * Shows the utilities an agent suggests and sends back the user's decision: install, decline, or
 * words of their own. All three go through one `answer` function, which blocks further answers
 * while one is on its way. The typed words live in the unsaved store rather than in the component
 * and are cleared once an answer is taken.
 */
import { useState } from 'react';
import {
  UTILITY_SUGGESTION_DECLINE_ANSWER,
  UTILITY_SUGGESTION_INSTALL_ANSWER,
} from '../../lib/gateway/utility-suggestion.ts';
import { CardFrame } from '../cards/card-frame.tsx';
import { Deadline } from '../cards/deadline.tsx';
import { insteadKey } from '../cards/left-words.ts';
import type { CardProps } from '../feature.ts';
import { useWorkspace } from '../state/workspace.ts';
import { useUnsaved } from '../ui/use-unsaved.ts';
import './suggestion-card.css';

/** Tools that an agent proposes. What they run is shown as plain text, and no key accepts them by accident. */
export function SuggestionCard({ card, thread, focus }: CardProps) {
  const { waiting } = useWorkspace();
  const [busy, setBusy] = useState(false);
  // `null` means that the field is closed, an empty string that it is open with nothing typed.
  // Tests must therefore compare with `null`; a plain truth test would close the field as soon as
  // it is emptied.
  const { content: own, change: setOwn } = useUnsaved<string>(insteadKey(thread.id, card.id));
  const entry = card.kind === 'question' ? card.request.questions[0]?.utilitySuggestion : undefined;
  // Stands below the hooks because React needs them to run in the same order at each drawing.
  if (card.kind !== 'question' || !entry) return null;
  const answer = (words: string) => {
    // Disables both buttons and holds back the form until the answer settles, even if it fails.
    // The typed words go only if the answer was taken, so after a refusal they can be sent again.
    setBusy(true);
    void waiting
      .answer(thread, card.request.requestId, [[words]])
      .then((isTaken) => isTaken && setOwn(null))
      .finally(() => setBusy(false));
  };
  // The install button lies outside the form and is no submit button, so Enter in the text field
  // sends the words and never installs. Only MCP servers show their source.
  return (
    <CardFrame
      mark="question"
      label="Suggested capability"
      title={`Install ${entry.name}?`}
      focus={focus}
      asked={
        <>
          <p className="why">{entry.reason}</p>
          <ul className="suggested">
            {entry.utilities.map(({ name, kind, description, source }, index) => (
              <li key={index}>
                <b>{name}</b> <span className="fact">{kind === 'mcp' ? 'MCP server' : 'Skill'}</span>
                {description && <p>{description}</p>}
                {kind === 'mcp' && <code>{source}</code>}
              </li>
            ))}
          </ul>
        </>
      }
    >
      {own !== null && (
        <form
          onSubmit={(event) => {
            // Without this the browser would submit the form itself and load the page anew.
            event.preventDefault();
            // Blank words are not sent; others go as typed, with their outer spaces.
            if (own.trim() && !busy) answer(own);
          }}
        >
          <input
            className="field"
            autoFocus
            aria-label="What to do instead"
            placeholder="What should the agent do instead? Enter sends it."
            value={own}
            onChange={(event) => setOwn(event.target.value)}
          />
        </form>
      )}
      <div className="answers">
        <button
          type="button"
          className="primary"
          disabled={busy}
          onClick={() => answer(UTILITY_SUGGESTION_INSTALL_ANSWER)}
        >
          {UTILITY_SUGGESTION_INSTALL_ANSWER}
        </button>
        <button
          type="button"
          className="quiet"
          disabled={busy}
          onClick={() => answer(UTILITY_SUGGESTION_DECLINE_ANSWER)}
        >
          {UTILITY_SUGGESTION_DECLINE_ANSWER}
        </button>
        {own === null && (
          <button type="button" className="quiet" onClick={() => setOwn('')}>
            Say what to do instead
          </button>
        )}
        <span className="push" />
        <Deadline expiresAt={card.request.expiresAt} end="Declined" />
      </div>
    </CardFrame>
  );
}
