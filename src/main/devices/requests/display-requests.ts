import type {
  DevicePlatform,
  DisplayActivity,
  DisplayOffer,
  DisplayPresence,
  DisplaySource,
  DisplaySourceListing,
} from '../../../lib/types/display.ts';

/** A device as an agent sees it: under the id that its own tools use. */
interface DisplayDeviceOption {
  device: string;
  label: string;
  detail?: string;
}

export interface DisplayRequestResult {
  ok: boolean;
  mirrored?: DisplayDeviceOption & { platform: DevicePlatform };
  /** What could be shown instead. */
  available?: DisplayDeviceOption[];
  message?: string;
}

interface DisplayRequest {
  platform: DevicePlatform;
  device?: string;
  threadId: string;
  projectId?: string;
}

interface DisplayEventSink {
  target(offer: DisplayOffer): void;
  activity(activity: DisplayActivity): void;
  /** A first device was seen. */
  available(): void;
}

interface Mirrored {
  key: string;
  threadId: string | null;
}

/** What agents want the user to see. It changes what the panel shows, and never a device. */
export class DisplayRequests {
  readonly #list: (platform: DevicePlatform) => Promise<DisplaySourceListing>;
  readonly #tell: DisplayEventSink;
  /** By thread: the device that its agent works on. */
  readonly #offers = new Map<string, DisplayOffer>();
  #mirrored: Mirrored | undefined;
  #available = false;

  constructor(list: (platform: DevicePlatform) => Promise<DisplaySourceListing>, sink: DisplayEventSink) {
    this.#list = list;
    this.#tell = sink;
  }

  async request({ platform, device, threadId, projectId }: DisplayRequest): Promise<DisplayRequestResult> {
    const { sources, problem } = await this.#list(platform);
    const source = chooseDisplaySource(sources, device);
    if (!source) {
      const message =
        problem ??
        (sources.length === 0
          ? `No ${platform === 'ios' ? 'booted simulator' : 'Android device'} was found. Start or connect one, and call this again.`
          : 'Pass the id of one of the available devices as `device`.');
      return { ok: false, available: sources.map(optionFor), message };
    }
    const offer: DisplayOffer = { source, threadId, ...(projectId !== undefined && { projectId }) };
    const isShown = this.#mirrored?.key === keyOf(source) && this.#mirrored.threadId === threadId;
    this.#offers.set(threadId, offer);
    this.#tell.activity({ threadId, working: true });
    if (!isShown) this.#tell.target(offer);
    return { ok: true, mirrored: { platform, ...optionFor(source) } };
  }

  /** The device itself goes on as it is. */
  release(threadId: string): DisplayRequestResult {
    const wasShown = this.#offers.delete(threadId);
    if (wasShown) this.#tell.activity({ threadId, working: false });
    return { ok: true, message: wasShown ? 'The device is no longer shown.' : 'No device was shown for this thread.' };
  }

  state(): DisplayPresence {
    return { available: this.#available, offers: [...this.#offers.values()] };
  }

  noteMirrored(key: string | null, threadId: string | null): void {
    this.#mirrored = key === null ? undefined : { key, threadId };
  }

  /** From any listing, so that nothing has to look for devices by itself. */
  noteListed({ kind, sources }: DisplaySourceListing): void {
    const isDevice = kind === 'android' || kind === 'ios';
    if (this.#available || !isDevice || sources.length === 0) return;
    this.#available = true;
    this.#tell.available();
  }
}

export const keyOf = ({ kind, sourceId }: Pick<DisplaySource, 'kind' | 'sourceId'>): string => `${kind}:${sourceId}`;

/** The one that is named, or the only one. "Phone 9" is in the name of "Phone 9 Pro", too. */
function chooseDisplaySource(sources: readonly DisplaySource[], device = ''): DisplaySource | undefined {
  const wanted = device.trim().toLowerCase();
  if (wanted === '') return sources.length === 1 ? sources[0] : undefined;
  const namesOf = ({ sourceId, label }: DisplaySource) =>
    [sourceId, ...label.split(' · ')].map((it) => it.toLowerCase());
  return (
    sources.find((source) => namesOf(source).includes(wanted)) ??
    sources.find(({ label }) => label.toLowerCase().includes(wanted))
  );
}

const optionFor = ({ sourceId, label, detail }: DisplaySource): DisplayDeviceOption => ({
  device: sourceId,
  label,
  ...(detail && { detail }),
});
