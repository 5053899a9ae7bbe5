import { useState } from 'react';

/** The texts of a form, and what the line of each of them takes. */
export function useFields<Texts extends Record<keyof Texts, string>>(first: Texts) {
  const [texts, setTexts] = useState(first);
  const field = (name: keyof Texts) => ({
    value: texts[name],
    onChange: (value: string) => setTexts((now) => ({ ...now, [name]: value })),
  });
  return [texts, field] as const;
}
