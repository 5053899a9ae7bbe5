import { FolderFailure } from '../threads/missing-folder.tsx';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';
import type { Checkout } from './checkout.ts';
import { isNoRepository } from './git-failures.ts';

/** Stands in for the repository until it is read, or says why it can't be. */
export function NoStatus({ checkout, failure }: { checkout: Checkout; failure: string | undefined }) {
  if (failure === undefined) return <WorkingLine>Reading the repository</WorkingLine>;
  if (!isNoRepository(failure)) {
    return <FolderFailure place={checkout.place} reason={failure} onRetry={() => void checkout.refresh()} />;
  }
  const initialize = () =>
    checkout.act('Making the repository', () =>
      checkout.api.invoke('git:initialize', checkout.projectId, checkout.scope),
    );
  return (
    <StateLine
      mark="todo"
      action={
        <button type="button" className="plain" onClick={() => void initialize()}>
          Make it a repository
        </button>
      }
    >
      This folder is no git repository.
    </StateLine>
  );
}
