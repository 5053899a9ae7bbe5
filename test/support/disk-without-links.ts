type Calls = typeof import('node:fs/promises');

/**
 * For `vi.mock('node:fs/promises', …)`: a disk that has no hard links when that is said, as memory cards have none, and what
 * happens there right after a file was copied.
 */
export const disk: { hasHardLinks: boolean; copied?: ((source: string) => Promise<void>) | undefined } = {
  hasHardLinks: true,
};

export async function playedDisk(load: () => Promise<Calls>): Promise<Calls> {
  const calls = await load();
  const link: Calls['link'] = async (...paths) => {
    if (!disk.hasHardLinks) throw Object.assign(new Error('not permitted'), { code: 'EPERM' });
    return calls.link(...paths);
  };
  const copyFile: Calls['copyFile'] = async (source, ...rest) => {
    await calls.copyFile(source, ...rest);
    await disk.copied?.(String(source));
  };
  return { ...calls, link, copyFile };
}
