import { useEffect, useEffectEvent, useState } from 'react';
import { sentenceOf } from '../state/notices.ts';

export type Answer<T> = { value: T; failure?: undefined } | { value?: undefined; failure: string };

/** What a question was answered; null until then. A new key asks anew; a new version asks anew while the last answer stands. */
export function useAnswer<T>(key: string, ask: () => Promise<T>, version: unknown = key): Answer<T> | null {
  const [answer, setAnswer] = useState<{ key: string; answer: Answer<T> } | null>(null);
  const start = useEffectEvent(ask);
  useEffect(() => {
    let current = true;
    start().then(
      (value) => {
        if (current) setAnswer({ key, answer: { value } });
      },
      (error: unknown) => {
        if (current) setAnswer({ key, answer: { failure: sentenceOf(error) } });
      },
    );
    return () => {
      current = false;
    };
  }, [key, version]);
  return answer?.key === key ? answer.answer : null;
}
