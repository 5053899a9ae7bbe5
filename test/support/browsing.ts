import type { Locator, Page } from 'playwright-core';

/** What a person does with the browser in a window. They see a page's picture only, so points count from its corner. */
export class Browsing {
  readonly address: Locator;
  readonly picture: Locator;
  readonly #page: Page;

  /** The first layer is the tab's; a pop-up lies on it. */
  constructor(page: Page, layer = 0) {
    this.#page = page;
    this.address = page.getByRole('textbox', { name: 'Address' });
    this.picture = page.locator('.view-layer > canvas').nth(layer);
  }

  /** In the open thread's dock. */
  static async open(page: Page): Promise<Browsing> {
    await page.getByRole('button', { name: 'More tabs' }).click();
    await page.getByRole('menuitem', { name: 'Browser' }).click();
    return new Browsing(page);
  }

  /** A page's row in the strip, by its title. */
  tab(title: string): Locator {
    return this.#page.getByRole('navigation', { name: 'Pages' }).getByTitle(title, { exact: true });
  }

  async go(typed: string): Promise<void> {
    await this.address.fill(typed);
    await this.address.press('Enter');
  }

  /** Waits until the page with this title has loaded and is drawn. */
  async shows(title: string): Promise<void> {
    await this.tab(title).and(this.#page.locator('[aria-current=page]')).waitFor();
    await this.#page.getByRole('button', { name: 'Reload' }).waitFor();
    await this.picture.waitFor();
  }

  async point(x: number, y: number): Promise<[number, number]> {
    const box = await this.picture.boundingBox();
    if (!box) throw new Error('No page is shown');
    return [box.x + x, box.y + y];
  }

  async click(x: number, y: number, options?: Parameters<Page['mouse']['click']>[2]): Promise<void> {
    await this.#page.mouse.click(...(await this.point(x, y)), options);
  }

  async hover(x: number, y: number): Promise<void> {
    await this.#page.mouse.move(...(await this.point(x, y)));
  }

  /** As `#rgb`, with each part rounded to 0 or f. */
  colourAt(x: number, y: number): Promise<string> {
    return this.picture.evaluate(
      (canvas: HTMLCanvasElement, at) => {
        const context = new OffscreenCanvas(1, 1).getContext('2d');
        context?.drawImage(canvas, -at.x * devicePixelRatio, -at.y * devicePixelRatio);
        const parts = [...(context?.getImageData(0, 0, 1, 1).data.subarray(0, 3) ?? [])];
        return `#${parts.map((part) => (part > 127 ? 'f' : '0')).join('')}`;
      },
      { x, y },
    );
  }
}
