import type { KeyboardEvent, ReactNode } from 'react';
import { Mark, type MarkName } from './mark.tsx';

export interface Tab<Id> {
  id: Id;
  name: string;
  mark?: MarkName;
  /** A figure, or an element of the class `fact`. */
  fact?: ReactNode;
}

export interface TabsProps<Id> {
  label: string;
  tabs: readonly Tab<Id>[];
  value: Id;
  onChange: (id: Id) => void;
  /** In place of `onChange` for a tab that the arrow keys come to, perhaps on the way to another. */
  onPass?: (id: Id) => void;
  /** Enter on the open tab. */
  onEnter?: () => void;
  /** The id of the element that shows the open tab. */
  controls?: string;
}

/** Names side by side, a thick rule below the open one. */
export function Tabs<Id extends string>({
  label,
  tabs,
  value,
  onChange,
  onPass = onChange,
  onEnter,
  controls,
}: TabsProps<Id>) {
  const open = Math.max(
    0,
    tabs.findIndex(({ id }) => id === value),
  );
  const move = (event: KeyboardEvent<HTMLElement>) => {
    if (event.key === 'Enter' && onEnter && event.target === event.currentTarget.children[open]) {
      event.preventDefault();
      onEnter();
    }
    const step = { ArrowRight: 1, ArrowLeft: -1 }[event.key];
    if (!step) return;
    event.preventDefault();
    const at = (open + step + tabs.length) % tabs.length;
    const button = event.currentTarget.children[at];
    if (tabs[at]) onPass(tabs[at].id);
    if (button instanceof HTMLElement) button.focus();
  };
  return (
    <div className="tabs" role="tablist" aria-label={label} onKeyDown={move}>
      {tabs.map(({ id, name, mark, fact }, index) => (
        <button
          key={id}
          type="button"
          role="tab"
          aria-selected={id === value}
          aria-controls={controls}
          tabIndex={index === open ? 0 : -1}
          onClick={() => onChange(id)}
        >
          {mark && <Mark name={mark} />}
          {name} {typeof fact === 'string' || typeof fact === 'number' ? <span className="fact">{fact}</span> : fact}
        </button>
      ))}
    </div>
  );
}
