/*
 * Describes the browser operations offered to agents, each as a name, a description and a JSON
 * schema of its input. The module holds data only: small schema fragments are combined by
 * operation into descriptors, and install.ts hands the finished list to the gateway as the
 * utility's tools. Carrying an operation out happens elsewhere, so a new entry here also needs
 * code that answers to its name.
 */
import type { JsonSchema } from '../../../lib/gateway/tool-definition.ts';
import type { OperationDescriptor } from '../../utilities/utility-orchestration-service/gateway-executors.ts';
import { VIEWPORT_PRESETS } from '../validation/viewports.ts';

/**
 * These fragments are shared by reference among many schemas, so changing one in place would
 * change each operation that uses it.
 */
const text = { type: 'string' };
const number = { type: 'number' };
const flag = { type: 'boolean' };
const texts = { type: 'array', items: text };
/**
 * oneOf('top', 'bottom') gives { enum: ['top', 'bottom'] }; the values alone restrict the input,
 * without a type beside them.
 */
const oneOf = (...values: string[]) => ({ enum: values });
/**
 * None of these fields is marked as required by the operations that spread them, so a call that
 * names no element still fits the schema.
 */
const element = { ref: text, selector: text, frame: number };
/**
 * Adds coordinates to the element fields, so that one input can name its place either way.
 */
const point = { ...element, x: number, y: number };
/**
 * The ends of a drag are separate objects and may be named differently: from { x: 10, y: 20 } to {
 * ref: … } fits the schema.
 */
const end = { type: 'object', properties: point };

/**
 * The names after fields become the required list. They are plain strings, so the compiler does
 * not notice one that is missing from fields; keep the two in step when renaming a field.
 */
function operation(name: string, description: string, fields: JsonSchema = {}, ...required: string[]) {
  // open gets no page choice, since it loads into the agent's own tab. For the others page is
  // spread last and would replace a field of the same name.
  const properties = { ...fields, ...(name !== 'open' && { page: oneOf('agent', 'user') }) };
  // An operation without required fields, such as reload, leaves the key out altogether, because
  // JSON Schema draft 4 does not allow an empty required list.
  return { name, description, inputSchema: { type: 'object', properties, ...(required.length > 0 && { required }) } };
}

/**
 * Limits such as 25 steps or 30 s stand only in the descriptions, and the schemas set no maximum,
 * so editing the words changes no limit. The steps of run are typed as bare objects, which means
 * that this schema does not check the input of each step.
 */
export const BROWSER_OPERATIONS: readonly OperationDescriptor[] = [
  operation(
    'open',
    'Load an address in your own tab. attention "focus" shows it to the user.',
    { url: text, attention: oneOf('background', 'focus') },
    'url',
  ),
  operation(
    'snapshot',
    'Read the text and the controls of the page and its frames. interactiveOnly false adds headings, labels and images.',
    { interactiveOnly: flag, maxElements: number, maxText: number, text: flag, frame: number },
  ),
  operation(
    'query',
    'Read one element in full, or find elements by text, role or tag within scope. pointerTargets finds those that only their cursor shows to be clickable. properties takes paths such as "validity.valid"; outerHtml is a number of characters.',
    {
      ...element,
      text,
      role: text,
      tag: text,
      scope: text,
      pointerTargets: flag,
      limit: number,
      maxText: number,
      attributes: flag,
      properties: texts,
      style: texts,
      accessibility: flag,
      allProperties: flag,
      outerHtml: number,
    },
  ),
  operation('click', 'Click an element with the pointer.', { ...element, clickCount: number, modifiers: texts }),
  operation(
    'type',
    'Type into a field, replacing its content unless append is true.',
    { ...element, text, append: flag },
    'text',
  ),
  operation(
    'press',
    'Press one key (Enter, Tab, ArrowDown, a), in an element if one is named.',
    { ...element, key: text, modifiers: texts, times: number },
    'key',
  ),
  operation('select', 'Choose in a select or a combobox.', { ...element, value: text, label: text, values: texts }),
  operation('check', 'Tick a checkbox, radio or switch; checked false unticks.', { ...element, checked: flag }),
  operation('scroll', 'Scroll the page, or bring an element into view and scroll it.', {
    ...element,
    to: oneOf('top', 'bottom'),
    deltaX: number,
    deltaY: number,
  }),
  operation(
    'mouse',
    'One pointer event, at a point of the viewport or on an element.',
    {
      action: oneOf('move', 'hover', 'down', 'up', 'click', 'wheel'),
      ...point,
      button: oneOf('left', 'middle', 'right'),
      clickCount: number,
      deltaX: number,
      deltaY: number,
      modifiers: texts,
    },
    'action',
  ),
  operation(
    'drag',
    'Drag from a point or an element to another.',
    { from: end, to: end, modifiers: texts },
    'from',
    'to',
  ),
  operation(
    'upload',
    'Put files into a file input (by default the first) without submitting. paths are absolute; below Full Access the user chooses the files.',
    { ...element, paths: texts },
  ),
  operation('screenshot', 'Capture the viewport, the whole page or one element.', {
    ...element,
    fullPage: flag,
    force: flag,
  }),
  operation(
    'evaluate',
    'Run one JavaScript expression in the page; a promise is awaited.',
    { expression: text, frame: number },
    'expression',
  ),
  operation('navigate', 'Take the tab to an http or https address.', { url: text }, 'url'),
  operation('reload', 'Reload the tab.'),
  operation('viewport', 'Lay a tab that is off the screen out at a size.', {
    preset: oneOf(...Object.keys(VIEWPORT_PRESETS)),
    width: number,
    height: number,
  }),
  operation(
    'wait',
    'Wait, up to 30 s, for a selector to show or be gone, for a text, for an address, for the text to change, or else for the load.',
    {
      selector: text,
      gone: flag,
      visible: flag,
      text,
      urlIncludes: text,
      changed: flag,
      timeoutMs: number,
      frame: number,
    },
  ),
  operation('console', 'Read the latest messages and errors of the page.', {
    level: oneOf('debug', 'info', 'warning', 'error'),
    text,
    limit: number,
  }),
  operation(
    'run',
    'Carry out up to 25 steps in order, each {"op": …} with the input of that operation.',
    { steps: { type: 'array', items: { type: 'object' } }, stopOnError: flag },
    'steps',
  ),
];
