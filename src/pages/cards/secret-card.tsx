/*
 * Asks for one or more secrets, given either as a value or as a description of where the value is.
 * The drafts stand in the order of the questions and start from what the card had saved. Edits go
 * through change, which updates the draft on the page at once and schedules its save. Submitting
 * the form, by button or by Enter, drops a pending save and sends for each secret only the form
 * that is in use.
 */
import { Eye, EyeOff } from 'lucide-react';
import { useId, useState } from 'react';
import type { PendingQuestionRequest, SecretDraft } from '../../lib/types/pending-question.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { useWorkspace } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { keepPastedLines } from '../ui/keep-pasted-lines.ts';
import { CardFrame } from './card-frame.tsx';
import { Deadline } from './deadline.tsx';
import { useLateSave } from './use-late-save.ts';
import { useTyped } from './use-typed.ts';

/**
 * Both texts are kept whichever mode is on, so switching to the other field and back loses
 * nothing. alternativeMode decides which of them is checked and sent.
 */
interface Typed {
  value: string;
  alternative: string;
  alternativeMode: boolean;
}

/**
 * Fills the gaps of a saved draft, and gives an empty one in value mode when there is none.
 */
const typedOf = (draft: SecretDraft | undefined): Typed => ({
  value: draft?.value ?? '',
  alternative: draft?.alternative ?? '',
  alternativeMode: draft?.alternativeMode ?? false,
});

export function SecretCard({ card, thread, focus }: { card: PendingQuestionRequest; thread: Thread; focus: boolean }) {
  const { waiting } = useWorkspace();
  // Drafts are matched to questions by index, here and in save, so both arrays must keep the same
  // order.
  const [drafts, setDrafts] = useTyped(card.requestId, () =>
    card.questions.map((_, index) => typedOf(card.secretDrafts?.[index])),
  );
  // The index of the one value shown in plain text, or null for none. Showing another hides the
  // one before.
  const [shown, setShown] = useState<number | null>(null);
  const [busy, setBusy] = useState(false);
  const saver = useLateSave();
  const id = useId();
  // A description of only spaces doesn't count as filled, but a value of only spaces does, since
  // spaces may belong to a secret. All questions have to be filled before the form can be sent.
  const filled = drafts.every((draft) => (draft.alternativeMode ? draft.alternative.trim() : draft.value));
  const [first] = card.questions;
  // A single secret gives the card its header or, without one, its prompt. Three secrets give
  // "Save 3 secrets".
  const title =
    card.questions.length === 1 && first ? (first.header ?? first.prompt) : `Save ${card.questions.length} secrets`;

  const change = (index: number, patch: Partial<Typed>) => {
    // The whole draft is built first, because the same object goes into the state and into the
    // save. The patch comes last and overrides only its own fields, so { value } leaves the mode
    // and the description alone.
    const draft = { ...(drafts[index] ?? typedOf(undefined)), ...patch };
    setDrafts((all) => all.map((each, at) => (at === index ? draft : each)));
    // The saver holds one pending save, and a new change replaces it. Leaving a field saves its
    // text at once through onBlur, before typing in another field can push it out.
    saver.later(() => void waiting.saveSecretDraft(thread, card.requestId, index, draft));
  };
  const save = () => {
    // The same conditions disable the button. Checked here as well, they keep save from sending
    // twice, however it is called.
    if (!filled || busy) return;
    saver.drop();
    setBusy(true);
    // A question without a secretId sends nothing. The others send either an alternative, trimmed,
    // or a value exactly as typed, but not both: a draft with value "x" and the mode on sends only
    // its alternative.
    const submissions = card.questions.flatMap(({ secretId }, index) => {
      const draft = drafts[index];
      if (!secretId || !draft) return [];
      return [
        draft.alternativeMode ? { secretId, alternative: draft.alternative.trim() } : { secretId, value: draft.value },
      ];
    });
    // busy ends whether the call succeeds or fails, so the form can be sent again if the card is
    // still there.
    void waiting.answerSecret(thread, card.requestId, submissions).finally(() => setBusy(false));
  };

  return (
    <CardFrame mark="secret" label="Secret request" title={title} focus={focus}>
      <form
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault();
          save();
        }}
      >
        {card.questions.map((question, index) => {
          const draft = drafts[index] ?? typedOf(undefined);
          const name = question.secretEnvironmentVariable ?? question.header ?? question.prompt;
          // The prompt fills in for a missing description only if there is a header, because
          // otherwise the prompt may already serve as the name. With several secrets that have a
          // description, the prompt stands before it and gets a full stop if it lacks an end mark:
          // "Enter the key" becomes "Enter the key. ".
          const about = question.description ?? (question.header ? question.prompt : '');
          // The title of the card names a single one.
          const isNamed = card.questions.length === 1 || about === question.prompt;
          return (
            <div key={question.secretId ?? index} className="secret">
              <code>{name}</code>
              <p id={`${id}${index}`}>
                {!isNamed && `${question.prompt.replace(/(?<![.?!])$/, '.')} `}
                {about} The agent is told the name, not the value. Its commands can read the value.
              </p>
              <span>
                {draft.alternativeMode ? (
                  <input
                    className="field"
                    aria-label={`Where ${name} is`}
                    aria-describedby={`${id}${index}`}
                    placeholder="For example: the same as in the staging utility"
                    value={draft.alternative}
                    onChange={(event) => change(index, { alternative: event.target.value })}
                    onBlur={saver.now}
                  />
                ) : (
                  <input
                    className="field"
                    aria-label={name}
                    aria-describedby={`${id}${index}`}
                    type={shown === index ? 'text' : 'password'}
                    autoComplete="off"
                    value={draft.value}
                    onChange={(event) => change(index, { value: event.target.value })}
                    onPaste={keepPastedLines((value) => change(index, { value }))}
                    onBlur={saver.now}
                  />
                )}
                {!draft.alternativeMode && (
                  <IconButton
                    label={shown === index ? 'Hide' : 'Show'}
                    icon={shown === index ? EyeOff : Eye}
                    onClick={() => setShown(shown === index ? null : index)}
                  />
                )}
              </span>
              {card.questions.length > 1 && (
                <Otherwise draft={draft} onChange={(alternativeMode) => change(index, { alternativeMode })} />
              )}
            </div>
          );
        })}
        <div className="answers">
          <button type="submit" className="plain" disabled={!filled || busy}>
            {card.questions.length > 1 ? 'Save secrets' : 'Save secret'}
          </button>
          {card.questions.length === 1 && drafts[0] && (
            <Otherwise draft={drafts[0]} onChange={(alternativeMode) => change(0, { alternativeMode })} />
          )}
          <button
            type="button"
            className="quiet"
            disabled={busy}
            onClick={() => void waiting.dismiss(thread, card.requestId)}
          >
            Dismiss
          </button>
          <span className="push" />
          <Deadline expiresAt={card.expiresAt} end="Closed" />
        </div>
      </form>
    </CardFrame>
  );
}

/** The app may find a value that is already on this machine. */
function Otherwise({ draft, onChange }: { draft: Typed; onChange: (alternativeMode: boolean) => void }) {
  // Holds no state: it reports the opposite of the current mode, and the caller puts that into the
  // draft.
  return (
    <button type="button" className="quiet" onClick={() => onChange(!draft.alternativeMode)}>
      {draft.alternativeMode ? 'Enter the value' : 'Tell where it is'}
    </button>
  );
}
