import { DEFAULT_AGENT_ID } from '../../../lib/agents.ts';
import type { GeneratedOutputError } from '../../../lib/planning/generated-output-error.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import type { FeatureFiles } from '../documents/feature-files.ts';
import type { RejectedAttempt } from './generate-document.ts';

export interface RejectedOutput extends RejectedAttempt {
  projectId: string;
  threadId: string;
  settings: Pick<ThreadSettings, 'harnessId' | 'providerId' | 'modelId'>;
  error: GeneratedOutputError;
}

/** Writes a refused answer where the model can read it, and says where that is, relative to the project. */
export async function saveRejectedOutput(
  files: FeatureFiles,
  /** Below the feature's folder, such as `err-spec`. */
  folder: string,
  { projectId, threadId, attempt, format, settings, error }: RejectedOutput,
  /** Stands behind `schemaVersion`. */
  versions: Readonly<Record<string, number>> = {},
): Promise<string> {
  const number = Math.max(1, attempt);
  const file = `${folder}/attempt-${number}-${format}.json`;
  const record = {
    schemaVersion: 1,
    ...versions,
    projectId,
    threadId,
    attempt: number,
    format,
    harnessId: settings.harnessId ?? DEFAULT_AGENT_ID,
    providerId: settings.providerId,
    modelId: settings.modelId,
    diagnostic: error.diagnostic,
    rejectedOutput: error.rejectedOutput,
    createdAt: Date.now(),
  };
  await files.write(projectId, threadId, file, `${JSON.stringify(record, null, 2)}\n`);
  return files.relativePath(projectId, threadId, file);
}
