import { useEffect, type ComponentType, type FC } from 'react';
import { Store, useStore } from '../state/store.ts';
import { whileIdle } from '../state/while-idle.ts';
import { useWorkspace } from '../state/workspace.ts';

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
    const { notices } = useWorkspace();
    const fetched = useStore(part);
    useEffect(() => {
      fetchPart().catch(() =>
        notices.add({
          id: 'missing-part',
          kind: 'error',
          message: 'A part of this window could not be loaded.',
          // That gets all that are missing, whatever their files are called by now.
          action: { label: 'Load the window again', run: () => location.reload() },
        }),
      );
    }, [notices]);
    return fetched && <fetched.Component {...props} />;
  };
}

/** Fetches the parts that come ahead, one after the other. One that fails is told of when it is to be shown. */
export async function fetchLaterParts(): Promise<void> {
  for (const fetchPart of waiting.splice(0)) await whileIdle(fetchPart).catch(() => undefined);
}
