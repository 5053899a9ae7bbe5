import { useLayoutEffect, useRef, type FocusEvent } from 'react';
import { flushSync } from 'react-dom';
import type { Project } from '../../lib/types/project.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { PAGE } from './thread-lines.tsx';

/** So much of the list is drawn above and below what is in view, in heights of the view. */
const AHEAD = '100%';

/**
 * The words of a project, as high as its lines, until it is nearly in view: so the list keeps its length, and the browser's
 * search finds them. The keyboard comes in as if the lines stood there already.
 */
export function DistantProject({ project, onNear }: { project: Project; onNear: () => void }) {
  const { threads } = useWorkspace();
  const isListed = useSelected(threads.listed, () => threads.isListed(project.id));
  const titles = useSelected(threads.all, (all) => titlesOf(threads.ofProject(project.id, all), isListed));
  const place = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const element = place.current;
    if (!element) return;
    // What the first picture shows is drawn for it.
    if (element.getBoundingClientRect().top < innerHeight) return onNear();
    const view = new IntersectionObserver((entries) => entries.some((entry) => entry.isIntersecting) && onNear(), {
      root: element.closest('.scroll'),
      rootMargin: AHEAD,
    });
    view.observe(element);
    return () => view.disconnect();
  }, [onNear]);

  const enter = ({ currentTarget, relatedTarget }: FocusEvent) => {
    const section = currentTarget.closest('section');
    const isFromBelow =
      relatedTarget instanceof Node &&
      (currentTarget.compareDocumentPosition(relatedTarget) & Node.DOCUMENT_POSITION_FOLLOWING) > 0;
    flushSync(onNear);
    const stops = [...(section?.querySelectorAll<HTMLElement>('button:not([tabindex="-1"])') ?? [])];
    stops.at(isFromBelow ? -1 : 0)?.focus();
  };
  return (
    <div ref={place}>
      <div className="project">
        <span className="m" />
        <h2>
          <span className="name">{project.name}</span>
        </h2>
      </div>
      <p className="item distant" tabIndex={0} onFocus={enter}>
        {titles}
      </p>
    </div>
  );
}

function titlesOf(threads: readonly Thread[], isListed: boolean): string {
  if (!threads.length && isListed) return 'No threads yet';
  const titles = threads.slice(0, PAGE).map(({ title }) => title);
  return [...titles, ...(threads.length < PAGE && isListed ? [] : ['Show more'])].join('\n');
}
