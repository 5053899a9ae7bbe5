/*
 * Answers the export request: asks the user where to save, collects facts about the app and the
 * system, and lets the diagnostics service write the report there.
 */
import { arch, platform, release } from 'node:os';
import { APP_NAME, APP_SLUG } from '../../lib/brand.ts';
import type { Shell } from '../../shell/index.ts';
import { dialogParent } from '../editor/dialog-parent.ts';
import type { DiagnosticsService } from './diagnostics-service.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';

interface DiagnosticsHandlerContext {
  /**
   * Asks for just the members it uses, so a caller can pass small substitutes.
   */
  ipc: Pick<TrustedIpcMain, 'handle'>;
  shell: Pick<Shell, 'app' | 'dialogs' | 'windows'>;
  diagnostics: Pick<DiagnosticsService, 'writeReport'>;
}

/** A file that a person can send along with a question. */
export function registerDiagnosticsHandlers({ ipc, shell, diagnostics }: DiagnosticsHandlerContext): void {
  ipc.handle('diagnostics:export', async () => {
    // The suggested name carries the UTC date, such as 2020-01-02, which can differ from the local
    // day around midnight.
    const path = await shell.dialogs.showSave({
      title: `Export ${APP_NAME} Diagnostics`,
      defaultPath: `${APP_SLUG}-diagnostics-${new Date().toISOString().slice(0, 10)}.json`,
      filters: [{ name: 'JSON', extensions: ['json'] }],
      ...dialogParent(shell.windows),
    });
    // A cancelled dialog answers null and writes nothing.
    if (!path) return null;
    const electronVersion = await shell.app.engineVersion();
    // The engine version is left out when it is empty, so the report has no blank field.
    return diagnostics.writeReport(path, {
      appName: APP_NAME,
      appVersion: shell.app.version,
      platform: platform(),
      platformRelease: release(),
      architecture: arch(),
      ...(electronVersion && { electronVersion }),
    });
  });
}
