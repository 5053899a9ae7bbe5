import type { ReactNode } from 'react';
import { someOf } from './scope-facts.ts';

/** What was typed into files, and would go with them. What can be done about it stands behind. */
export function UnsavedFiles({ files, children }: { files: readonly string[]; children?: ReactNode }) {
  return (
    files.length > 0 && (
      <p className="why">
        <b>What you wrote in {someOf(files)} is not saved.</b> {children}
      </p>
    )
  );
}
