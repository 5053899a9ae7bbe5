import type { AuditReport } from '../../lib/types/planning/audit-report.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';

/** The audited work that somebody is about to send back. */
export const sendingBack = perWorkspace(() => new Store<{ thread: Thread; report: AuditReport } | null>(null));
