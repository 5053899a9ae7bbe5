/*
 * Plays each media element through its own Web Audio graph and sets that graph to a clip's
 * filters, fades, volume and pan at a given second. The graph is built at the first call for an
 * element and kept in a map; later calls just write new parameter values. All graphs share one
 * audio context, made on demand and dropped on closing.
 */
import type { VideoEditClip } from '../../../../lib/types/video.ts';
import { clipEnvelope } from './clip-time.ts';

const SPLIT_HERTZ = 5_500;
/** Long enough to be no click. */
const GLIDE_SECONDS = 0.015;

interface Chain {
  source: MediaElementAudioSourceNode;
  highpass: BiquadFilterNode;
  lowpass: BiquadFilterNode;
  direct: GainNode;
  band: GainNode;
  deesser: DynamicsCompressorNode;
  compressor: DynamicsCompressorNode;
  output: GainNode;
  pan: StereoPannerNode;
}

/** How clips sound: each element plays through a chain of its own. */
export class ClipSound {
  #context: AudioContext | undefined;
  /**
   * The browser allows an element one source node, so the chain is kept and reused rather than
   * built for each call.
   */
  readonly #chains = new Map<HTMLMediaElement, Chain>();

  /** Brings the element's sound to what the clip has at that second. */
  settings(element: HTMLMediaElement, clip: VideoEditClip, trackVolume: number, seconds: number): void {
    const context = (this.#context ??= new AudioContext());
    const chain = this.#chains.get(element) ?? this.#connect(context, element);
    const { highpass, lowpass, deess, compression, pan } = clip.audio;
    chain.highpass.frequency.value = highpass;
    chain.lowpass.frequency.value = lowpass;
    // Just one of the two gains is open: the unsplit signal at deess 0, the split one above it.
    // With both open the sound would be summed twice.
    chain.direct.gain.value = deess > 0 ? 0 : 1;
    chain.band.gain.value = deess > 0 ? 1 : 0;
    // A deess of 0.5 gives a threshold of -24 dB and a ratio of 5.5.
    chain.deesser.threshold.value = -12 - 24 * deess;
    chain.deesser.ratio.value = 1 + 9 * deess;
    chain.compressor.threshold.value = compression > 0 ? -24 : 0;
    chain.compressor.ratio.value = 1 + 7 * compression;
    // The last factor raises the level to make up for what compression takes away; at compression
    // 0 it is 1.
    const gain = clip.volume * trackVolume * clipEnvelope(clip, seconds) * (1 + compression);
    // Gain moves exponentially towards its target, since a sudden jump would be heard as a click.
    chain.output.gain.setTargetAtTime(gain, context.currentTime, GLIDE_SECONDS);
    chain.pan.pan.value = pan;
    // Browsers may hold a context suspended until the user acts. A failed resume is ignored, and
    // the next call tries again.
    if (context.state === 'suspended') context.resume().catch(() => {});
  }

  release(element: HTMLMediaElement): void {
    const chain = this.#chains.get(element);
    chain?.source.disconnect();
    chain?.pan.disconnect();
    this.#chains.delete(element);
  }

  close(): void {
    this.#chains.clear();
    this.#context?.close().catch(() => {});
    this.#context = undefined;
  }

  #connect(context: AudioContext, element: HTMLMediaElement): Chain {
    const filter = (type: BiquadFilterType, frequency: number): BiquadFilterNode =>
      new BiquadFilterNode(context, { type, frequency });
    // Output begins at gain 0, so a new chain rises from silence.
    const chain: Chain = {
      source: context.createMediaElementSource(element),
      highpass: filter('highpass', 20),
      lowpass: filter('lowpass', 20_000),
      direct: context.createGain(),
      band: context.createGain(),
      deesser: new DynamicsCompressorNode(context, { knee: 12, attack: 0.002, release: 0.08 }),
      compressor: new DynamicsCompressorNode(context, { knee: 12, attack: 0.005, release: 0.1 }),
      output: new GainNode(context, { gain: 0 }),
      pan: context.createStereoPanner(),
    };
    const { source, highpass, lowpass, direct, band, deesser, compressor, output, pan } = chain;
    source.connect(highpass).connect(lowpass);
    lowpass.connect(direct).connect(compressor);
    lowpass.connect(filter('lowpass', SPLIT_HERTZ)).connect(band);
    // Only what lies above the split goes through the deesser; it joins the low part again in
    // `band`.
    lowpass.connect(filter('highpass', SPLIT_HERTZ)).connect(deesser).connect(band);
    band.connect(compressor).connect(output).connect(pan).connect(context.destination);
    this.#chains.set(element, chain);
    return chain;
  }
}
