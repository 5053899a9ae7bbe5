import type { Page } from 'playwright-core';

/** A text that is also read aloud stands in the page twice; whoever looks for it finds the one that can be seen. */
export function findSeenText(page: Page): void {
  const find = page.getByText.bind(page);
  page.getByText = (...text) => find(...text).and(page.locator(':not(.spoken, .spoken *)'));
}
