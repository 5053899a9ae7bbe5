/*
 * Tells a page whether a thread still has to wait for resources, and where. A thread set to a
 * remote vantle is judged by the gate's reading for it, any other by this device's own pressure.
 * Both answers have the same shape: a wait, which is null when nothing is held, and a target.
 */
import type { AdmissionDecision } from '../../lib/types/admission.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { isRemoteVantleId } from '../../lib/vantles/vantle.ts';
import type { VantleGate } from '../chat/chat-engine/engine-services.ts';
import { holdsAdmission } from '../system/resource-pressure.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { threadIds } from '../ipc/validation/fields.ts';

interface ResourceGateHandlerContext {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  threadManager: { getThreadViaWorker(projectId: string, threadId: string): Promise<Thread | undefined> };
  resourcePressure: { read(): Promise<AdmissionDecision> };
  /** Remote machines tell of their own room. */
  vantleGate(): VantleGate | undefined;
}

/** The card of a message that found no room asks this until there is some. */
export function registerResourceGateHandlers({
  ipc,
  threadManager,
  resourcePressure,
  vantleGate,
}: ResourceGateHandlerContext): void {
  const waitOf = (decision: AdmissionDecision) => (holdsAdmission(decision) ? decision : null);

  ipc.handle('system:threadResourceGate', async (_event, ...ids) => {
    const thread = await threadManager.getThreadViaWorker(...threadIds(...ids));
    const vantleId = thread?.settings?.vantleId;
    // Fetched on every request instead of at registration, so a gate that appears or goes later is
    // noticed. Without one, even a thread with a remote ID gets the device's answer.
    const gate = vantleGate();
    if (!isRemoteVantleId(vantleId) || !gate)
      return { wait: waitOf(await resourcePressure.read()), target: { kind: 'device' as const } };
    const [decision, name] = await Promise.all([gate.read(vantleId), gate.nameFor(vantleId)]);
    return { wait: waitOf(decision), target: { kind: 'vantle' as const, vantleId, name } };
  });
}
