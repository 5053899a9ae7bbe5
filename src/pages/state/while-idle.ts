/** Does the work while the reader has no need of the page. */
export async function whileIdle(work: () => unknown): Promise<void> {
  await new Promise((resolve) => requestIdleCallback(resolve));
  await work();
}
