import type { ReactNode } from 'react';

/** One thing to choose: what it is at the left, the choice at the right. */
export function Setting({ name, note, children }: { name: string; note?: ReactNode; children?: ReactNode }) {
  return <div className="setting"><div><b>{name}</b>{note && <p className="fact">{note}</p>}</div>{children}</div>;
}
