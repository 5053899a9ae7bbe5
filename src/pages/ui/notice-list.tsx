import { X } from 'lucide-react';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Mark } from './mark.tsx';

export function NoticeList() {
  const { notices } = useWorkspace();
  const list = useStore(notices.list);
  return (
    <div className="notices" role="log" aria-label="Notices">
      {list.map(notice => (
        <div key={notice.id} className="notice" role={notice.kind === 'error' ? 'alert' : 'status'}>
          <Mark name={notice.kind === 'error' ? 'fail' : 'done'} />
          <div className="said">{notice.message}{notice.details && <pre tabIndex={0}>{notice.details}</pre>}</div>
          {notice.action && <button type="button" className="plain" onClick={() => { notice.action?.run(); notices.dismiss(notice.id); }}>{notice.action.label}</button>}
          <button type="button" className="icon" aria-label="Close" onClick={() => notices.dismiss(notice.id)}><X className="i" /></button>
        </div>
      ))}
    </div>
  );
}
