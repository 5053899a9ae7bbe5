import type { Page } from 'playwright-core';
import { expect } from 'vitest';

export const threads = (page: Page) => page.getByRole('navigation', { name: 'Threads' });
export const open = (page: Page, title: string) => threads(page).getByRole('button', { name: title }).click();
export const message = (page: Page) => page.getByRole('textbox', { name: 'Message', exact: true });
/** The pages answer at once, a busy machine does not. */
export const soon = <T>(read: () => T) => expect.poll(read);
export const callsOf = (page: Page, channel: string) =>
  page.evaluate((name) => standIn.calls.filter((call) => call.channel === name).map((call) => call.args), channel);

/** A tab of the dock that shares the fifth seat. */
export async function openFifth(page: Page, name: string): Promise<void> {
  await page.getByRole('button', { name: 'More tabs' }).click();
  await page.getByRole('menuitem', { name }).click();
}
