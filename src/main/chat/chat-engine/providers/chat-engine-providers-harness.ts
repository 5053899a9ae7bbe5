import type { AgentDriver, HarnessCommand, HarnessRestartResult } from '../../../../lib/types/driver.ts';
import { agentRecord } from '../../../drivers/agent-records.ts';
import { EngineUnit } from '../engine-unit.ts';
import { releaseOrphanedHarnessSession } from '../sessions/orphaned-sessions.ts';
import type { OrphanedSession } from '../sessions/orphaned-sessions.ts';

/** They open no screen of the harness's own. */
const HEADLESS_COMMANDS: readonly string[] = ['config', 'settings', 'usage-credits'];
const SKILL_HINT = 'Invoke this skill in the active session';

/** Long-lived harness processes: they run the build that was on disk when they started. */
export class ChatEngineProvidersHarness extends EngineUnit {
  /** A busy harness restarts later, unless forced. */
  async restartHarnessRuntime(
    harnessId: string,
    { force = false }: { force?: boolean } = {},
  ): Promise<HarnessRestartResult> {
    const { acpAgents, deferredHarnessRestarts } = this.host.state;
    await this.host.sharedDriver(harnessId);
    const drivers = this.harnessDrivers(harnessId);
    const refused = { harnessId, restarted: false, interruptedSessions: 0 };
    if (drivers.length === 0)
      return { ...refused, detail: `Reroruv has no ${harnessId} driver, so there is nothing to restart.` };
    const busy = this.#busySessionsForHarness(harnessId).length;
    if (busy > 0 && !force) {
      deferredHarnessRestarts.add(harnessId);
      return {
        ...refused,
        detail: `${busy} ${busy === 1 ? 'thread' : 'threads'} still running on ${harnessId}; the restart waits for them to finish.`,
      };
    }
    const wasDue = deferredHarnessRestarts.delete(harnessId);
    for (const driver of drivers) {
      try {
        await driver.restartRuntime?.();
      } catch (error) {
        this.host.log.error('Harness runtime restart failed:', error);
      }
    }
    // One that was changed while it worked may be another program now, for which its driver was not made.
    if (wasDue && acpAgents.isAcpAgentId(harnessId))
      void this.host.units['providers-catalog']
        .refreshAcpHarnesses()
        .catch((error: unknown) => this.host.log.error('A changed agent could not be taken up:', error));
    this.host.log.info('Restarted harness runtime', { harnessId, interruptedSessions: busy });
    return { harnessId, restarted: true, interruptedSessions: busy };
  }

  applyDeferredHarnessRestarts(): void {
    for (const harnessId of this.host.state.deferredHarnessRestarts) {
      if (this.#busySessionsForHarness(harnessId).length > 0) continue;
      void this.restartHarnessRuntime(harnessId).catch((error: unknown) =>
        this.host.log.error('Deferred harness restart failed:', error),
      );
    }
  }

  /** Those whose harness process may not be taken away unannounced. */
  #busySessionsForHarness(harnessId: string): string[] {
    const { handledIdleSessions, sessionRegistry, sessionStatuses, pendingQuestions, state, units } = this.host;
    const registered = [...sessionRegistry.values()]
      .filter(({ driverId }) => driverId === harnessId)
      .map(({ sessionId }) => sessionId);
    const isBusy = (sessionId: string) => {
      const status = sessionStatuses.get(sessionId)?.state;
      // Once its turn has ended, a session waits for its provider without the harness, and perhaps for this restart.
      return status === 'working' || (status === 'waiting' && !handledIdleSessions.has(sessionId));
    };
    const children = [...state.childSessions].filter(
      ([, { parentSessionId }]) => sessionRegistry.get(parentSessionId)?.driverId === harnessId,
    );
    return [
      ...new Set([
        ...registered.filter(isBusy),
        ...[...pendingQuestions.values()]
          .filter(({ driverId }) => driverId === harnessId)
          .map(({ request }) => request.sessionId),
        ...[...state.pendingPermissions.values()]
          .filter(({ driverId }) => driverId === harnessId)
          .map(({ request }) => request.sessionId),
        ...children.map(([sessionId]) => sessionId).filter(isBusy),
        ...registered.filter(
          (sessionId) =>
            state.completionWaiters.has(sessionId) ||
            state.sessionIdleFinalizations.has(sessionId) ||
            units.utilities?.turnGatewayId(sessionId) !== undefined,
        ),
      ]),
    ];
  }

  /** The shared one first. */
  harnessDrivers(harnessId: string): AgentDriver[] {
    const shared = this.host.drivers.get(harnessId);
    return [
      ...(shared ? [shared] : []),
      ...[...this.host.state.accountDrivers.values()].filter(({ id }) => id === harnessId),
    ];
  }

  harnessHasActiveTurn(harnessId: string): boolean {
    const sessionIds = [...this.host.sessionRegistry.keys()];
    return this.harnessDrivers(harnessId).some((driver) =>
      sessionIds.some((sessionId) => driver.hasActiveTurn?.(sessionId)),
    );
  }

  /** What the composer offers: the harness's skills and the few native commands that work without its terminal. */
  async discoverHarnessCommands(driver: AgentDriver, projectPath: string): Promise<HarnessCommand[]> {
    const { capabilityDiscovery } = this.host.state;
    const [commands = [], claims] = await Promise.all([
      driver.listCommands?.(projectPath),
      capabilityDiscovery?.harnessSkillClaims(projectPath),
    ]);
    // A harness may also report a skill that was installed for another one.
    const own = commands.filter(({ name, source }) => {
      const claimants = source === 'skill' ? claims?.get(name.toLowerCase()) : undefined;
      return !claimants || claimants.has(driver.id);
    });
    const { skill = [] } = agentRecord(driver.id)?.commandsLackSkills
      ? ((await capabilityDiscovery?.discover(projectPath, driver.id)) ?? {})
      : {};
    const enabled = skill
      .filter((each) => each.enabled)
      .map(({ name, description }) => ({ name, description: description || SKILL_HINT, source: 'skill' }));
    return [...own, ...enabled].filter(({ name, source }) => source === 'skill' || HEADLESS_COMMANDS.includes(name));
  }

  /** Pages may send anything. */
  requireHarnessId(value: unknown): string {
    if (typeof value !== 'string' || value.trim() === '' || value.length > 256)
      throw new TypeError('Harness ID is invalid');
    return value.trim();
  }

  /** After the thread's change to another harness or account was stored. Never rejects. */
  releaseOrphanedHarnessSession(
    projectId: string,
    threadId: string,
    projectPath: string,
    previousHarnessId: string,
    previousAccountId: string | undefined,
    previousSessionId: string,
  ): Promise<void> {
    const orphan: OrphanedSession = {
      projectId,
      threadId,
      projectPath,
      previousHarnessId,
      previousAccountId,
      previousSessionId,
    };
    return releaseOrphanedHarnessSession(this.host, orphan);
  }
}
