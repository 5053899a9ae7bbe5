import { setTimeout as pause } from 'node:timers/promises';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import type { Point, Rectangle } from '../../../lib/windows/view-layers.ts';
import { numberOf, recordOf, textOf } from '../../../lib/wire-readers.ts';
import type { View } from '../../../shell/index.ts';
import { AgentDocument, agentTarget, type AgentTarget } from './agent-document.ts';
import type { AgentPage } from './agent-page.ts';
import { normalizeAgentModifiers } from './keyboard.ts';
import type { AgentMouse } from './mouse.ts';
import { agentBoundedNumber, namesElement } from './tool-input.ts';

const SCREEN_SETTLE_MS = 120;
const APPROACHES = 4;
const PARKING_POINT = { x: 2, y: 2 };

/** In the viewport of the page's own document, which input goes by. */
export interface PagePoint extends Point {
  readonly document: AgentDocument;
  readonly local: Point;
}

interface Carried extends Point {
  readonly scale: number;
  /** False when a document around it has something else at the point. */
  readonly reached: boolean;
}

function pointIn(record: UnknownRecord | undefined): Point | undefined {
  const [x, y] = [numberOf(record ?? {}, 'x'), numberOf(record ?? {}, 'y')];
  return x === undefined || y === undefined ? undefined : { x, y };
}

const rounded = ({ x, y }: Point): Point => ({ x: Math.round(x), y: Math.round(y) });

/** Out to the page's viewport, frame by frame; undefined where a frame can't be measured. */
async function carryOut(document: AgentDocument, point: Point): Promise<Carried | undefined> {
  if (document.index === 0) return { ...point, scale: 1, reached: true };
  const { parent, frame } = document;
  const place = numberOf((await document.run('placeInParent', {})) ?? {}, 'place') ?? -1;
  const host = await parent?.run('revealFrame', { place, url: frame.url, name: frame.name, point });
  const inParent = pointIn(host);
  const outer = parent && inParent && (await carryOut(parent, inParent));
  if (!host || !outer) return undefined;
  const scale = outer.scale * (numberOf(host, 'scale') ?? 1);
  return { ...outer, scale, reached: outer.reached && host['reached'] === true };
}

/** A frame of another site scrolls its parents a moment later, and input finds it by the last picture. */
async function measure(document: AgentDocument, point: Point): Promise<Carried | undefined> {
  const once = () => carryOut(document, point).catch(() => undefined);
  if (document.index === 0 || !(await once())) return once();
  await pause(SCREEN_SETTLE_MS);
  return once();
}

export async function pointFor({ document, selector }: AgentTarget): Promise<PagePoint> {
  const probe = (await document.run('elementPoint', { selector })) ?? {};
  const local = probe['found'] === true && pointIn(probe);
  if (!local) throw new Error(`The element could not be reached: ${textOf(probe, 'reason') ?? 'not found'}`);
  const point = await measure(document, local);
  if (point) return { ...rounded(point), document, local };
  throw new Error(
    `The element is inside frame ${document.index}, and that frame could not be measured on screen, so a pointer click would miss it. Act on it by ref anyway: a click falls back to the element's own click, and type, select, check, scroll and evaluate work inside the frame directly.`,
  );
}

/** The label "point" stands for the input itself; any other names one of its fields. */
export async function agentPointFrom(view: View, input: UnknownRecord, label: string): Promise<PagePoint> {
  const source = label === 'point' ? input : input[label];
  if (!isRecord(source)) throw new TypeError(`${label} must carry x and y, or a selector/ref naming an element`);
  if (namesElement(source)) return pointFor(agentTarget(view, source));
  const document = AgentDocument.named(view, source);
  const given = pointIn(source);
  if (!given) throw new TypeError(`${label} needs numeric x and y, or a selector/ref naming an element`);
  const local = rounded(given);
  const point = await measure(document, local);
  if (point) return { ...rounded(point), document, local };
  throw new Error(
    `Frame ${document.index} could not be measured on screen, so a point inside it cannot be clicked. Aim at an element with ref instead.`,
  );
}

/** In the page's viewport, for a capture. */
export async function pageRectFor({ document, selector }: AgentTarget): Promise<Rectangle | undefined> {
  const rect = (await document.run('elementRect', { selector })) ?? {};
  const [local, width = 0, height = 0] = [pointIn(rect), numberOf(rect, 'width'), numberOf(rect, 'height')];
  const corner = local && width > 0 && height > 0 && (await measure(document, local));
  if (!corner) return undefined;
  const { x, y, scale } = corner;
  return { x, y, width: width * scale, height: height * scale };
}

/** Input finds a frame by the page's last picture, which may be late; the element's hover proves that it arrives. */
async function approach(
  mouse: AgentMouse,
  { document, selector }: AgentTarget,
  local: Point,
): Promise<Point | undefined> {
  if (document.index === 0) return local;
  for (let attempt = 0; attempt < APPROACHES; attempt += 1) {
    const carried = await measure(document, local);
    if (!carried?.reached) return undefined;
    await mouse.send({ action: 'move', ...rounded(carried) });
    if ((await document.run('isHovered', { selector }))?.['hovered'] === true) return rounded(carried);
  }
  return undefined;
}

/** Shows the user where an agent works without a pointer. */
export async function markAgentTarget({ cursor }: AgentPage, target: AgentTarget): Promise<AgentTarget> {
  const point = await pointFor(target).catch(() => undefined);
  if (point) await cursor.paint({ x: point.x, y: point.y });
  return target;
}

/** With the pointer where that reaches the element, otherwise through the element's own click. */
export async function clickAgentTarget(
  { mouse, cursor }: AgentPage,
  { document, selector }: AgentTarget,
  input: UnknownRecord = {},
): Promise<UnknownRecord> {
  const clickCount = agentBoundedNumber(input['clickCount'], 1, 1, 3);
  const modifiers = normalizeAgentModifiers(input['modifiers']);
  let probe = (await document.run('elementPoint', { selector })) ?? {};
  if (recordOf(probe, 'coveredBy')) {
    // A tooltip or a hover card is there only while the pointer rests nearby.
    await mouse.send({ action: 'move', ...PARKING_POINT }).catch(() => {});
    await pause(SCREEN_SETTLE_MS);
    probe = (await document.run('elementPoint', { selector })) ?? {};
  }
  const coveredBy = recordOf(probe, 'coveredBy');
  const about = { label: textOf(probe, 'label'), ...document.mention };
  const local = probe['found'] === true && !coveredBy && pointIn(probe);
  const point = local && (await approach(mouse, { document, selector }, local));
  if (point) {
    await mouse.send({ action: 'click', ...point, clickCount, modifiers });
    await cursor.paint(point);
    return { clicked: true, via: 'pointer', ...point, clickCount, ...about };
  }
  return {
    ...(await document.run('domClick', { selector })),
    via: 'dom',
    ...about,
    ...(coveredBy && {
      coveredBy,
      detail: `A real pointer could not reach this element because ${textOf(coveredBy, 'tag') || 'another element'} is over it, so it was clicked through its own handler. Close or dismiss what is over it and click again when the page needs a real pointer click.`,
    }),
    pointer: textOf(probe, 'reason'),
  };
}
