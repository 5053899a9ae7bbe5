import { useState } from 'react';
import { Decide } from '../ui/patterns/frame.tsx';
import type { Decision, PlanAnswer } from './decisions.ts';

/** Only the first is filled: it is the one to take next. */
export function Answers({ answers }: { answers: readonly PlanAnswer[] }) {
  const [busy, setBusy] = useState<string | null>(null);
  const take = ({ label, run }: PlanAnswer) => {
    setBusy(label);
    void Promise.resolve(run()).finally(() => setBusy(null));
  };
  const first = answers.find(({ disabled }) => !disabled);
  return answers.map((answer, index) => (
    <button
      key={answer.label}
      type="button"
      className={answer === first ? 'primary' : index < 2 ? 'plain' : 'quiet'}
      disabled={answer.disabled || busy !== null}
      onClick={() => take(answer)}
    >
      {answer.label}
    </button>
  ));
}

/** At the foot of a page. The filled answer stands last, where the hand is. */
export function DecideBar({ decision }: { decision: Decision }) {
  return (
    <Decide question={decision.question} note={decision.note}>
      <span className="plan-answers">
        <Answers key={decision.question} answers={decision.answers} />
      </span>
    </Decide>
  );
}
