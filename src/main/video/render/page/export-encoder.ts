// Encodes a composition's frames inside its page, so that no whole frame has to leave it.
interface ExportRequest {
  width: number;
  height: number;
  fps: number;
  /** Lies below what the page leaves transparent. */
  background?: string;
}

/** The level that H.264 asks for, by frame size and rate: its name in a codec, macroblocks a frame and a second. */
const LEVELS: readonly (readonly [level: string, frame: number, second: number])[] = [
  ['28', 8_192, 245_760],
  ['2a', 8_704, 522_240],
  ['32', 22_080, 589_824],
  ['33', 36_864, 983_040],
  ['34', 36_864, 2_073_600],
  ['3c', 139_264, 4_177_920],
  ['3e', 139_264, 16_711_680],
];
const BITS_A_PIXEL = 0.2;
const MAX_QUEUED = 4;
/** One answer covers this much time, so that a cancelled export ends soon. */
const BATCH_MS = 400;
const UNSEEN = 'script,style,link,template,noscript';

const page = globalThis as unknown as {
  tdlVideoCanvas?: unknown;
  tdlRenderFrame?: (seconds: number) => unknown;
  tdlExportEncoder: unknown;
};

let encoder: VideoEncoder | undefined;
let chunks: Uint8Array[] = [];
let failure: unknown;
let current: ExportRequest | undefined;
const surface = document.createElement('canvas');

async function configuration({ width, height, fps }: ExportRequest): Promise<VideoEncoderConfig | null> {
  if (typeof VideoEncoder !== 'function') return null;
  const blocks = Math.ceil(width / 16) * Math.ceil(height / 16);
  const [level] = LEVELS.find(([, frame, second]) => blocks <= frame && blocks * fps <= second) ?? [];
  if (!level) return null;
  const config: VideoEncoderConfig = {
    codec: `avc1.6400${level}`,
    width,
    height,
    framerate: fps,
    bitrate: Math.round(Math.max(1_000_000, width * height * fps * BITS_A_PIXEL)),
    avc: { format: 'annexb' },
  };
  return (await VideoEncoder.isConfigSupported(config)).supported ? config : null;
}

/** Whether the canvas is all that the page shows. */
function isDrawnOnCanvas({ width, height }: ExportRequest): boolean {
  const canvas = page.tdlVideoCanvas;
  if (!(canvas instanceof HTMLCanvasElement) || canvas.width !== width || canvas.height !== height) return false;
  return ![...document.body.querySelectorAll('*')].some((element) => {
    if (element.contains(canvas) || element.matches(UNSEEN)) return false;
    const { width: wide, height: high } = element.getBoundingClientRect();
    return wide > 0 && high > 0 && element.checkVisibility({ opacityProperty: true, visibilityProperty: true });
  });
}

function takeChunks(): string {
  const taken = chunks;
  chunks = [];
  const bytes = new Uint8Array(taken.reduce((sum, { length }) => sum + length, 0));
  let at = 0;
  for (const chunk of taken) {
    bytes.set(chunk, at);
    at += chunk.length;
  }
  let text = '';
  for (let from = 0; from < bytes.length; from += 32_768)
    text += String.fromCharCode(...bytes.subarray(from, from + 32_768));
  return btoa(text);
}

page.tdlExportEncoder = {
  async supported(request: ExportRequest): Promise<{ ok: boolean }> {
    return { ok: isDrawnOnCanvas(request) && (await configuration(request)) !== null };
  },
  async begin(request: ExportRequest): Promise<void> {
    const config = await configuration(request);
    if (!config) throw new Error('The browser cannot encode this film');
    current = request;
    surface.width = request.width;
    surface.height = request.height;
    chunks = [];
    failure = undefined;
    encoder = new VideoEncoder({
      output(chunk) {
        const bytes = new Uint8Array(chunk.byteLength);
        chunk.copyTo(bytes);
        chunks.push(bytes);
      },
      error(error) {
        failure = error;
        // Nothing leaves the queue any more, for which somebody may wait.
        encoder?.dispatchEvent(new Event('dequeue'));
      },
    });
    encoder.configure(config);
  },
  /**
   * Draws and encodes frames from that one on, and answers how many with what they became, in Base64. Null once something
   * appears outside the canvas, such as a title.
   */
  async encode(first: number, end: number): Promise<{ frames: number; data: string } | null> {
    const context = surface.getContext('2d', { alpha: false });
    const canvas = page.tdlVideoCanvas;
    if (!encoder || !current || !context || !(canvas instanceof HTMLCanvasElement) || !page.tdlRenderFrame)
      throw new Error('The film is not ready to be encoded');
    const { fps, background = '#000000' } = current;
    const until = performance.now() + BATCH_MS;
    let frame = first;
    while (frame < end && (frame === first || performance.now() < until)) {
      await page.tdlRenderFrame(frame / fps);
      if (!isDrawnOnCanvas(current)) return null;
      context.fillStyle = background;
      context.fillRect(0, 0, surface.width, surface.height);
      context.drawImage(canvas, 0, 0);
      const timestamp = Math.round((frame * 1_000_000) / fps);
      const picture = new VideoFrame(surface, { timestamp, duration: Math.round(1_000_000 / fps) });
      encoder.encode(picture, { keyFrame: frame % Math.round(fps * 2) === 0 });
      picture.close();
      frame += 1;
      while (encoder.encodeQueueSize > MAX_QUEUED && !failure)
        await new Promise((resolve) => encoder?.addEventListener('dequeue', resolve, { once: true }));
      if (failure) throw failure;
    }
    return { frames: frame - first, data: takeChunks() };
  },
  async finish(): Promise<string> {
    await encoder?.flush();
    encoder?.close();
    encoder = undefined;
    if (failure) throw failure;
    return takeChunks();
  },
};
