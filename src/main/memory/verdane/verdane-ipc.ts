/*
 * Connects the `verdane:` channels to the decision service. Storing a key, clearing it and running
 * the check also broadcast the resulting status, while a plain `getStatus` only returns it to
 * whoever asked.
 */
import type { VerdaneStatus } from '../../../lib/types/verdane.ts';
import { validateBoundedString } from '../../../lib/validation.ts';
import type { Core } from '../../core/core.ts';
import { KEY_MAXIMUM_LENGTH } from './verdane-key-resolver.ts';
import type { VerdaneDecisionService } from './verdane-decision-service.ts';

export function registerVerdaneIpc(
  { ipc, broadcast }: Pick<Core, 'ipc' | 'broadcast'>,
  verdane: VerdaneDecisionService,
): void {
  const announced = (status: VerdaneStatus): VerdaneStatus => {
    broadcast('verdane:status', status);
    return status;
  };
  ipc.handle('verdane:getStatus', () => verdane.getStatus());
  ipc.handle('verdane:setKey', async (_event, value) =>
    announced(await verdane.setKey(validateBoundedString(value, 'Verdane API key', 1, KEY_MAXIMUM_LENGTH))),
  );
  ipc.handle('verdane:clearKey', async () => announced(await verdane.clearKey()));
  ipc.handle('verdane:check', async () => {
    const check = await verdane.check();
    // Read after the check, whose outcome changes the status, and announced whether it succeeded
    // or not.
    announced(await verdane.getStatus());
    return check;
  });
}
