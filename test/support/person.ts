import type { Locator, Page } from 'playwright-core';

/** What a person does in the window's conversation, by the names they see. */
export async function choose(page: Page, what: string, option: string | RegExp): Promise<void> {
  await page.getByRole('combobox', { name: what }).click();
  await page.getByRole('option', { name: option }).first().click();
}

export async function say(page: Page, text: string): Promise<void> {
  await page.getByRole('textbox', { name: 'Message', exact: true }).fill(text);
  await page.keyboard.press('Enter');
}

/** The folder that the dialog answers next. Its name stands in the list before its thread is open. */
export async function openFolder(page: Page, name: string): Promise<void> {
  await page.keyboard.press('Control+o');
  await page.getByText(`Say below what you want done in ${name}.`).waitFor();
}

/** Onto the middle of the window, as a file manager does. */
export async function drop(page: Page, ...files: string[]): Promise<void> {
  const browser = await page.context().newCDPSession(page);
  const data = { items: [], files, dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await browser.send('Input.dispatchDragEvent', { type, x: 500, y: 300, data });
  await browser.detach();
}

export const conversationIn = (page: Page): Locator => page.getByRole('region', { name: 'Conversation' });

/** Answers the question on closing. The page may be gone before the click is confirmed. */
export async function confirmClosing(page: Page): Promise<void> {
  const button = page.getByRole('alertdialog').getByRole('button', { name: 'Close it' });
  await button.waitFor();
  await Promise.all([page.waitForEvent('close'), button.click().catch(() => undefined)]);
}
