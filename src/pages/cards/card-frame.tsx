import { useEffect, useRef, type KeyboardEvent, type ReactNode } from 'react';
import { Mark } from '../ui/mark.tsx';

/** A thick rule, a tile, a question, the answers. Its keys act while the card has the focus and nobody is typing. */
export function CardFrame({ mark, label, title, aside, focus, onKey, children }: {
  mark: 'command' | 'question' | 'secret';
  label: string;
  title: string;
  aside?: ReactNode;
  focus: boolean;
  onKey?: (key: string) => boolean;
  children: ReactNode;
}) {
  const section = useRef<HTMLElement>(null);
  useEffect(() => { if (focus) section.current?.focus(); }, [focus]);
  const onKeyDown = (event: KeyboardEvent) => {
    const typing = event.target instanceof HTMLInputElement || event.target instanceof HTMLTextAreaElement;
    const pressing = event.key === 'Enter' && event.target instanceof HTMLButtonElement;
    if (typing || pressing || event.ctrlKey || event.metaKey || event.altKey || !onKey?.(event.key.toLowerCase())) return;
    event.preventDefault();
    event.stopPropagation();
  };
  return (
    <section ref={section} className="card" aria-label={label} tabIndex={-1} onKeyDown={onKeyDown}>
      <header><Mark name={mark} /><h3 title={title}>{title}</h3><span className="push" />{aside}</header>
      {children}
    </section>
  );
}
