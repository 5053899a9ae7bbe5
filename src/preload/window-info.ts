/*
 * Turns a window's switches into typed facts about it. Each switch is found by its prefix and the
 * first match counts. What is missing falls back: the home to an empty string, the traffic light
 * to the platform's layout, the build environment to `production`.
 */
import type { BuildEnvironment, TrafficLight, WindowInfo } from '../lib/ipc/page-api.ts';
import { isRecord } from '../lib/validation.ts';

const HOME_ARG_PREFIX = '--tdl-home=';
const TRAFFIC_LIGHT_ARG_PREFIX = '--tdl-traffic-light=';
const BUILD_ENVIRONMENT_ARG_PREFIX = '--tdl-build-environment=';
const NO_TRAFFIC_LIGHT: TrafficLight = { present: false, side: null, offset: 0 };
const MAC_TRAFFIC_LIGHT: TrafficLight = { present: true, side: 'left', offset: 80 };

/** What the main process told this window about itself. */
export function readWindowInfo(platform: string, switches: readonly string[]): WindowInfo {
  return {
    platform,
    home: decodeURIComponent(valueOf(switches, HOME_ARG_PREFIX) ?? ''),
    trafficLight:
      parseTrafficLight(valueOf(switches, TRAFFIC_LIGHT_ARG_PREFIX)) ??
      (platform === 'darwin' ? MAC_TRAFFIC_LIGHT : NO_TRAFFIC_LIGHT),
    buildEnvironment: parseBuildEnvironment(valueOf(switches, BUILD_ENVIRONMENT_ARG_PREFIX)),
  };
}

/**
 * For `--tdl-build-environment=dev` this gives `dev`; a switch with nothing after its prefix gives
 * an empty string, not undefined.
 */
function valueOf(switches: readonly string[], prefix: string): string | undefined {
  return switches.find((text) => text.startsWith(prefix))?.slice(prefix.length);
}

/**
 * Only `present` is required: `{"present":true,"side":"top"}` becomes side null and offset 0. Text
 * that cannot be decoded or parsed gives null, and the caller then takes the platform's layout.
 */
function parseTrafficLight(value: string | undefined): TrafficLight | null {
  if (!value) return null;
  let layout: unknown;
  try {
    layout = JSON.parse(decodeURIComponent(value));
  } catch {
    return null;
  }
  if (!isRecord(layout) || typeof layout['present'] !== 'boolean') return null;
  const { present, side, offset } = layout;
  return {
    present,
    side: side === 'left' || side === 'right' ? side : null,
    offset: typeof offset === 'number' && Number.isFinite(offset) ? offset : 0,
  };
}

function parseBuildEnvironment(value: string | undefined): BuildEnvironment {
  return value === 'dev' || value === 'probe' ? value : 'production';
}
