import type { PageApi } from '../../lib/ipc/page-api.ts';

/** In the system's file manager. Fails where that has nothing to show: the button would seem to do nothing. */
export async function showInFolder(
  api: Pick<PageApi, 'invoke'>,
  path: string,
  channel: 'shell:revealPath' | 'shell:revealExternalPath' = 'shell:revealPath',
): Promise<void> {
  if (!(await api.invoke(channel, path)))
    throw new Error(`${path} can’t be shown. It was moved or deleted, or no program here shows folders.`);
}
