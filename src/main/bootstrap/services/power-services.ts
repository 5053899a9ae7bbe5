/*
 * Ties the power state of the computer to the work of the app: a wake service holds it awake and a
 * monitor reacts when it resumes. Both share one power object on the session and system buses.
 * They are made and given to the pipeline first; then the settings are read and applied, and only
 * then do the monitor and the power object start.
 */
import { APP_NAME } from '../../../lib/brand.ts';
import { createPower } from '../../../shell/power.ts';
import { connectSystemBus, type SessionBus } from '../../../shell/session-bus.ts';
import { ThreadRepo } from '../../database/repositories/thread-repo.ts';
import { PowerMonitorService } from '../../system/power-monitor-service.ts';
import { PowerWakeService } from '../../system/power-wake-service.ts';
import { followTimeZone } from '../../system/time-zone.ts';
import type { BootstrapState } from '../boot-state.ts';
import type { Services } from '../services.ts';
import type { ShutdownPipeline } from '../shutdown.ts';

interface PowerServicesOptions {
  state: BootstrapState;
  services: Pick<Services, 'chatEngine' | 'connectivity' | 'database' | 'instances' | 'storage' | 'threadBroadcast'>;
  sessionBus: SessionBus;
  pipeline: ShutdownPipeline;
}

/** Keeps the computer awake for work, and looks around when it wakes. */
export async function startPowerServices({
  state,
  services,
  sessionBus,
  pipeline,
}: PowerServicesOptions): Promise<void> {
  const { chatEngine, connectivity, database, instances, storage, threadBroadcast } = services;
  const systemBus = connectSystemBus();
  const power = createPower({ sessionBus, systemBus, appName: APP_NAME });
  const threads = new ThreadRepo(database);
  // The retry scheduler is taken from the state once, so it has to be set before this runs. The
  // assistant scheduler is looked up at each call and may come later; until then no run is due and
  // the answer is null.
  const wake = new PowerWakeService({
    keepAwake: (target, reason) => power.keepAwake(target, reason),
    hasActiveThread: () => threads.hasActive(),
    isIncumbentInstance: () => instances.isIncumbentInstance(),
    nextScheduledRun: () => state.assistantScheduler?.nextDueAt(Date.now()) ?? null,
    ...(state.retryScheduler && { retryScheduler: state.retryScheduler }),
  });
  const monitor = new PowerMonitorService({
    power,
    // The connection is told first, and only then are the runs missed during sleep caught up.
    async onResume() {
      connectivity.signal('The computer woke up');
      await state.assistantScheduler?.catchUp();
    },
  });
  // Until they hear of each other again, the instances look gone.
  power.onResume(() => instances.beat());
  const leaveTimeZone = followTimeZone();
  // Registered before the first await, so quitting while the settings are read still stops all
  // three.
  pipeline.add('before', 'power', () => {
    leaveTimeZone();
    monitor.stop();
    wake.stop();
  });
  // Closed later than the services above, which reach the bus through power.
  pipeline.add('storage', 'system bus', () => systemBus.close());

  const config = await storage.getConfig();
  state.powerWakeService = wake;
  threadBroadcast.setPowerWakeService(wake);
  chatEngine.state.readPower = () => ({ source: power.isOnBattery() ? 'battery' : 'ac', thermalState: 'unknown' });
  wake.setEnabled(config.keepAwakeWhileWorking);
  // Any mode except 'off' permits waking in the background.
  wake.setBackgroundPolicy(
    config.backgroundMode !== 'off',
    config.backgroundWakeLeadMs,
    config.maxBackgroundWakeHoldMs,
  );
  monitor.start();
  await power.start();
}
