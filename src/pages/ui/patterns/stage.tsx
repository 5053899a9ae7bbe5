import type { ReactNode } from 'react';
import './stage.css';

interface StageProps {
  /** Above the toolbar: the pictures that can be chosen. */
  strip?: ReactNode;
  toolbar: ReactNode;
  /** The picture keeps its own shape and stands in the middle; otherwise it fills the room. */
  fitted?: boolean;
  /** Below the picture. */
  timeline?: ReactNode;
  /** Who acts on the picture. */
  line?: ReactNode;
  children: ReactNode;
}

/** One toolbar and somebody else's picture. It fills a dock, or the sheet of a `Frame`. */
export function Stage({ strip, toolbar, fitted = false, timeline, line, children }: StageProps) {
  return (
    <>
      {strip}
      <div className="toolbar">{toolbar}</div>
      <div className={fitted ? 'stage fitted' : 'stage'}>{children}</div>
      {timeline}
      {line && (
        <div className="under-way" role="status">
          {line}
        </div>
      )}
    </>
  );
}
