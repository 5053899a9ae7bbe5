import { errorText } from '../../../lib/error-text.ts';
import { WORKSPACE_CHUNK_BYTES } from '../../../lib/vantles/service-protocol.ts';
import type { VantleService } from './vantle-service.ts';

/** Whether a machine says that a file isn't there. */
export const isMissingThere = (error: unknown): boolean => errorText(error).includes('ENOENT');

/** A whole file of another machine. */
export async function readFileThere(
  service: Pick<VantleService, 'workspace'>,
  vantleId: string,
  root: string,
  path: string,
): Promise<Buffer> {
  const chunks: Buffer[] = [];
  for (let offset = 0; ;) {
    const { data, size } = await service.workspace(vantleId, { operation: 'read', root, path, offset });
    const chunk = Buffer.from(data, 'base64');
    chunks.push(chunk);
    offset += chunk.length;
    if (chunk.length < WORKSPACE_CHUNK_BYTES || offset >= size) return Buffer.concat(chunks);
  }
}
