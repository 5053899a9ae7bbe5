import type { ReactNode } from 'react';

/** A heading with what can be done about the whole section. */
export function SectionHead({ title, children }: { title: string; children: ReactNode }) {
  return (
    <header className="section-head">
      <h2>{title}</h2>
      {children}
    </header>
  );
}

/** One thing to choose: what it is at the left, the choice at the right. */
export function Setting({ name, note, children }: { name: string; note?: ReactNode; children?: ReactNode }) {
  return (
    <div className="setting">
      <div>
        <b>{name}</b>
        {note && <p className="fact">{note}</p>}
      </div>
      {children}
    </div>
  );
}
