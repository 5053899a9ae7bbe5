/*
 * Runs the window state service against a fake shell and a new temporary folder, then checks what
 * a second instance on the same folder reads back.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { FakeShell } from '../../shell/fake.ts';
import { WindowStateService } from './window-state-service.ts';

test('a window that was maximized is so again at the next start, also when it was minimized last', async () => {
  const root = mkdtempSync(join(tmpdir(), 'window-state-'));
  const { windows } = new FakeShell();
  const window = windows.create({ url: 'file:///index.html', width: 900, height: 700, x: 10, y: 20 });
  const service = new WindowStateService(root);
  service.track(window);
  window.maximize();
  window.minimize();
  // Saves at once instead of waiting for the debounce, so the file exists before the second
  // instance looks for it.
  await service.flush();
  expect(await new WindowStateService(root).restore()).toEqual({
    bounds: { x: 10, y: 20, width: 900, height: 700 },
    maximized: true,
    openThread: null,
  });
});
