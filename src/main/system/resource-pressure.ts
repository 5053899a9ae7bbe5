import { readFileSync } from 'node:fs';
import { cpus, totalmem } from 'node:os';
import type { AdmissionDecision } from '../../lib/types/admission.ts';
import { isUnpackagedLaunch } from '../base/config-root.ts';
import { availableMemoryBytes } from '../base/system-memory.ts';

const GIB = 1024 ** 3;
const MIN_IDLE_PERCENT = 5;
const PRIME_MS = 250;
const SAMPLE_INTERVAL_MS = 2_000;
const WINDOW_SAMPLES = 5;
const IDLE_DISARM_MS = 60_000;

interface AdmissionSample {
  cpuAvailablePercent: number;
  memoryAvailableBytes: number;
  totalMemoryBytes: number;
}

/** What one more agent needs to do its work; small machines can't spare as much. */
export function memoryFloorBytes(totalMemoryBytes: number): number {
  return Math.min(2 * GIB, Math.max(GIB / 2, totalMemoryBytes / 16));
}

/** Holding work frees no processor time, so only a shortage of memory as well does that. */
export function decideAdmission(sample: AdmissionSample, sampledAt = Date.now()): AdmissionDecision {
  const cpuAvailablePercent = Math.min(100, amount(sample.cpuAvailablePercent));
  const [memoryAvailableBytes, totalMemoryBytes] = [
    amount(sample.memoryAvailableBytes),
    amount(sample.totalMemoryBytes),
  ];
  const floor = memoryFloorBytes(totalMemoryBytes);
  const figures = { cpuAvailablePercent, memoryAvailableBytes, memoryFloorBytes: floor, totalMemoryBytes, sampledAt };
  if (cpuAvailablePercent >= MIN_IDLE_PERCENT) return { action: 'proceed', reason: 'enough', ...figures };
  return memoryAvailableBytes < floor
    ? { action: 'queue', reason: 'cpu-and-memory-short', ...figures }
    : { action: 'offload', reason: 'cpu-short', ...figures };
}

export function holdsAdmission({ action }: AdmissionDecision): boolean {
  return action === 'queue';
}

const PRESETS: Record<string, AdmissionSample> = {
  queue: { cpuAvailablePercent: 1, memoryAvailableBytes: 0.2 * GIB, totalMemoryBytes: 32 * GIB },
  offload: { cpuAvailablePercent: 1, memoryAvailableBytes: 6 * GIB, totalMemoryBytes: 32 * GIB },
  proceed: { cpuAvailablePercent: 50, memoryAvailableBytes: 6 * GIB, totalMemoryBytes: 32 * GIB },
};

/** A development launch can be told how its machine is, in a variable or in a file that is read each time. */
export function forcedDecision(
  environment: NodeJS.ProcessEnv = process.env,
  unpackaged = isUnpackagedLaunch(),
): AdmissionDecision | undefined {
  if (!unpackaged) return undefined;
  const named = [
    readForced(environment['TDL_FORCE_ADMISSION_FILE']?.trim()),
    environment['TDL_FORCE_ADMISSION']?.trim(),
  ];
  const preset = named.find((name) => name !== undefined && Object.hasOwn(PRESETS, name));
  const sample = preset === undefined ? undefined : PRESETS[preset];
  return sample && decideAdmission(sample);
}

function readForced(path: string | undefined): string | undefined {
  try {
    return path ? readFileSync(path, 'utf8').trim() : undefined;
  } catch {
    return undefined;
  }
}

/** The processors' time since the machine started. */
interface CpuTimes {
  idle: number;
  total: number;
}

interface DeviceReadings {
  cpu(): CpuTimes;
  memoryAvailableBytes(): Promise<number>;
  totalMemoryBytes(): number;
  forced?(): AdmissionDecision | undefined;
}

const DEVICE: DeviceReadings = {
  cpu: readCpuTimes,
  memoryAvailableBytes: () => availableMemoryBytes(),
  totalMemoryBytes: totalmem,
  forced: () => forcedDecision(),
};

/** Tells whether this device has room for new work. It measures only while somebody asks. */
export class ResourcePressureSampler {
  readonly #readings: DeviceReadings;
  #previous: CpuTimes | undefined;
  /** How idle the processors were lately. */
  #window: number[] = [];
  #ticker: NodeJS.Timeout | undefined;
  #idle: NodeJS.Timeout | undefined;
  #prime: NodeJS.Timeout | undefined;

  constructor(readings: DeviceReadings = DEVICE) {
    this.#readings = readings;
  }

  /** Never waits for a measurement: as long as nothing is known, the processors count as busy, which costs nobody a turn. */
  async read(): Promise<AdmissionDecision> {
    const forced = this.#readings.forced?.();
    if (forced) return forced;
    const cpuAvailablePercent = this.#refreshIdleShare();
    clearTimeout(this.#idle);
    this.#idle = setTimeout(() => this.#disarm(), IDLE_DISARM_MS).unref();
    return decideAdmission({
      cpuAvailablePercent,
      memoryAvailableBytes: await this.#readings.memoryAvailableBytes(),
      totalMemoryBytes: this.#readings.totalMemoryBytes(),
    });
  }

  #refreshIdleShare(): number {
    if (this.#previous) {
      this.#sample();
      this.#startTicker();
      return this.#window.length === 0 ? 0 : this.#window.reduce((sum, share) => sum + share, 0) / this.#window.length;
    }
    this.#sample();
    this.#prime ??= setTimeout(() => {
      this.#prime = undefined;
      this.#sample();
      this.#startTicker();
    }, PRIME_MS).unref();
    return 0;
  }

  #sample(): void {
    const now = this.#readings.cpu();
    const [idle, total] = [now.idle - (this.#previous?.idle ?? 0), now.total - (this.#previous?.total ?? 0)];
    if (this.#previous && total > 0)
      this.#window = [...this.#window, Math.min(100, Math.max(0, (idle / total) * 100))].slice(-WINDOW_SAMPLES);
    this.#previous = now;
  }

  #startTicker(): void {
    this.#ticker ??= setInterval(() => this.#sample(), SAMPLE_INTERVAL_MS).unref();
  }

  /** What is known stays: the next question measures from here. */
  #disarm(): void {
    clearInterval(this.#ticker);
    clearTimeout(this.#prime);
    this.#ticker = undefined;
    this.#prime = undefined;
  }
}

function readCpuTimes(): CpuTimes {
  const sum = { idle: 0, total: 0 };
  for (const { times } of cpus()) {
    sum.idle += times.idle;
    sum.total += times.user + times.nice + times.sys + times.idle + times.irq;
  }
  return sum;
}

const amount = (value: number): number => (Number.isFinite(value) ? Math.max(0, value) : 0);
