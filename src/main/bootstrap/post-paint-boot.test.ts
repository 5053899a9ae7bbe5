/*
 * Runs the boot queue against fakes and checks order, failures, quitting and recovery. Steps write
 * to a `done` list, so one comparison shows what ran and in which order.
 */
import { expect, it } from 'vitest';
import { FakeShell } from '../../shell/fake.ts';
import { createBootstrapState } from './boot-state.ts';
import { PostPaintBoot } from './post-paint-boot.ts';

const recovered = async (): Promise<void> => {};

it('starts services in their order, without the ones that fail, and none once the app quits', async () => {
  const done: string[] = [];
  const state = createBootstrapState();
  const shell = new FakeShell();
  await shell.app.start();
  const { contents } = shell.windows.create({ url: 'file:///app/index.html', width: 800, height: 600 });
  contents.page.on('app:featuresReady', () => done.push('told'));
  const boot = new PostPaintBoot({ state, windows: shell.windows });
  // Added first but expected last: the order comes from the phases, not from the calls to `add`.
  boot.add('upkeep', 'sweep', () => done.push('sweep'));
  boot.add('services', 'broken', () => Promise.reject(new Error('no microphone')));
  boot.add('services', 'search', () => done.push(`search, ${state.featuresReady}`));
  boot.add('foundations', 'vault', async () => done.push('vault'));
  await Promise.all([boot.run(recovered), boot.ready]);
  // `search` still sees `featuresReady` as false, since `run` sets it after the services. The
  // broken step leaves no entry, just the failure flag.
  expect([done, state.featuresReady, state.startupServicesFailed]).toEqual([
    ['vault', 'search, false', 'told', 'sweep'],
    true,
    true,
  ]);

  const quitting = new PostPaintBoot({ state: { ...state, quitCleanupStarted: true }, windows: { all: () => [] } });
  quitting.add('services', 'late', () => done.push('late'));
  await quitting.run(recovered);
  expect(done).toHaveLength(4);
});

it('waits until a lost page is mended', async () => {
  const done: string[] = [];
  const mended = Promise.withResolvers<void>();
  const state = { ...createBootstrapState(), startupRecovery: true };
  const boot = new PostPaintBoot({ state, windows: { all: () => [] } });
  boot.add('services', 'search', () => done.push('search'));
  const running = boot.run(() => mended.promise);
  // The flag has to fall before the promise resolves. `run` reads it right after that wait, and
  // with the flag still set it would skip the phase and leave `done` empty.
  state.startupRecovery = false;
  mended.resolve();
  await running;
  expect(done).toEqual(['search']);
});
