// Makes the picture in the README: `node test/pages/take-picture.ts`.
import { join } from 'node:path';
import { PageHost } from './open-pages.ts';

await using host = await PageHost.start();
const page = await host.open({ scenario: 'busy', theme: 'light', width: 1280, height: 800 });
await page.getByRole('navigation', { name: 'Threads' }).getByRole('button', { name: 'Stop sending accepted' }).click();
await page.getByRole('tab', { name: 'Changes' }).waitFor();
await page.waitForLoadState('networkidle');
await page.getByText('Claude Code, 5 hours').waitFor();
await page.screenshot({ path: join(import.meta.dirname, '../../docs/window.png') });
