import { useEffect, useEffectEvent, useState } from 'react';
import { isAnswerLost } from '../../lib/vantles/lost-answer.ts';
import { sentenceOf } from '../state/notices.ts';

/** A line to another machine may be back at any time. */
const LOOK_AGAIN_MS = 4_000;

export type Answer<T> =
  | { value: T; failure?: undefined }
  | {
      value?: undefined;
      failure: string;
      /** Asks once more. */
      again?: () => void;
    };

/** What a question was answered; null until then. A new key asks anew; a new version asks anew while the last answer stands. */
export function useAnswer<T>(key: string, ask: () => Promise<T>, version: unknown = key): Answer<T> | null {
  const [answer, setAnswer] = useState<{ key: string; answer: Answer<T> } | null>(null);
  const [tries, setTries] = useState(0);
  const start = useEffectEvent(ask);
  useEffect(() => {
    let current = true;
    let retry: ReturnType<typeof setTimeout> | undefined;
    start().then(
      (value) => {
        if (current) setAnswer({ key, answer: { value } });
      },
      (error: unknown) => {
        const again = (): void => {
          setAnswer(null);
          setTries((count) => count + 1);
        };
        if (!current) return;
        const failure = sentenceOf(error);
        setAnswer({ key, answer: { failure, again } });
        if (isAnswerLost(failure)) retry = setTimeout(() => setTries((count) => count + 1), LOOK_AGAIN_MS);
      },
    );
    return () => {
      current = false;
      clearTimeout(retry);
    };
  }, [key, version, tries]);
  return answer?.key === key ? answer.answer : null;
}
