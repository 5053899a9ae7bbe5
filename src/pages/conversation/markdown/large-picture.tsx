import { Dialog } from '@base-ui/react/dialog';

interface Props {
  url: string;
  name: string;
  /** It has no size of its own, and fills the window. */
  isDrawing?: boolean;
  open: boolean;
  onOpenChange: (open: boolean) => void;
}

/** In front of everything; a click closes it. */
export function LargePicture({ url, name, isDrawing = false, open, onOpenChange }: Props) {
  return (
    <Dialog.Root open={open} onOpenChange={onOpenChange}>
      <Dialog.Portal>
        <Dialog.Backdrop className="backdrop" />
        <Dialog.Popup className={isDrawing ? 'large-picture drawn' : 'large-picture'} aria-label={name}>
          <Dialog.Close aria-label="Close">
            <img src={url} alt={name} decoding="async" />
          </Dialog.Close>
        </Dialog.Popup>
      </Dialog.Portal>
    </Dialog.Root>
  );
}
