/*
 * Runs the executor against a small fake driver that numbers its looks and refuses clicks naming
 * an earlier one. Each test sets up its own driver, executor and turn, changes the shared `state`
 * between calls to move elements or resize the picture, and then checks the answer and the
 * recorded calls. Looks taken through `lookElsewhere` bypass the executor, which is how its
 * remembered look becomes outdated. The order of calls matters, because the look counter goes into
 * the ids that the tests expect.
 */
import { expect, test, vi } from 'vitest';
import type { McpUtility } from '../../../lib/types/utility.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import type { McpClient } from '../../utilities/mcp/mcp-client.ts';
import type { ConnectionCare } from '../../utilities/utility-orchestration-service/turn-mcp-clients.ts';
import type { UtilityTurnState } from '../../utilities/utility-orchestration-service/turn-state.ts';
import { CuaSnapshotLeases } from '../addressing/snapshot-lease.ts';
import { ComputerUseExecutor } from './computer-use-executor.ts';

const WINDOW = { pid: 7, window_id: 70 };
const frame = { x: 1, y: 1, w: 9, h: 9 };
const BUTTONS = [
  { element_index: 0, role: 'push button', label: 'Save', frame },
  { element_index: 1, role: 'push button', label: 'Delete', frame: { ...frame, x: 20 } },
];
/** Earlier drivers take all names of an element, later ones its token alone. */
const EARLIER = ['element_index', 'element_token', 'snapshot_id'];
/**
 * Decides which properties the fake click tool lists, and with them which names the completed
 * click is expected to carry.
 */
const LATER = ['element_token'];

/** A window of a program, and the driver's rule that each look replaces the one before. */
function setUp({ handles = EARLIER, elements = BUTTONS, width = 100 } = {}) {
  // Holds each call that reached the driver, refused ones and the executor's own refreshes
  // included, so tests can count attempts.
  const calls: (UnknownRecord & { name: string })[] = [];
  // Tests change this object between calls, and the fake driver reads it anew on each call.
  const state = { looks: 0, elements, width, background: true };
  const properties = (...names: string[]) => ({
    inputSchema: { properties: Object.fromEntries([...names, 'session'].map((name) => [name, {}])) },
  });
  const acts = properties('x', 'y', 'capture_id', ...handles);
  // Click is the one tool here that lists delivery modes, so it is the one on which the background
  // attempt can be observed.
  Object.assign(acts.inputSchema.properties, { delivery_mode: { enum: ['background', 'foreground'] } });
  const refuse = (code: string) => ({ isError: true, structuredContent: { refusal: { code, message: code } } });
  const client: McpClient = {
    usable: true,
    listTools: () =>
      Promise.resolve([
        { name: 'get_window_state', ...properties('pid', 'window_id') },
        { name: 'click', ...acts },
        { name: 'zoom', ...properties('x1', 'y1', 'x2', 'y2') },
      ]),
    close: () => Promise.resolve(),
    callTool: (name, input) => {
      calls.push({ name, ...input });
      const current = `s0000000${state.looks}`;
      if (name === 'get_window_state') {
        // The first look gets `s00000001` and `c1`. A further look by anyone raises the counter,
        // which outdates the tokens and captures of the look before.
        const snapshot_id = `s0000000${++state.looks}`;
        const rows = state.elements.map((row) => ({ ...row, element_token: `${snapshot_id}:${row.element_index}` }));
        const size = { screenshot_width: state.width, screenshot_height: 50, capture_id: `c${state.looks}` };
        return Promise.resolve({
          content: [{ type: 'image', data: 'QUJD' }],
          structuredContent: { ...WINDOW, snapshot_id, elements: rows, tree_markdown: 'again', ...size },
        });
      }
      if (name !== 'click') return Promise.resolve({ content: [] });
      const { element_token: token, capture_id: capture, delivery_mode: mode } = input;
      // A token such as `s00000001:1` is accepted while its snapshot is the latest one, and
      // refused after the next look.
      if (typeof token === 'string' && !token.startsWith(current))
        return Promise.resolve(refuse('stale_element_token'));
      if (typeof capture === 'string' && capture !== `c${state.looks}`) return Promise.resolve(refuse('capture_stale'));
      if (!state.background && mode === 'background') return Promise.resolve(refuse('background_unavailable'));
      return Promise.resolve({ content: [{ type: 'text', text: 'clicked' }] });
    },
  };
  // Kept outside the method so that the opening steps run once, though the executor asks for the
  // client on each call.
  let opening: Promise<void> | undefined;
  const clients = {
    ensureMcpClient: async (_: unknown, care: ConnectionCare) => {
      await (opening ??= care.begin().then(() => care.opened(client)));
      return client;
    },
    callTool: (_: unknown, name: string, input: UnknownRecord) => client.callTool(name, input),
  };
  // Holds just the parts of a turn that these tests reach, hence the cast.
  const turn = {
    id: '12345678-90',
    clients,
    ended: new AbortController().signal,
    request: { threadTitle: 'Garden work', threadId: 'one', permissionLevel: 'auto_review' },
  } as unknown as UtilityTurnState;
  const executor = new ComputerUseExecutor({
    daemon: { claimDaemonMode: vi.fn(() => Promise.resolve()), releaseDaemonClaim: vi.fn(() => Promise.resolve()) },
    leases: new CuaSnapshotLeases(),
    audience: { acted: vi.fn(), turnEnded: vi.fn() },
    log: { dev: vi.fn(), info: vi.fn(), error: vi.fn() },
  });
  const utility = { id: 'tdl:cua-driver', kind: 'mcp', name: 'Cua' } as McpUtility;
  // Goes through the public entry point and answers the content as JSON text, so tests can search
  // for a phrase in it.
  const use = async (operation: string, input: UnknownRecord): Promise<string> => {
    const answer = await executor.invoke(turn, utility, operation, input);
    return JSON.stringify(isRecord(answer) ? (answer['content'] ?? answer) : answer);
  };
  /** As another client of the driver does it. */
  const lookElsewhere = () => client.callTool('get_window_state', WINDOW);
  const sent = (name: string) => calls.filter((call) => call.name === name);
  return { state, calls, use, lookElsewhere, sent };
}

test.each([
  ['an earlier driver', EARLIER, { element_index: 1, snapshot_id: 's00000001', element_token: 's00000001:1' }],
  ['a later driver', LATER, { element_token: 's00000001:1' }],
])('a look is shaped for the model, and a click on it is completed for %s', async (_, handles, names) => {
  const { use, sent } = setUp({ handles });
  const shown = await use('get_window_state', WINDOW);
  expect(shown).toContain('"type":"image","data":"QUJD"');
  // The driver's `tree_markdown` says `again`; it must not reach the model beside the element
  // rows.
  expect(shown).not.toContain('again');
  // The window is left out on purpose: the sent call has `window_id` 70 all the same, taken from
  // the remembered look.
  expect(await use('click', { pid: 7, element_index: 1 })).toContain('clicked');
  expect(sent('click')).toEqual([
    { name: 'click', ...WINDOW, ...names, session: 'garden-work-12345678', delivery_mode: 'background' },
  ]);
});

test('an address that was replaced is moved once, onto what provably is the same element', async () => {
  const { state, use, lookElsewhere, sent } = setUp();
  await use('get_window_state', WINDOW);
  await lookElsewhere();
  // Another row came before it.
  const [save, remove] = BUTTONS;
  // Delete moves from index 1 to 2 but keeps its frame, and a button labelled New now has index 1.
  // The index alone would hit the wrong button.
  state.elements = [
    save,
    { ...save, element_index: 1, label: 'New' },
    { ...remove, element_index: 2 },
  ] as typeof BUTTONS;
  expect(await use('click', { ...WINDOW, element_index: 1 })).toContain('clicked');
  // Look 1 was the model's, look 2 the other client's and look 3 the refresh. The first click is
  // refused with the token of look 1, the second names row 2 of look 3.
  expect(sent('click').map(({ element_token: token }) => token)).toEqual(['s00000001:1', 's00000003:2']);
  // An element needs the tree and not the picture, so the refresh leaves the screenshot out.
  expect(sent('get_window_state').at(-1)).toMatchObject({ include_screenshot: false, timeout_ms: 5_000 });

  // The refresh was not shown to the model, so its numbers still mean the first look.
  state.elements = [{ ...remove, frame: { ...frame, x: 50 } }] as typeof BUTTONS;
  const clicks = sent('click').length;
  expect(await use('click', { ...WINDOW, element_index: 1 })).toContain('clicked');
  // One refused click and one on the refreshed look.
  expect(sent('click')).toHaveLength(clicks + 2);
  state.elements = [];
  expect(await use('click', { ...WINDOW, element_index: 1 })).toContain('is no longer at its recorded place');
  // One more click than before: the first try was refused, and with no element left to move to, no
  // second one was sent.
  expect(sent('click')).toHaveLength(clicks + 3);
  // No look ever had the id `s00000077`, so there is no record to compare with and the answer is
  // advice instead of a retry.
  expect(await use('click', { ...WINDOW, element_token: 's00000077:1' })).toContain(
    'is not one the gateway handed out',
  );
});

test('pixels follow the size of the picture, and are refused without one', async () => {
  const { state, use, lookElsewhere, sent } = setUp({ elements: [] });
  await use('get_window_state', WINDOW);
  await lookElsewhere();
  state.width = 50;
  expect(await use('click', { ...WINDOW, x: 40, y: 10 })).toContain('clicked');
  // The picture shrank from 100 to 50 wide, so x 40 becomes 20. Its height stayed at 50, so y
  // stays 10. Capture `c3` belongs to the refresh.
  expect(sent('click').at(-1)).toMatchObject({ x: 20, y: 10, capture_id: 'c3' });
  await use('zoom', { ...WINDOW, x1: 0, y1: 0, x2: 100, y2: 50 });
  // Zoom takes a new look before it is sent at all, so x2 is scaled from 100 to 50 without a
  // refusal first.
  expect(sent('zoom')).toEqual([expect.objectContaining({ x2: 50, y2: 50, session: 'garden-work-12345678' })]);
  // A stated width of 0 is no usable size, so the click is refused instead of being sent to x 0.
  state.width = 0;
  expect(await use('click', { ...WINDOW, x: 40, y: 10 })).toContain('did not state its size');
});

test('input goes to the background where the driver can do that', async () => {
  const { state, use, sent } = setUp();
  state.background = false;
  await use('get_window_state', WINDOW);
  await use('click', { ...WINDOW, element_index: 0 });
  await use('click', { scope: 'desktop', x: 1, y: 1 });
  // The first two entries are one click: refused in the background, then sent to the foreground.
  // The desktop click carries no mode.
  expect(sent('click').map(({ delivery_mode: mode }) => mode)).toEqual(['background', 'foreground', undefined]);
});
