/*
 * Follows the notice through two full disks in a row, with faked timers and a mocked answer about
 * room.
 */
import { tmpdir } from 'node:os';
import { expect, test, vi } from 'vitest';
import { hasRoom } from '../base/disk-space.ts';
import { AppToasts } from '../system/app-toasts.ts';
import { FullDiskNotice } from './full-disk-notice.ts';

vi.mock('../base/disk-space.ts');

test('a full disk is told of until there is room again', async () => {
  vi.useFakeTimers();
  const no = () => false;
  const send = vi.fn();
  const contents = { isDestroyed: no, isCrashed: no, isLoadingMainFrame: no, send };
  const notice = new FullDiskNotice(tmpdir(), new AppToasts({ all: () => [{ contents }] }));
  // The second round shows that a notice that was dismissed can start looking again.
  for (const _time of ['first', 'second']) {
    vi.mocked(hasRoom).mockReturnValue(false);
    notice.tell();
    // Twelve looks at five seconds each, and none may dismiss it.
    await vi.advanceTimersByTimeAsync(60_000);
    expect(send.mock.lastCall).toEqual(['app:toast', expect.objectContaining({ id: 'disk-full' })]);
    vi.mocked(hasRoom).mockReturnValue(true);
    await vi.advanceTimersByTimeAsync(10_000);
    expect(send.mock.lastCall).toEqual(['app:toast:dismiss', 'disk-full']);
  }
  // No interval outlives the notice.
  expect(vi.getTimerCount()).toBe(0);
});
