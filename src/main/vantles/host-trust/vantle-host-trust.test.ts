/*
 * Runs SSH commands against a second machine and plays the user who is asked about its key. A
 * command turns to VantleHostTrust, which sends the question to the main page over one channel and
 * takes the answer over another; the tests read the first and call the second. The windows are new
 * for each test, while the machine, its known keys and the list of hosts carry over, which is why
 * several tests begin by forgetting the key. The last test reads the client's output without any
 * connection.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { SecondMachine } from '../../../../test/support/second-machine.ts';
import { FakeShell, type FakeWindow } from '../../../shell/fake.ts';
import { TrustedIpcMain } from '../../ipc/trusted-ipc-main.ts';
import { TestVantles } from '../ssh/test-vantle.ts';
import { VantleSsh } from '../ssh/vantle-ssh.ts';
import { readHostTrustOutput } from './host-trust-messages.ts';
import { VantleHostTrust } from './vantle-host-trust.ts';

let machine: SecondMachine;
let vantles: TestVantles;
let shell: FakeShell;
let window: FakeWindow;
let other: FakeWindow;
let trust: VantleHostTrust;

beforeAll(async () => {
  machine = await SecondMachine.start(mkdtempSync(join(tmpdir(), 'machine-')));
  vantles = new TestVantles(machine);
  vantles.add('far');
}, 60_000);

afterAll(() => machine.stop());

beforeEach(async () => {
  shell = new FakeShell();
  await shell.app.start();
  window = shell.windows.create({ url: 'file:///app/pages/index.html', width: 800, height: 600 });
  other = shell.windows.create({ url: 'file:///app/pages/index.html', width: 800, height: 600 });
  trust = new VantleHostTrust({ processes: shell.utilityProcess, mainPage: () => window.contents });
  // The sender check does nothing here, so both windows get past it, and the answer of the wrong
  // one must be told apart later.
  trust.registerVantleHostTrustIpc(new TrustedIpcMain(shell.ipc, { assertTrustedSender: () => undefined }));
});

const received = (channel: string) =>
  window.contents.received.filter((event) => event.channel === channel).map(({ args }) => args[0]);

async function question(): Promise<{ requestId: string; prompt: string }> {
  // Waits for exactly one event, so a test must empty the list before it can wait for the next
  // question. The long limit leaves the SSH client time to connect.
  await vi.waitFor(() => expect(received('vantle:hostTrust:request')).toHaveLength(1), { timeout: 20_000 });
  return received('vantle:hostTrust:request')[0] as { requestId: string; prompt: string };
}

test('A new host is asked about once; its key is remembered only when the user says so', async () => {
  const refused = new VantleSsh(vantles, { trust }).execute('far', 'echo in');
  // Keeps the rejection from counting as unhandled while the test waits for other things; the
  // promise still rejects below.
  refused.catch(() => undefined);
  const first = await question();
  expect(first.prompt).toMatch(/^The authenticity of host .*SHA256:/s);
  // Another window's answer is none.
  await other.contents.page.invoke('vantle:hostTrust:respond', first.requestId, true);
  // Had the yes from the other window counted, this no would come too late and the command would
  // succeed.
  await window.contents.page.invoke('vantle:hostTrust:respond', first.requestId, false);
  await expect(refused).rejects.toThrow('The SSH host fingerprint was not accepted.');
  expect(received('vantle:hostTrust:closed')).toEqual([first.requestId]);
  expect(await machine.knownHosts()).toBe('');

  window.contents.received.length = 0;
  const ssh = new VantleSsh(vantles, { trust });
  // Both commands meet the unknown host together and share the one question, which is counted
  // below.
  const answers = Promise.all([ssh.execute('far', 'echo in'), ssh.execute('far', 'echo again')]);
  await window.contents.page.invoke('vantle:hostTrust:respond', (await question()).requestId, true);
  expect(await answers).toEqual(['in\n', 'again\n']);
  expect(received('vantle:hostTrust:request')).toHaveLength(1);
  expect(await machine.knownHosts()).not.toBe('');
  await ssh.closeShared('far');

  await machine.rememberOtherHostKey();
  const launch = await ssh.prepare('far');
  await expect(trust.verifyVantleHost(launch, vantles.root)).rejects.toThrow(
    'The SSH host key changed or was revoked.',
  );
  // A number as the id is rejected as malformed, whereas the other window's well-formed answer was
  // passed over without an error.
  await expect(window.contents.page.invoke('vantle:hostTrust:respond', 1, true)).rejects.toThrow(
    'Invalid SSH host verification response.',
  );
});

// The machine stands for both hosts, as it is reached through itself. The number says how many
// questions are to come.
test.each([
  ['A host on the way to a known one is asked about, too', 1],
  ['A new host and the new one on the way to it are asked about in one go', 2],
])('%s', async (_name, questions) => {
  await machine.hideBehindItself('behind');
  if (questions === 2) await machine.forgetHostKey();
  vantles.add('behind', { host: 'behind', port: machine.innerPort });
  // The spy still calls the real method, and shows that both questions belong to one verification.
  const verified = vi.spyOn(trust, 'verifyVantleHost');
  const ssh = new VantleSsh(vantles, { trust });
  const answer = ssh.execute('behind', 'echo in');
  for (let asked = 0; asked < questions; asked += 1) {
    await window.contents.page.invoke('vantle:hostTrust:respond', (await question()).requestId, true);
    window.contents.received.length = 0;
  }
  expect(await answer).toBe('in\n');
  expect(verified).toHaveBeenCalledOnce();
  await ssh.closeAllShared();
});

test('A host that was too slow to be asked about is asked about again', async () => {
  await machine.forgetHostKey();
  vantles.add('slow');
  let asked = 0;
  // The first verification ends without having asked, so the host is still unknown; the second
  // goes through to the real one.
  const impatient = {
    verifyVantleHost: async (...launch: Parameters<VantleHostTrust['verifyVantleHost']>) => {
      if ((asked += 1) > 1) await trust.verifyVantleHost(...launch);
    },
  };
  const ssh = new VantleSsh(vantles, { trust: impatient });
  const answer = ssh.execute('slow', 'echo in');
  await window.contents.page.invoke('vantle:hostTrust:respond', (await question()).requestId, true);
  expect(await answer).toBe('in\n');
  await ssh.closeAllShared();
});

test('A window that still loads is asked as soon as it can show the question', async () => {
  await machine.forgetHostKey();
  vantles.add('early');
  // Not started yet, so its page is still loading. The processes come from the other shell, which
  // already runs.
  const starting = new FakeShell();
  const page = starting.windows.create({ url: 'file:///app/pages/index.html', width: 800, height: 600 }).contents;
  const looked = vi.spyOn(page, 'isLoadingMainFrame');
  const early = new VantleHostTrust({ processes: shell.utilityProcess, mainPage: () => page });
  early.registerVantleHostTrustIpc(new TrustedIpcMain(starting.ipc, { assertTrustedSender: () => undefined }));
  const ssh = new VantleSsh(vantles, { trust: early });
  const answer = ssh.execute('early', 'echo in');
  // Starting only after the page was looked at makes sure that the question met a page that still
  // loads.
  await vi.waitFor(() => expect(looked).toHaveBeenCalled(), { timeout: 20_000 });
  await starting.app.start();
  await vi.waitFor(() => expect(page.received).toHaveLength(1));
  const [asked] = page.received.map(({ args }) => args[0] as { requestId: string });
  await page.page.invoke('vantle:hostTrust:respond', asked?.requestId, true);
  expect(await answer).toBe('in\n');
  await ssh.closeShared('early');
});

test('Nobody there to answer means no', async () => {
  await machine.forgetHostKey();
  vantles.add('new');
  const asked = new VantleSsh(vantles, { trust }).execute('new', 'true');
  asked.catch(() => undefined);
  await question();
  // A page that reloads can no longer answer the open question, and this counts as a no.
  window.contents.reload();
  await expect(asked).rejects.toThrow('The SSH host fingerprint was not accepted.');

  // Nobody answers in this window, so the 3,000 milliseconds run out; the message gives them as 3
  // seconds.
  const hurried = new VantleHostTrust({
    processes: shell.utilityProcess,
    mainPage: () => other.contents,
    timeoutMs: 3_000,
  });
  await expect(new VantleSsh(vantles, { trust: hurried }).execute('new', 'true')).rejects.toThrow(
    'Connection timed out after 3 seconds.',
  );
  // Without a main page there is nobody to ask, which counts as a no.
  const without = new VantleHostTrust({ processes: shell.utilityProcess, mainPage: () => null });
  await expect(new VantleSsh(vantles, { trust: without }).execute('new', 'true')).rejects.toThrow('not accepted');
  const cancelled = new VantleSsh(vantles, { trust, signal: AbortSignal.abort() });
  await expect(cancelled.execute('new', 'true')).rejects.toThrow('Connection cancelled.');
});

test('A question without a fingerprint, or beside a changed key, is never shown', () => {
  const ask = 'Are you sure you want to continue connecting (yes/no/[fingerprint])? ';
  // The banner before the question is cut off, and so is the blank behind it.
  expect(readHostTrustOutput(`banner\nThe authenticity of host 'x'\nkey is SHA256:ab\n${ask}`)).toEqual({
    type: 'prompt',
    prompt: `The authenticity of host 'x'\nkey is SHA256:ab\n${ask.trim()}`,
  });
  expect(readHostTrustOutput(ask)).toMatchObject({ message: 'OpenSSH did not provide a host fingerprint to verify.' });
  // The refusal is looked for first, so the fingerprint and the question beside it change nothing.
  expect(readHostTrustOutput(`REVOKED HOST KEY SHA256:ab ${ask}`)).toMatchObject({ type: 'error' });
  // Neither a question nor a refusal yet: the worker goes on collecting output.
  expect(readHostTrustOutput('connecting')).toBeUndefined();
});
