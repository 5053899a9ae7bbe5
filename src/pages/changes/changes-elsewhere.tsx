import { toolKindOf } from '../../lib/conversation/tool-names.ts';
import { isRemoteVantleId } from '../../lib/vantles/vantle.ts';
import type { Thread } from '../../lib/types/thread.ts';
import type { Turn } from '../conversation/turns.ts';
import { useWorkspace } from '../state/workspace.ts';

/** Whether a turn may have changed files on another machine. `prompts` began the turns whose files are followed here. */
export function workedElsewhere(thread: Thread, { ask, items }: Turn, prompts: ReadonlySet<string>): boolean {
  return (
    isRemoteVantleId(thread.settings?.vantleId) &&
    !prompts.has(ask?.message.id ?? '') &&
    items.some((item) => item.kind === 'tool' && ['write', 'edit', 'run'].includes(toolKindOf(item.part.tool)))
  );
}

/** Stands where the changes of a turn on this computer could be undone. */
export function ChangesElsewhere() {
  const { navigation } = useWorkspace();
  return (
    <section className="turn-changes" aria-label="Changed files">
      <header>
        <span className="opens">
          <span className="i" />
          <span className="verb">Worked</span>
          <span className="note">on another machine: no undo for the files there</span>
        </span>
        <button type="button" className="quiet" onClick={() => navigation.openDock('git')}>
          Show Git
        </button>
      </header>
    </section>
  );
}
