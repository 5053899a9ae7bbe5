import { ArrowLeft, PanelRight } from 'lucide-react';
import { createContext, useContext, useEffect, useRef, useState, type ReactNode } from 'react';
import { createPortal } from 'react-dom';
import { useWorkspace } from '../../state/workspace.ts';
import { IconButton } from '../icon-button.tsx';
import { Mark, type MarkName } from '../mark.tsx';
import { Scale } from '../scale.tsx';
import { dropSecondClick } from '../second-click.ts';
import { useLate } from '../state-line.tsx';

const RestOfHead = createContext<HTMLElement | null>(null);

interface PageProps {
  title: string;
  /** The title leads back to the conversation. */
  back?: boolean;
  about?: string | undefined;
  tabs?: ReactNode;
  children: ReactNode;
}

/** The head of a page. Settings and the project page draw it for their pages; the frame below adds its tabs and actions. */
export function Page({ title, back = false, about, tabs, children }: PageProps) {
  const { navigation } = useWorkspace();
  const [rest, setRest] = useState<HTMLElement | null>(null);
  return (
    <>
      <header className="bar head-wide">
        {back ? (
          <>
            <button type="button" className="quiet back" title="Back" autoFocus onClick={() => navigation.back()}>
              <ArrowLeft className="i" />
              <span className="cut">{title}</span>
            </button>
            <kbd>Esc</kbd>
          </>
        ) : (
          <h1>{title}</h1>
        )}
        {about && <span className="fact about cut">{about}</span>}
        {tabs && <i className="rule" />}
        {tabs}
        <div ref={setRest} className="rest-of-head" />
      </header>
      <RestOfHead value={rest}>{children}</RestOfHead>
    </>
  );
}

/** Puts tabs and actions into the page's head: for tabs that must outlive the pattern they switch. */
export function InHead({ tabs, actions }: Pick<FrameProps, 'tabs' | 'actions'>) {
  const head = useContext(RestOfHead);
  const parts = (
    <>
      {tabs && (
        <div className="own-tabs">
          <i className="rule" />
          {tabs}
        </div>
      )}
      {actions && <div className="actions">{actions}</div>}
    </>
  );
  return head && createPortal(parts, head);
}

export interface FrameProps {
  /** `Tabs`, in the head. */
  tabs?: ReactNode;
  /** Buttons at the right of the head. */
  actions?: ReactNode;
  /** Sections at the right. A narrow window opens them from a button. */
  side?: ReactNode;
  /** What the side is about. In a narrow window it opens with it, and closes when that is nothing. */
  about?: string | null | undefined;
  /** `Decide` or `UnderWay`. */
  bar?: ReactNode;
  /** The sheet: a `Detail`, or a `.toolbar` and what fills the rest. */
  children?: ReactNode;
}

/** What every pattern stands on: pane | sheet | side, and one bar below. */
export function Frame({
  tabs,
  actions,
  pane,
  paneLabel,
  side,
  about,
  bar,
  children,
}: FrameProps & { pane?: ReactNode; paneLabel?: string }) {
  const [sideCalled, setSideCalled] = useState(Boolean(about));
  const [shownAbout, setShownAbout] = useState(about);
  if (shownAbout !== about) {
    setShownAbout(about);
    setSideCalled(Boolean(about));
  }
  const sideButton = side && (
    <IconButton
      label="Details"
      icon={PanelRight}
      className="icon calls-side"
      aria-pressed={sideCalled}
      onClick={() => setSideCalled(!sideCalled)}
    />
  );
  return (
    <main className="frame">
      <InHead
        tabs={tabs}
        actions={
          (actions || sideButton) && (
            <>
              {actions}
              {sideButton}
            </>
          )
        }
      />
      {pane && (
        <section className="pane" aria-label={paneLabel}>
          {pane}
        </section>
      )}
      <div className="sheet">{children}</div>
      {side && (
        <section className="side" aria-label="Details" data-called={sideCalled || undefined}>
          {side}
        </section>
      )}
      {bar}
    </main>
  );
}

/** One thing in the sheet: its name, a line on it, and its sections. */
export function Detail({
  title,
  lead,
  actions,
  children,
}: {
  title: ReactNode;
  lead?: ReactNode;
  actions?: ReactNode;
  children?: ReactNode;
}) {
  return (
    <div className="scroll">
      <div className="detail">
        <header>
          <h2>{title}</h2>
          <span className="push" />
          {actions}
        </header>
        {lead && <p className="lead">{lead}</p>}
        {children}
      </div>
    </div>
  );
}

/** Stands above each section of a `Detail`. */
export function DetailHeading({ title, fact, children }: { title: string; fact?: ReactNode; children?: ReactNode }) {
  return (
    <div className="detail-heading">
      <h3>{title}</h3>
      {fact !== undefined && <span className="fact cut">{fact}</span>}
      <span className="push" />
      {children}
    </div>
  );
}

/** The bar while something is to be decided; its children are the answers. */
export function Decide({
  question,
  note,
  mark,
  children,
}: {
  question: string;
  note?: ReactNode;
  mark?: MarkName;
  children?: ReactNode;
}) {
  const { notices } = useWorkspace();
  const words = useRef<HTMLParagraphElement>(null);
  // It comes by itself, below what somebody is at.
  useEffect(() => notices.say(words.current?.textContent ?? question, 'decision'), [notices, question]);
  return (
    <div className="decide" role="group" aria-label={question} onClickCapture={dropSecondClick}>
      {mark && <Mark name={mark} />}
      <p ref={words}>
        <b>{question}</b> {note}
      </p>
      {children}
    </div>
  );
}

/** The bar while something runs; its children stand at the right: the time, Stop. */
export function UnderWay({
  what,
  steps,
  children,
}: {
  what: ReactNode;
  steps?: { done: number; of: number } | undefined;
  children?: ReactNode;
}) {
  const { notices } = useWorkspace();
  const words = useRef<HTMLSpanElement>(null);
  const isSettled = useLate();
  // A status is heard as it changes, not as it comes: whoever has just decided hears that the work has begun.
  useEffect(() => {
    if (isSettled) notices.say(words.current?.textContent ?? '', 'decision');
  }, [notices, isSettled]);
  return (
    <div className="under-way" onClickCapture={dropSecondClick}>
      <Mark name="run" />
      <span ref={words} className="cut" role="status">
        {what}
      </span>
      {steps && steps.of > 0 && (
        <>
          <Scale
            value={steps.done / steps.of}
            ticks={Math.min(steps.of, 20)}
            label={`${steps.done} of ${steps.of} done`}
          />
          <span className="fact">
            {steps.done} of {steps.of}
          </span>
        </>
      )}
      <span className="push" />
      {children}
    </div>
  );
}
