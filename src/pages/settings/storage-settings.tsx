/*
 * Shows how much each storage area takes and frees space on request. Areas draws what the
 * measuring answers; a retry or a finished clearing raises `version`, which asks for a new
 * measure. A button leads to `start`, which puts a question before a deletion and lets a vacuum
 * through at once; `free` then does the work and tells what came of it.
 */
import { useState } from 'react';
import type { StorageAreaUsage } from '../../lib/types/storage-area.ts';
import { formatDateTime } from '../../lib/formats/date-format.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FailedLine, StateLine, WorkingLine } from '../ui/state-line.tsx';
import { size } from '../../lib/sizes.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { AppFolders } from './app-folders.tsx';
import { CleanupSettings } from './cleanup-settings.tsx';
import { SectionHead, Setting } from './setting.tsx';

/** Empty folders count a few bytes, too. */
const WORTH_A_LINE = 1_024;

export function StorageSettings() {
  return (
    <div className="sheet-of-settings">
      <Areas />
      <CleanupSettings />
    </div>
  );
}

function Areas() {
  const { api, notices, asked } = useWorkspace();
  const [version, setVersion] = useState(0);
  const [busy, setBusy] = useState<string | null>(null);
  // The first request sends false, every later one true, so the other side can tell a repeated
  // measure from the first.
  const answer = useAnswer('storage', () => api.invoke('storageManager:usage', version > 0), version);
  const again = () => setVersion(version + 1);

  if (!answer) return <WorkingLine>Measuring</WorkingLine>;
  if (answer.failure !== undefined) return <FailedLine onRetry={again}>{answer.failure}</FailedLine>;
  const { areas, totalBytes, folders, clearing, missingBackup } = answer.value;

  const free = async (area: StorageAreaUsage) => {
    setBusy(area.id);
    await notices.attempt(async () => {
      const { freedBytes, error } =
        area.action === 'vacuum'
          ? await api.invoke('storageManager:vacuum')
          : await api.invoke('storageManager:clear', area.id);
      // Both results can come together: some space was freed before an error. The error then names
      // the freed amount first, and trim removes the leading space if there was none.
      const freed = freedBytes ? `${size(freedBytes)} are free again.` : '';
      if (error) throw new Error(`${freed} ${error}`.trim());
      notices.add({ kind: 'info', message: freed || 'There was nothing to free.' });
    });
    setBusy(null);
    // Counts on from the current version, since the one in this closure may be old after the wait.
    setVersion((now) => now + 1);
  };
  const start = (area: StorageAreaUsage) => {
    // Only a deletion asks first, as it can't be undone. Any other action starts right away.
    if (area.action !== 'delete') return void free(area);
    asked.set({
      title: `${area.actionLabel}?`,
      text: `${area.detail} This frees ${size(area.bytes)} and can’t be undone.`,
      confirm: area.actionLabel ?? 'Delete',
      run: () => void free(area),
    });
  };

  // Areas below 1,024 bytes get no row, but the heading shows totalBytes as it came, so the rows
  // need not add up to it.
  return (
    <>
      <SectionHead title={`${size(totalBytes)} on this machine`}>
        <button
          type="button"
          className="quiet"
          onClick={() => void notices.attempt(() => api.invoke('storageManager:reveal', 'root'))}
        >
          Show the folder
        </button>
      </SectionHead>
      {missingBackup && (
        <StateLine mark="fail">
          No backup of the database could be made since {formatDateTime(missingBackup.since)}. {missingBackup.reason}
        </StateLine>
      )}
      {areas
        .filter((area) => area.bytes >= WORTH_A_LINE)
        .map((area) => {
          // Busy through a click here, or because the measure found the area being cleared
          // already, for example after the page was left and opened again.
          const isBusy = busy === area.id || clearing.includes(area.id);
          return (
            <Setting key={area.id} name={area.label} note={area.detail}>
              <span className="figure">{size(area.bytes)}</span>
              <span className="do area-do">
                {/* Stale files are the business of the clean-up below. */}
                {(area.action === 'delete' || area.action === 'vacuum') && (
                  <button type="button" className="plain" disabled={isBusy} onClick={() => start(area)}>
                    {isBusy ? 'Working' : area.actionLabel}
                  </button>
                )}
              </span>
            </Setting>
          );
        })}
      <h2>Folders</h2>
      <AppFolders folders={folders} />
    </>
  );
}
