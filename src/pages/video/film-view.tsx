/*
 * Opens the film's `index.html` through `design:open` and hands the tab it gets, with a stage
 * showing it, to `children`. Until there is an answer a working line stands in its place, and a
 * failure shows instead of the film, so `children` runs with a real tab id.
 */
import { useEffect, type ReactNode } from 'react';
import { TabPage } from '../browser/tab-page.tsx';
import { useTabState } from '../browser/tab-row.ts';
import { useWorkspace } from '../state/workspace.ts';
import { keyOfWork, type WorkPlace } from '../studio/work-history.ts';
import { FailedAnswer, WorkingLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import '../browser/browser.css';
import './film-view.css';

/** The film itself, in the page that plays it. `children` gets that page's tab. */
export function FilmView({
  place,
  onShown,
  children,
}: {
  place: WorkPlace;
  /** After every load of the page. */
  onShown?: () => void;
  children: (tabId: string, stage: ReactNode) => ReactNode;
}) {
  const { api } = useWorkspace();
  const { projectId, threadId, directory } = place;
  const opened = useAnswer(keyOfWork(place), () =>
    api.invoke('design:open', projectId, threadId, directory, 'index.html', false, 'video'),
  );
  const tabId = opened?.value?.tabId;
  // A tab whose state is not known yet counts as loading, so `onShown` can't come too early.
  const isLoading = useTabState(tabId)?.loading !== false;
  // Loading turns true and false again on a reload, which calls `onShown` once more. A new
  // function does too, so callers should pass a stable one.
  useEffect(() => {
    if (tabId && !isLoading) onShown?.();
  }, [tabId, isLoading, onShown]);
  if (opened?.failure) return <FailedAnswer of={opened} />;
  if (!opened?.value) return <WorkingLine>Opening the film</WorkingLine>;
  const { url } = opened.value;
  const row = { tabId: opened.value.tabId, projectId, threadId, boxId: null, url, title: 'Film', favicon: null };
  return children(
    row.tabId,
    <div className="film-stage">
      <TabPage key={row.tabId} row={row} name="the film" />
    </div>,
  );
}
