import type { AdmissionDecision } from '../../../../lib/types/admission.ts';
import { holdsAdmission, type ResourcePressureSampler } from '../../../system/resource-pressure.ts';

/** The message is not lost: whoever sent it can send it again, and can ask when there is room. */
export class DeviceHoldError extends Error {
  override readonly name = 'DeviceHoldError';
  readonly decision: AdmissionDecision;

  constructor(decision: AdmissionDecision) {
    super(
      'This computer is too short of memory to start another agent. Send the message again once other work has ended.',
    );
    this.decision = decision;
  }
}

/** Why this device takes on no new turn; null when it does, and when that can't be told. */
export async function deviceHoldForNewTurn(
  pressure: Pick<ResourcePressureSampler, 'read'>,
): Promise<DeviceHoldError | null> {
  const decision = await pressure.read().catch(() => undefined);
  return decision && holdsAdmission(decision) ? new DeviceHoldError(decision) : null;
}
