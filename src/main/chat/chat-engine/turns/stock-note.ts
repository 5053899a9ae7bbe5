import type { ChatEngine } from '../chat-engine.ts';
import { isStopped } from './stops.ts';

/** A shorter wait passes unnoticed. */
const NOTICED_MS = 1_000;
/** Fewer are read at once, so something else takes the time. */
const MANY_FILES = 100;

/**
 * Tells whoever waits for a turn that the files of its project are read, until its checkpoint is open. Only the windows hear
 * of it: no agent works yet.
 */
export async function tellOfStock<T>(
  host: ChatEngine,
  { projectId, sessionId }: { projectId: string; sessionId: string },
  opening: Promise<T>,
): Promise<T> {
  let isOpen = false;
  let isTold = false;
  const show = (note?: string) => {
    if (!isStopped(host, sessionId))
      host.broadcast({ type: 'session.status', sessionId, status: { state: 'working', ...(note && { note }) } });
  };
  // Again and again, for a window that shows the thread only now.
  const tell = async () => {
    const { files = 0, largest } = (await host.checkpointManager.takingStock(projectId).catch(() => undefined)) ?? {};
    if (isOpen || files < MANY_FILES) return;
    isTold = true;
    const where = largest ? `, ${largest.files.toLocaleString('en')} of them in ${largest.folder}` : '';
    show(`Taking stock of ${files.toLocaleString('en')} files${where}`);
  };
  const timer = setInterval(() => void tell(), NOTICED_MS);
  try {
    return await opening;
  } finally {
    isOpen = true;
    clearInterval(timer);
    if (isTold) show();
  }
}
