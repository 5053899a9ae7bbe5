import type { ReactNode } from 'react';
import { folderOf, nameOf } from './path-names.ts';

/** Above a file that is shown: its name, where it lies, and what can be done with it. */
export function FileHead({ path, children }: { path: string; children: ReactNode }) {
  return (
    <div className="sum path">
      <b className="cut" title={path}>
        {nameOf(path)}
      </b>
      <span className="where fact">{folderOf(path)}</span>
      {children}
    </div>
  );
}
