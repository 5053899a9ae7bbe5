import { withTimeout } from '../../../lib/async/timing.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { AdmissionDecision } from '../../../lib/types/admission.ts';
import type { VantleRegistry } from '../registry/vantle-registry.ts';
import type { VantleProbe } from '../../../lib/vantles/service-protocol.ts';
import { isRemoteVantleId } from '../../../lib/vantles/vantle.ts';
import { Logger } from '../../base/logger.ts';
import { holdsAdmission, memoryFloorBytes } from '../../system/resource-pressure.ts';

/** Cards that wait ask again and again; each answer costs the Vantle a probe. */
const VANTLE_ADMISSION_TTL_MS = 10_000;
/** A message waits for this answer. */
const PROBE_LIMIT_MS = 10_000;
const GIB = 1024 ** 3;
/** The service takes no more. */
const MAX_RUNS = 4;
const NAMELESS = 'the Vantle';

interface VantleAdmissionSample {
  /** Absent when the Vantle cannot tell. */
  memoryAvailableBytes?: number | undefined;
  totalMemoryBytes: number;
  activeRuns: number;
}

/** Runs differ widely in what they hold, so their number counts only where memory cannot be read. */
export function decideVantleAdmission(sample: VantleAdmissionSample, sampledAt = Date.now()): AdmissionDecision {
  const totalMemoryBytes = amount(sample.totalMemoryBytes);
  const floor = memoryFloorBytes(totalMemoryBytes);
  const { memoryAvailableBytes: reading } = sample;
  const available = reading === undefined || !Number.isFinite(reading) ? undefined : amount(reading);
  const isShort =
    available === undefined ? amount(sample.activeRuns) >= runCapacity(totalMemoryBytes) : available < floor;
  return {
    action: isShort ? 'queue' : 'proceed',
    reason: isShort ? 'memory-short' : 'enough',
    cpuAvailablePercent: 100,
    memoryAvailableBytes: available ?? 0,
    memoryFloorBytes: floor,
    totalMemoryBytes,
    sampledAt,
  };
}

function runCapacity(totalMemoryBytes: number): number {
  return Math.min(MAX_RUNS, Math.max(1, Math.floor(totalMemoryBytes / (2 * GIB))));
}

function amount(value: number): number {
  return Number.isFinite(value) ? Math.max(0, value) : 0;
}

/** The message is not lost: whoever sent it can send it again, and can ask when there is room. */
export class VantleHoldError extends Error {
  override readonly name = 'VantleHoldError';
  readonly vantleId: string;
  readonly vantleName: string;
  readonly decision: AdmissionDecision;

  constructor(vantleId: string, vantleName: string, decision: AdmissionDecision) {
    super(
      `Too little memory is free on ${vantleName} to start another agent. Send the message again once other work there has ended.`,
    );
    this.vantleId = vantleId;
    this.vantleName = vantleName;
    this.decision = decision;
  }
}

/** Whether a Vantle has room for a new turn. */
export class VantleResourceGate {
  readonly #service: { probe(vantleId: string): Promise<Pick<VantleProbe, 'specs' | 'activeRuns'>> };
  readonly #registry: Pick<VantleRegistry, 'listOthers'>;
  readonly #decisions = new Map<string, AdmissionDecision>();

  constructor(
    service: { probe(vantleId: string): Promise<Pick<VantleProbe, 'specs' | 'activeRuns'>> },
    registry: Pick<VantleRegistry, 'listOthers'>,
  ) {
    this.#service = service;
    this.#registry = registry;
  }

  async read(vantleId: string): Promise<AdmissionDecision> {
    const known = this.#decisions.get(vantleId);
    if (known && Date.now() - known.sampledAt <= VANTLE_ADMISSION_TTL_MS) return known;
    const decision = decideVantleAdmission(await this.#sample(vantleId));
    this.#decisions.set(vantleId, decision);
    return decision;
  }

  /** Null when a new turn may start; always so on this computer, which has a gate of its own. */
  async holdFor(vantleId: string | undefined): Promise<VantleHoldError | null> {
    if (!isRemoteVantleId(vantleId)) return null;
    const decision = await this.read(vantleId);
    return holdsAdmission(decision) ? new VantleHoldError(vantleId, await this.nameFor(vantleId), decision) : null;
  }

  async nameFor(vantleId: string): Promise<string> {
    const others = await this.#registry.listOthers().catch(() => []);
    return others.find(({ id }) => id === vantleId)?.name ?? NAMELESS;
  }

  /** A Vantle out of reach holds nothing: sending the message tells what is wrong, and waiting would not. */
  async #sample(vantleId: string): Promise<VantleAdmissionSample> {
    try {
      const { specs, activeRuns } = await withTimeout(
        this.#service.probe(vantleId),
        PROBE_LIMIT_MS,
        'The Vantle does not answer.',
      );
      const { memoryAvailableBytes, memoryBytes } = specs;
      return { memoryAvailableBytes, totalMemoryBytes: memoryBytes, activeRuns };
    } catch (error) {
      Logger.dev('Vantle gate: probe failed, failing open', { vantleId, error: errorText(error) });
      return { totalMemoryBytes: 0, activeRuns: 0 };
    }
  }
}
