/*
 * Asks an agent's questions one at a time and collects the answers in one array, with a list of
 * strings at the position of its question. Options, the text field and words that arrive through
 * wordTakers all change that array. From there save stores the current question's answers, and go
 * either moves to the next question or sends the whole array. Text is saved late, so choosing,
 * moving on and sending first drop the save that is still pending, or older text could be stored
 * after newer answers.
 */
import { useEffect, useEffectEvent, useId, useRef, useState } from 'react';
import type { AgentQuestion, QuestionOption } from '../../lib/types/agent-message.ts';
import { answersForNobody, NOBODY_ANSWERED, optionsOf } from '../../lib/conversation/unanswered-questions.ts';
import type { PendingQuestionRequest } from '../../lib/types/pending-question.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { isVantleSessionId } from '../../lib/vantles/vantle.ts';
import { useWorkspace } from '../state/workspace.ts';
import { moveThroughItems } from '../ui/move-through-items.ts';
import { CardFrame } from './card-frame.tsx';
import { Deadline } from './deadline.tsx';
import { useLateSave } from './use-late-save.ts';
import { useTyped } from './use-typed.ts';
import { optionsMeant, wordTakers } from './words-for-cards.ts';

export function QuestionCard({
  card,
  thread,
  focus,
}: {
  card: PendingQuestionRequest;
  thread: Thread;
  focus: boolean;
}) {
  const workspace = useWorkspace();
  const { waiting } = workspace;
  // The keys carry the request's id, so two requests don't share what was entered. The suffixes
  // keep the position and the raw text apart from the answers, which use the bare id.
  const [at, setAt] = useTyped(`${card.requestId} at`, () => card.activeQuestionIndex);
  // Answers already saved win over the recommended option, and an empty saved list counts as none.
  // With saved answers [['A'], []], the first question starts at ['A'] and the second at its
  // recommendation, if it has one.
  const [answers, setAnswers] = useTyped(card.requestId, () =>
    card.questions.map((question, index) =>
      card.answers[index]?.length ? card.answers[index] : recommended(question),
    ),
  );
  /** The words in the field. On their way they may read like an option, as "No" does before "No, only one". */
  const [typed, setTyped] = useTyped(`${card.requestId} typed`, () => '');
  const [busy, setBusy] = useState(false);
  const field = useRef<HTMLInputElement>(null);
  /** A number chose, and the keyboard has stayed on another option since: Enter sends, and doesn't choose that one. */
  const isNumbered = useRef(false);
  const saver = useLateSave();
  const id = useId();
  const question = card.questions[at];
  const options = question ? optionsOf(question) : [];
  const chosen = answers[at] ?? [];
  // Finds which answer belongs in the text field: the last one that equals the typed text or is no
  // option's label. With an option "No", typing "No" keeps the word in the field. Choosing that
  // option by its button clears typed, so the field is empty although the answer is the same.
  const own = chosen.findLast((answer) => answer === typed || !options.some((option) => option.label === answer)) ?? '';
  /** Where several may be chosen, one's own words stand beside them. */
  const withOwn = (text: string): string[] => {
    // Only the last copy of the own words is taken out, so an option with the same label stays
    // chosen. For ['Red', 'Re'] with "Re" in the field, writing "Ree" gives ['Red', 'Ree']. If
    // there were no own words, lastIndexOf gives -1 and nothing is removed. With a single choice
    // the text replaces everything.
    const picked = question?.multiple ? chosen.filter((_, index) => index !== chosen.lastIndexOf(own)) : [];
    return text ? [...picked, text] : picked;
  };
  // An effect event reads the answers of the latest render, so the taker registered below needn't
  // be registered again after each change. A plain false means the words were not taken. A promise
  // means they were put into the answers, and it resolves to the result of go.
  const takeWords = useEffectEvent((words: string): false | Promise<boolean> => {
    if (!question || busy) return false;
    const meant = optionsMeant(words, options, question.multiple === true);
    // Words that match no option can't be an answer where the question allows no custom one.
    if (!meant.length && question.custom === false) return false;
    // The new array goes to go directly, because answers keeps its old value until the next
    // render.
    const next = answers.with(at, meant.length ? meant : withOwn(words));
    setAnswers(next);
    return go(next);
  });
  useEffect(() => {
    // There is one taker for a request's id. It is removed when the card leaves or the id changes,
    // so words don't reach a card that is gone.
    const takers = wordTakers(workspace).set(card.requestId, (words) => takeWords(words));
    return () => void takers.delete(card.requestId);
  }, [workspace, card.requestId]);
  // This return has to stay below the hooks, since React needs the same hooks in the same order on
  // each render. Below it, question is known to exist.
  if (!question) return null;

  const last = at === card.questions.length - 1;
  const ready = given(chosen).length > 0;
  const facts = [
    ...(question.multiple && options.length > 1 ? ['Choose any number'] : []),
    ...(card.questions.length > 1 ? [`${at + 1} of ${card.questions.length}`] : []),
  ];

  // The pending late save is dropped first, as it holds older text. What is stored is trimmed and
  // without blanks, while the local answers keep the raw text, so a space typed between two words
  // doesn't vanish from the field.
  const save = (next: readonly string[], goTo?: number) => {
    saver.drop();
    void waiting.saveAnswers(thread, card.requestId, at, given(next), goTo);
  };
  const keep = (next: string[]) => {
    setAnswers((all) => all.map((each, index) => (index === at ? next : each)));
    save(next);
  };
  // A single choice replaces the whole list, own words included. With several, the label is
  // toggled: choosing "A" in ['A', 'B'] leaves ['B'], and choosing it again gives ['B', 'A']. Own
  // words that are no option's label stay in the list.
  const choose = (label: string) => {
    setTyped('');
    if (!question.multiple) return keep([label]);
    keep(chosen.includes(label) ? chosen.filter((each) => each !== label) : [...chosen, label]);
  };
  // The field changes at once and the save waits for a pause. The delayed save holds the question
  // index of this render, so it stores the text under the question it was written for.
  const write = (text: string) => {
    setTyped(text);
    const next = withOwn(text);
    setAnswers((all) => all.map((each, index) => (index === at ? next : each)));
    saver.later(() => save(next));
  };
  // Saves the current question together with the index to go to, then moves. The typed text is
  // cleared so that it isn't compared with the answers of the question shown next. Going back uses
  // the same path, even when nothing was answered.
  const show = (index: number, next = answers) => {
    save(next[at] ?? [], index);
    setTyped('');
    setAt(index);
  };
  /** Whether it reached the agent, or is kept for the last question's answer. */
  async function go(next = answers): Promise<boolean> {
    // Blank answers don't count, so [' '] neither moves on nor sends. While an answer is on its
    // way, a second Enter is ignored too.
    if (!given(next[at] ?? []).length || busy) return false;
    if (!last) {
      show(at + 1, next);
      return true;
    }
    // A late save must not follow the final answer, which already contains the same text.
    saver.drop();
    setBusy(true);
    // Sends the answers to all questions, trimmed, in the order of the questions.
    const isTaken = await waiting.answer(thread, card.requestId, next.map(given));
    setBusy(false);
    return isTaken;
  }
  const onKey = (key: string): boolean => {
    // The keys count from 1 and the array from 0, so "3" picks options[2]. A number beyond the
    // last option finds nothing and is returned as not handled.
    const option = /^[1-9]$/.test(key) ? options[Number(key) - 1] : undefined;
    if (option) {
      // The keyboard stays on the card, so nobody hears what its number chose.
      const isTaken = !question.multiple || !chosen.includes(option.label);
      workspace.notices.say(`${option.label} is ${isTaken ? '' : 'no longer '}chosen.`, 'chosen answer');
      choose(option.label);
      isNumbered.current = true;
    } else if (key === 'enter') void go();
    else return false;
    return true;
  };

  return (
    <CardFrame
      mark="question"
      label="Question"
      title={question.prompt}
      focus={focus}
      onKey={onKey}
      field={field}
      aside={facts.length > 0 && <span className="fact">{facts.join(', ')}</span>}
      asked={question.description && <p className="why">{question.description}</p>}
      choices={options.map((_, index) => `${id}-${index}`)}
    >
      {options.length > 0 && (
        <ol
          className="options"
          role={question.multiple ? 'group' : 'radiogroup'}
          aria-label={question.prompt}
          onKeyDown={(event) => moveThroughItems(event, '.option')}
          onFocus={() => (isNumbered.current = false)}
        >
          {options.map((option, index) => (
            <li key={option.label} role="presentation">
              <button
                id={`${id}-${index}`}
                type="button"
                className="option"
                role={question.multiple ? 'checkbox' : 'radio'}
                aria-checked={chosen.includes(option.label)}
                onClick={() => choose(option.label)}
                onKeyDown={(event) => {
                  // Whoever has clicked an option sends it like one that was chosen by its number.
                  if (event.key !== 'Enter' || !(chosen.includes(option.label) || isNumbered.current)) return;
                  // Without this the browser would turn Enter into a click on the button, which
                  // would choose this option or, where several may be chosen, undo it just before
                  // sending. On an option that is not chosen, the handler has already returned and
                  // Enter chooses it as usual.
                  event.preventDefault();
                  void go();
                }}
              >
                <kbd>{index < 9 ? index + 1 : ''}</kbd>
                <span>
                  <b>{option.label}</b>{' '}
                  {option.recommended && !/\(recommended\)$/i.test(option.label) && (
                    <span className="fact">Recommended</span>
                  )}
                  {option.description && (
                    <>
                      <br />
                      {option.description}
                    </>
                  )}
                  <Picture option={option} />
                </span>
              </button>
            </li>
          ))}
        </ol>
      )}
      {question.custom !== false && (
        <input
          ref={field}
          className="field"
          aria-label="Your own answer"
          placeholder={options.length ? 'Or write your own answer' : 'Write your answer'}
          value={own}
          onChange={(event) => write(event.target.value)}
          onBlur={saver.now}
          onKeyDown={(event) => {
            if (event.key === 'Enter') void go();
          }}
        />
      )}
      <div className="answers">
        <button type="button" className="primary" disabled={!ready || busy} onClick={() => void go()}>
          {last ? 'Answer' : 'Next question'}
          <kbd>Enter</kbd>
        </button>
        {at > 0 && (
          <button type="button" className="quiet" onClick={() => show(at - 1)}>
            Back
          </button>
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
        {/* An agent on another machine waits for its user. */}
        {!isVantleSessionId(card.sessionId) && <Deadline expiresAt={card.expiresAt} end={endOf(card)} />}
      </div>
    </CardFrame>
  );
}

/**
 * Trims and drops blanks: [' Yes ', ''] becomes ['Yes'], and [' '] becomes an empty list.
 */
function given(answers: readonly string[]): string[] {
  return answers.map((answer) => answer.trim()).filter(Boolean);
}

/**
 * Preselects the first recommended option, but only for a single choice. A question that allows
 * several starts with none chosen.
 */
function recommended(question: AgentQuestion): string[] {
  const option = question.multiple ? undefined : optionsOf(question).find((each) => each.recommended);
  return option ? [option.label] : [];
}

/** What becomes of the card when nobody answers. */
function endOf({ questions, answers }: PendingQuestionRequest): string {
  // The card states the outcome before the time is up. No result means it is dismissed. One
  // NOBODY_ANSWERED in any question is enough for "Goes on without you", and otherwise the answers
  // stand in for the user.
  const unattended = answersForNobody(questions, answers);
  if (!unattended) return 'Dismissed';
  return unattended.flat().includes(NOBODY_ANSWERED) ? 'Goes on without you' : 'Answered for you';
}

/** Only pictures are drawn: a picture of an option can run nothing. */
function Picture({ option: { visual, label } }: { option: QuestionOption }) {
  // An image wins over an svg if both are present. The svg text is encoded because a character
  // such as # would otherwise end the data in the URL. A visual with neither gives an empty
  // source, and nothing is drawn.
  if (!visual) return null;
  const source =
    'image' in visual ? visual.image : 'svg' in visual ? `data:image/svg+xml,${encodeURIComponent(visual.svg)}` : '';
  return source && <img className="picture" src={source} alt={visual.caption ?? label} />;
}
