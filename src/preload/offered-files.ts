/**
 * Files on disk that the next drag carries out of the window. Only the main process can put them into a page, so they
 * lie in a field that nobody sees until the drag begins.
 */
export class OfferedFiles {
  readonly field = document.createElement('input');

  constructor() {
    this.field.type = 'file';
    this.field.multiple = true;
    // Whatever is pressed next is another thing to drag.
    addEventListener(
      'pointerdown',
      () => {
        this.field.value = '';
      },
      true,
    );
    addEventListener(
      'dragstart',
      ({ dataTransfer }) => {
        for (const file of this.field.files ?? []) dataTransfer?.items.add(file);
      },
      true,
    );
  }
}
