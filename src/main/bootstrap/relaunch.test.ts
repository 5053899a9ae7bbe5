import { expect, test, vi } from 'vitest';
import { launchCommand } from './relaunch.ts';

vi.mock('../base/installed-file.ts', () => ({ INSTALLED_FILE: '/moved/Reroruv.AppImage' }));

test('an app whose file was moved while it ran still starts again', () => {
  expect(launchCommand()[0]).toBe(process.execPath);
});
