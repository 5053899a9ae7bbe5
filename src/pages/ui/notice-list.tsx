import { X } from 'lucide-react';
import { createPortal } from 'react-dom';
import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { IconButton } from './icon-button.tsx';
import { Mark } from './mark.tsx';

/** Beside the page and not in it: a dialog hides the page, and what it did wrong must be seen and closed in front of it. */
export function NoticeList() {
  const { navigation, notices } = useWorkspace();
  const list = useStore(notices.list);
  const isDocked = useSelected(
    navigation.place,
    ({ threadId, dock, rail, sheet }) => rail || Boolean(sheet ?? (threadId && dock)),
  );
  return createPortal(
    <div className="notices" data-docked={isDocked || undefined} role="log" aria-live="polite" aria-label="Notices">
      {list.map((notice) => (
        <div key={notice.id} className="notice" role={notice.kind === 'error' ? 'alert' : 'status'}>
          <Mark name={notice.kind === 'error' ? 'fail' : 'done'} />
          <div className="said">
            {notice.message}
            {notice.details && <pre tabIndex={0}>{notice.details}</pre>}
          </div>
          {notice.action && (
            <button
              type="button"
              className="plain"
              onClick={() => {
                notice.action?.run();
                notices.dismiss(notice.id);
              }}
            >
              {notice.action.label}
            </button>
          )}
          <IconButton label="Close" icon={X} onClick={() => notices.dismiss(notice.id)} />
        </div>
      ))}
    </div>,
    document.body,
  );
}
