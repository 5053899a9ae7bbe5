import type { MouseEvent, ReactNode } from 'react';
import { folderOf, nameOf } from './path-names.ts';

/** Somebody who writes clicks a button beside the text and writes on. */
export function keepWriting(event: MouseEvent): void {
  if (event.target instanceof Element && event.target.closest('button')) event.preventDefault();
}

/** Above a file that is shown: its name, where it lies, and what can be done with it. */
export function FileHead({ path, children }: { path: string; children: ReactNode }) {
  return (
    <div className="sum path" onMouseDown={keepWriting}>
      <b className="cut" title={path}>
        {nameOf(path)}
      </b>
      <span className="where fact">{folderOf(path)}</span>
      {children}
    </div>
  );
}
