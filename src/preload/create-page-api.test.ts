/*
 * Runs the page bridge against a fake transport, so the tests can check both what the page gets
 * back and what would have left it. `paths` decides which files count as lying on disk, and
 * `listeners` holds one listener for a channel. Only the two mocks are reset before each test;
 * what a test puts into the maps stays there.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { createPageApi, relayConnectivity } from './create-page-api.ts';
import type { PageTransport } from './transport.ts';

const invoke = vi.fn<PageTransport['invoke']>();
const send = vi.fn<PageTransport['send']>();
const paths = new Map<File, string>();
const listeners = new Map<string, (...args: unknown[]) => void>();
const transport: PageTransport = {
  arguments: [],
  platform: 'linux',
  invoke,
  send,
  on: (channel, listener) => {
    listeners.set(channel, listener);
    return () => void listeners.delete(channel);
  },
  // A file that was not entered in `paths` gets the empty string, which the bridge takes as a file
  // that exists in memory only.
  pathOf: (file) => paths.get(file) ?? '',
};
const api = createPageApi(transport);
/** As a page's script can call it: without the compiler in the way. */
const call = (method: 'invoke' | 'send' | 'on', ...args: unknown[]): unknown => Reflect.apply(api[method], api, args);

beforeEach(() => {
  // The reset also drops the answers an earlier test has set. After it `invoke` resolves to null
  // until a test says otherwise, and some expectations below rest on that.
  invoke.mockReset().mockResolvedValue(null);
  send.mockReset();
});

describe('page bridge', () => {
  it('lets only listed channels through, exactly as written', async () => {
    invoke.mockResolvedValue('answer');
    expect(await call('invoke', 'temporary-chat:convertToThread', 1)).toBe('answer');
    // A different spelling, a different case, a name that every object inherits, and two channels
    // that the bridge uses itself but refuses to a page that names them.
    for (const channel of [
      'temporaryChat:convertToThread',
      'Thread:get',
      'toString',
      'file:registerSelection',
      'network:lost',
    ]) {
      await expect(call('invoke', channel)).rejects.toThrow(channel);
    }
    // The refused names must not have reached the transport at all, so the first call stays the
    // only one.
    expect(invoke.mock.calls).toEqual([['temporary-chat:convertToThread', 1]]);
    // Here the channels are asked for through the wrong method, or, as with `pty:data:`, without
    // the part that follows the prefix.
    for (const [method, channel] of [
      ['send', 'thread:get'],
      ['send', 'projectFiles:startDrag'],
      ['on', 'thread:get'],
      ['on', 'pty:data:'],
    ] as const) {
      // `send` and `on` throw at once, unlike `invoke`, which rejects, so the call has to be
      // wrapped in a function.
      expect(() => call(method, channel), channel).toThrow(channel);
    }
  });

  it('hands events on until the subscription ends', () => {
    const seen: unknown[] = [];
    const end = api.on('pty:data:one', (output) => void seen.push(output));
    listeners.get('pty:data:one')?.('text');
    end();
    expect([seen, listeners.size]).toEqual([['text'], 0]);
  });

  it("fails with a probe's own sentence, and reads the answer of no other channel that way", async () => {
    // Both calls below get this same answer, so only the channel can make the difference between
    // an error and a plain result.
    invoke.mockResolvedValue({ vantleProbeError: 'No route to the machine.' });
    await expect(call('invoke', 'vantle:probe')).rejects.toThrow(new Error('No route to the machine.'));
    expect(await call('invoke', 'vantle:selectThread')).toEqual({ vantleProbeError: 'No route to the machine.' });
  });

  it('registers files by path, or by content when they have none', async () => {
    const scope = { kind: 'project', projectId: 'p', threadId: 't' } as const;
    const onDisk = new File(['a'], 'a.txt');
    paths.set(onDisk, '/tmp/a.txt');
    // Holds for one call. The next registration gets null again, which the bridge turns into the
    // empty string.
    invoke.mockResolvedValueOnce('/kept/a.txt');
    expect(await api.registerFileSelection(onDisk, scope)).toBe('/kept/a.txt');
    expect(await api.registerFileSelection(onDisk)).toBe('');
    const inMemory = new File(['abc'], 'b.png');
    // With neither path nor scope the bridge returns before it asks, which is why four
    // registrations leave three calls below.
    expect(await api.registerFileSelection(inMemory)).toBe('');
    await api.registerFileSelection(inMemory, scope);
    expect(invoke.mock.calls).toEqual([
      ['file:registerSelection', '/tmp/a.txt', scope],
      ['file:registerSelection', '/tmp/a.txt', undefined],
      ['file:registerSelection', { filename: 'b.png', bytes: new TextEncoder().encode('abc') }, scope],
    ]);
    await expect(api.registerFileSelection(new File([], 'c'), scope)).rejects.toThrow(
      new TypeError('Dropped attachment is empty'),
    );
    // One byte over the limit. Its content can't be read without a different error, so the
    // expected message proves that the size is checked first.
    const large = { name: 'd', size: 32 * 1024 * 1024 + 1, arrayBuffer: () => Promise.reject(new Error('was read')) };
    await expect(api.registerFileSelection(large, scope)).rejects.toThrow(
      'Dropped browser attachment must be at most 32 MB',
    );
  });

  it('reads files, starts drags and bounds what the spellchecker is asked', async () => {
    await expect(api.readFile('/etc/passwd')).rejects.toThrow('Could not read the requested file');
    api.startFileDrag('p', ['a']);
    expect(send).toHaveBeenCalledWith('projectFiles:startDrag', 'p', ['a'], undefined, undefined);
    // This spellchecker objects to every word, so each `false` below comes from the bridge's own
    // bounds: 128 characters are passed on, 129 and none are not.
    const { spellcheck } = createPageApi(transport, {
      isMisspelled: () => true,
      suggestions: () => ['1', '2', '3', '4', '5', '6'],
    });
    expect(['a'.repeat(128), 'a'.repeat(129), ''].map((word) => spellcheck.isMisspelled(word))).toEqual([
      true,
      false,
      false,
    ]);
    expect(spellcheck.suggestions('teh')).toHaveLength(5);
  });

  it('reports connectivity and ignores a failure to do so', () => {
    // A rejection that nobody handles would make the test run fail, so this also covers the catch
    // in `relayConnectivity`.
    invoke.mockRejectedValue(new Error('no handler'));
    const page = new EventTarget();
    relayConnectivity(transport, page);
    page.dispatchEvent(new Event('offline'));
    page.dispatchEvent(new Event('online'));
    expect(invoke.mock.calls).toEqual([['network:lost'], ['network:restored']]);
  });

  // The rows cover a percent-encoded home, a traffic light whose `present` is no boolean, and one
  // whose side and offset are unusable and become null and 0. `staging` is expected to read as
  // `production`, and a row without a home expects the empty string.
  it.each([
    [
      'linux',
      ['--tdl-build-environment=dev', '--tdl-home=%2Fhome%2Fj%C3%BCrgen'],
      { present: false, side: null, offset: 0 },
      'dev',
      '/home/jürgen',
    ],
    [
      'darwin',
      ['--tdl-build-environment=staging', '--tdl-traffic-light={"present":"yes"}'],
      { present: true, side: 'left', offset: 80 },
      'production',
    ],
    [
      'linux',
      [`--tdl-traffic-light=${encodeURIComponent('{"present":true,"side":"top","offset":"1"}')}`],
      { present: true, side: null, offset: 0 },
      'production',
    ],
  ])('reads the switches of a window on %s: %s', (platform, switches, trafficLight, buildEnvironment, home = '') => {
    const { windowInfo } = createPageApi({ ...transport, platform, arguments: switches });
    expect(windowInfo).toEqual({ platform, home, trafficLight, buildEnvironment });
  });
});
