import { useEffect, type ComponentType, type FC } from 'react';
import { Store, useStore } from '../state/store.ts';

const waiting: (() => Promise<void>)[] = [];

/**
 * A part of the page that is fetched when it is first shown. One that most people open is fetched `ahead`, behind the
 * first picture, and stands at once.
 */
export function later<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  { ahead = false } = {},
): FC<Props> {
  const part = new Store<{ Component: ComponentType<Props> } | null>(null);
  const fetchPart = async (): Promise<void> => part.set(part.get() ?? { Component: await load() });
  if (ahead) waiting.push(fetchPart);
  return function Later(props: Props) {
    const fetched = useStore(part);
    useEffect(() => {
      void fetchPart();
    }, []);
    return fetched && <fetched.Component {...props} />;
  };
}

/** Fetches the parts that come ahead, one after the other, while the reader has no need of the page. */
export async function fetchLaterParts(): Promise<void> {
  for (const fetchPart of waiting.splice(0)) await whileIdle(fetchPart);
}

export async function whileIdle(work: () => unknown): Promise<void> {
  await new Promise((resolve) => requestIdleCallback(resolve));
  await work();
}
