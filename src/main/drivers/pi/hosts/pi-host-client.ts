/*
 * Forwards one session's commands to the supervisor and passes what its host reports on to the
 * callbacks. A single state field guards both directions: it becomes running once start has
 * succeeded and ended on loss or disposal, and nothing leaves ended again. Commands sent before
 * start has finished are rejected.
 */
import { isRecord } from '../../../../lib/validation.ts';
import { textOf } from '../../../../lib/wire-readers.ts';
import { PiClient, type PiClientCallbacks, type PiCommand, type PiDialogAnswer } from '../pi-client.ts';
import type { CreateSessionCommand } from '../session-host/host-protocol.ts';
import type { PiHostSupervisor } from './pi-host-supervisor.ts';

/** A session inside a host. To its callers it differs from a process of its own only in that it can move. */
export class PiHostClient extends PiClient {
  readonly #supervisor: PiHostSupervisor;
  readonly #sessionId: string;
  #state: 'new' | 'running' | 'ended' = 'new';

  constructor(supervisor: PiHostSupervisor, sessionId: string, callbacks: PiClientCallbacks) {
    super(callbacks);
    this.#supervisor = supervisor;
    this.#sessionId = sessionId;
  }

  get running(): boolean {
    return this.#state === 'running';
  }

  /**
   * Asked afresh each time, because a move changes the host; 0 while no host has the session.
   */
  get pid(): number {
    return this.#supervisor.hostOf(this.#sessionId) ?? 0;
  }

  async start(options: Omit<CreateSessionCommand, 'type' | 'dialogs'>): Promise<void> {
    await this.#supervisor.createSession(
      this.#sessionId,
      { ...options, type: 'create_session', dialogs: true },
      {
        onEvent: (event) => this.#state !== 'ended' && this.callbacks.onEvent?.(event),
        // Passes in the new state too, since an extension may ask before creation is answered.
        onUiRequest: (request) =>
          this.#state !== 'ended' && this.routeUiRequest({ ...request, type: 'extension_ui_request' }),
        onLost: () => {
          if (this.#state === 'ended') return;
          this.#state = 'ended';
          this.callbacks.onExit?.('its host process ended');
        },
      },
    );
    // A dispose during creation has already set ended, which must not turn back into running.
    if (this.#state === 'new') this.#state = 'running';
  }

  async send(command: PiCommand): Promise<unknown> {
    if (!this.running) throw new Error('Pi process is not running');
    const data = await this.#supervisor.request(this.#sessionId, command);
    // Callers expect Pi's own id under sessionId, so get_state answers have that field
    // overwritten.
    return command.type === 'get_state' && isRecord(data) ? { ...data, sessionId: data['nativeSessionId'] } : data;
  }

  respondToExtensionUiRequest(requestId: string | number, response: PiDialogAnswer): void {
    if (this.#state !== 'ended') this.#supervisor.respondToUi(this.#sessionId, String(requestId), response);
  }

  override async setAutoCompaction(enabled: boolean): Promise<void> {
    await this.send({ type: 'set_auto_compaction', enabled });
  }

  override async setAutoRetry(enabled: boolean): Promise<void> {
    await this.send({ type: 'set_auto_retry', enabled });
  }

  override setBusy(isBusy: boolean): void {
    if (this.running) this.#supervisor.setBusy(this.#sessionId, isBusy);
  }

  async moveToNewHost(): Promise<{ hostPid: number; nativeSessionId: string }> {
    const state = await this.#supervisor.moveToNewHost(this.#sessionId);
    // Read after the move, so this is the new host's process id.
    return { hostPid: this.pid, nativeSessionId: (isRecord(state) && textOf(state, 'nativeSessionId')) || '' };
  }

  async dispose(): Promise<void> {
    if (this.#state === 'ended') return;
    // Set before the wait, so that events arriving during disposal reach nobody.
    this.#state = 'ended';
    await this.#supervisor.disposeSession(this.#sessionId);
  }
}
