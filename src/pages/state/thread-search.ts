import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { isRecord } from '../../lib/validation.ts';

export interface ThreadHit {
  thread: Thread;
  /** An excerpt around the first match, when a message matched. */
  snippet?: string;
}

export async function searchThreads(api: PageApi, query: string, options: { projectId?: string; limit: number }): Promise<ThreadHit[]> {
  const hits: unknown = await api.invoke('threads:search', query, options);
  return Array.isArray(hits) ? hits.filter(isHit) : [];
}

function isHit(value: unknown): value is ThreadHit {
  return isRecord(value) && isRecord(value.thread) && typeof value.thread.id === 'string';
}
