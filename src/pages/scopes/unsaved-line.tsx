import type { ReactNode } from 'react';
import { keyOfPlace } from '../state/file-place.ts';
import { unsavedPathsIn } from '../files/unsaved-texts.ts';
import { useWorkspace } from '../state/workspace.ts';
import { someOf } from './scope-facts.ts';

/** What was typed into files of a project, or of one of its scopes, and would go with them. */
export function UnsavedLine({ projectId, scopeBucketId }: { projectId: string; scopeBucketId?: string }) {
  const { keptTexts } = useWorkspace();
  return (
    <UnsavedFiles
      files={unsavedPathsIn(keptTexts, scopeBucketId ? keyOfPlace({ projectId, scopeBucketId }) : projectId)}
    />
  );
}

/** What can be done about them stands behind. */
export function UnsavedFiles({ files, children }: { files: readonly string[]; children?: ReactNode }) {
  return (
    files.length > 0 && (
      <p className="why">
        <b>What you wrote in {someOf(files)} is not saved.</b> {children}
      </p>
    )
  );
}
