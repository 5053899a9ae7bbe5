import { useEffect, type ComponentType } from 'react';
import { Store, useStore } from '../state/store.ts';

const waiting: (() => Promise<void>)[] = [];

/** A part of the page that its first picture does without. It is fetched behind that picture, and stands at once when somebody opens it. */
export function later<Props extends object>(load: () => Promise<ComponentType<Props>>): ComponentType<Props> {
  const part = new Store<{ Component: ComponentType<Props> } | null>(null);
  const fetchPart = async (): Promise<void> => part.set(part.get() ?? { Component: await load() });
  waiting.push(fetchPart);
  return function Later(props: Props) {
    const fetched = useStore(part);
    useEffect(() => {
      void fetchPart();
    }, []);
    return fetched && <fetched.Component {...props} />;
  };
}

/** Fetches every such part, one after the other, while the reader has no need of the page. */
export async function fetchLaterParts(): Promise<void> {
  for (const fetchPart of waiting.splice(0)) await whileIdle(fetchPart);
}

export async function whileIdle(work: () => unknown): Promise<void> {
  await new Promise((resolve) => requestIdleCallback(resolve));
  await work();
}
