/*
 * Wraps the setters of the extension's toolbar button so that a call still reaches the engine
 * while a patch of the button's look goes down the line to the app. Colours, icon paths and pixels
 * are first turned into plain texts that can travel there. Opening the popup is not left to the
 * engine at all but becomes a call on the line.
 */
import { asynchronous, type Callable, type Namespace, supply } from './interfaces.ts';
import type { Line } from './line.ts';

const ICON_SIZE = 32;

type Details = Record<string, unknown> & { tabId?: number };

/** The engine keeps what is set on the button; the app, which draws it, is told. */
export function supplyAction(line: Line): void {
  const action = chrome['action'] as Namespace | undefined;
  if (!action) return;
  const follow = (
    name: string,
    patchOf: (details: Details) => Record<string, unknown> | Promise<Record<string, unknown>>,
  ): void => {
    // Taken before the method is replaced, so the wrapper calls the engine's own and not itself.
    const native = (action[name] as Callable).bind(action);
    supply(action, name, (details: Details, ...rest: unknown[]) => {
      // Runs beside the native call: a failure is only logged and does not change what the
      // extension gets back. Without a tab, null stands for all tabs.
      void (async () => line.tell('action.set', await patchOf(details), details.tabId ?? null))().catch(console.warn);
      return native(details, ...rest);
    });
  };
  // Without a text of its own, a tab shows the one for all tabs.
  follow('setBadgeText', ({ text }) => ({ badgeText: text ?? undefined }));
  follow('setBadgeBackgroundColor', ({ color }) => ({ badgeColor: colorText(color) }));
  follow('setTitle', ({ title }) => ({ title }));
  follow('setIcon', async ({ path, imageData }) => ({ iconUrl: pathText(path) ?? (await pictureOf(imageData)) }));
  supply(
    action,
    'openPopup',
    asynchronous(() => line.call('action.openPopup')),
  );
}

function colorText(color: unknown): unknown {
  if (!Array.isArray(color)) return color;
  // For example, [255, 0, 0, 255] becomes rgb(255 0 0 / 1); without a fourth number the colour is
  // opaque.
  const [red, green, blue, alpha = 255] = color as number[];
  return `rgb(${red} ${green} ${blue} / ${(alpha ?? 255) / 255})`;
}

/** The smallest that is large enough, else the largest. */
function best<Value>(bySize: Record<string, Value>): Value | undefined {
  const sizes = Object.keys(bySize).toSorted((one, other) => Number(one) - Number(other));
  // Of 16, 48 and 128 this takes 48; of 16 and 24 it takes 24.
  return bySize[sizes.find((size) => Number(size) >= ICON_SIZE) ?? sizes.at(-1) ?? ''];
}

/**
 * Takes one path or a record of them by size, and makes the address absolute. Undefined sends
 * setIcon on to the image data.
 */
function pathText(path: unknown): string | undefined {
  const chosen = typeof path === 'object' && path !== null ? best(path as Record<string, unknown>) : path;
  return typeof chosen === 'string' ? new URL(chosen, location.href).href : undefined;
}

/**
 * Draws the pixels on a canvas, whose blob is a PNG by default, and packs its bytes into a data
 * address; null if there is no picture.
 */
async function pictureOf(imageData: unknown): Promise<string | null> {
  const image = imageData instanceof ImageData ? imageData : best((imageData ?? {}) as Record<string, ImageData>);
  if (!image) return null;
  const canvas = new OffscreenCanvas(image.width, image.height);
  canvas.getContext('2d')?.putImageData(image, 0, 0);
  const bytes = new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer());
  return `data:image/png;base64,${bytes.toBase64()}`;
}
