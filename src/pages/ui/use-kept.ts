import { useState } from 'react';

/** A choice of the reader's that outlives the window. */
export function useKept<T extends string>(key: string, choices: readonly T[], first: T): [T, (value: T) => void] {
  const [value, setValue] = useState(() => choices.find((choice) => choice === localStorage.getItem(key)) ?? first);
  return [
    value,
    (next) => {
      localStorage.setItem(key, next);
      setValue(next);
    },
  ];
}
