/*
 * Chooses which engine handles speech on a device. The platform and architecture strings are first
 * narrowed to a target, the target decides the default runtime, and the resolver looks up that
 * default, or the caller's override, in the availability list. A failure comes back as a value
 * with `ok: false`, so callers have to check `ok` before they read `value`.
 */
import type {
  SpeechCapability,
  SpeechPlatformTarget,
  SpeechRuntime,
  SpeechRuntimeAvailability,
} from '../types/speech.ts';

/** In the order to ask them. */
export const RUNTIMES_BY_CAPABILITY: Readonly<Record<SpeechCapability, readonly SpeechRuntime[]>> = {
  asr: ['sherpa-onnx', 'mlx', 'coreml'],
  cleanup: ['gguf'],
  tts: ['sherpa-onnx', 'mlx', 'coreml'],
};

const LABELS: Readonly<Record<SpeechRuntime, string>> = {
  'sherpa-onnx': 'sherpa-onnx',
  mlx: 'MLX',
  coreml: 'Core ML',
  gguf: 'llama.cpp',
};

type SpeechRuntimeResolution =
  | {
      ok: true;
      value: { runtime: SpeechRuntime; source: 'platform-default' | 'user-override'; target: SpeechPlatformTarget };
    }
  | {
      ok: false;
      error: {
        kind: 'compatibility-error';
        code: 'runtime-unsupported' | 'runtime-unavailable';
        message: string;
        runtime: SpeechRuntime;
        target: SpeechPlatformTarget;
      };
    };

/**
 * Unknown names fall back instead of failing: `freebsd` with `arm64` becomes linux on arm64, and
 * `win32` with `ia32` becomes win32 on x64.
 */
export function speechTarget(platform: string, architecture: string): SpeechPlatformTarget {
  return {
    platform: platform === 'darwin' || platform === 'win32' ? platform : 'linux',
    architecture: architecture === 'arm64' ? 'arm64' : 'x64',
  };
}

export function isAppleSilicon({ platform, architecture }: SpeechPlatformTarget): boolean {
  return platform === 'darwin' && architecture === 'arm64';
}

export function recommendedSpeechRuntime(target: SpeechPlatformTarget): SpeechRuntime {
  return isAppleSilicon(target) ? 'coreml' : 'sherpa-onnx';
}

export function resolveSpeechRuntime(
  target: SpeechPlatformTarget,
  availability: readonly SpeechRuntimeAvailability[],
  override?: SpeechRuntime,
): SpeechRuntimeResolution {
  const runtime = override ?? recommendedSpeechRuntime(target);
  // A runtime without an entry counts as unavailable, and no other runtime is tried in its place.
  const entry = availability.find((each) => each.runtime === runtime);
  if (entry?.available)
    return { ok: true, value: { runtime, source: override ? 'user-override' : 'platform-default', target } };
  // Only MLX away from macOS is called unsupported; other misses are unavailable. The entry's own
  // reason goes before the general message.
  return {
    ok: false,
    error: {
      kind: 'compatibility-error',
      code: runtime === 'mlx' && target.platform !== 'darwin' ? 'runtime-unsupported' : 'runtime-unavailable',
      message: entry?.reason ?? `${LABELS[runtime]} is not available on this device.`,
      runtime,
      target,
    },
  };
}
