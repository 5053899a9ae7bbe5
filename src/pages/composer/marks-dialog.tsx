/*
 * Shows a picture in a dialog and lets the pointer draw freehand marks over it. The marks live in
 * local state as flat lists of shares of the canvas size, begun on a press and lengthened on each
 * move while the pointer is captured. Every change of them draws picture and marks anew. They
 * reach the caller only on submit, so closing hands nothing over.
 */
import { Undo2 } from 'lucide-react';
import { useEffect, useRef, useState, type PointerEvent } from 'react';
import { drawMarked, readPicture, type PictureMark } from '../state/picture-marks.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { IconButton } from '../ui/icon-button.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';

interface MarksDialogProps {
  title: string;
  path: string;
  /**
   * Where the drawing starts. It is read once, when the dialog mounts; a later change of this prop
   * does not reach the state.
   */
  marks?: readonly PictureMark[] | undefined;
  confirm: string;
  onSave: (marks: readonly PictureMark[]) => void;
  onClose: () => void;
}

/** A picture to draw on. */
export function MarksDialog({ title, path, marks: before = [], confirm, onSave, onClose }: MarksDialogProps) {
  const { api } = useWorkspace();
  const { value: picture, failure } = useAnswer(path, () => readPicture(api, path)) ?? {};
  const [marks, setMarks] = useState(before);
  const canvas = useRef<HTMLCanvasElement>(null);
  // The canvas stands in the page only once the picture is there, so this must run again when the
  // picture arrives, not just when a mark changes.
  useEffect(() => {
    const drawing = canvas.current?.getContext('2d');
    if (drawing && picture) drawMarked(drawing, picture, marks);
  }, [picture, marks]);
  const begin = (event: PointerEvent<HTMLCanvasElement>): void => {
    if (event.button !== 0) return;
    // Moves keep coming here when the pointer leaves the canvas, and goOn takes the capture as its
    // sign that a mark is being drawn. Without it, nothing after the first point would count.
    event.currentTarget.setPointerCapture(event.pointerId);
    const point = pointOf(event);
    setMarks((now) => [...now, point]);
  };
  const goOn = (event: PointerEvent<HTMLCanvasElement>): void => {
    if (!event.currentTarget.hasPointerCapture(event.pointerId)) return;
    const point = pointOf(event);
    // The last mark gives way to a longer copy, x and y in turn: [0.1, 0.2] followed by [0.3, 0.4]
    // becomes [0.1, 0.2, 0.3, 0.4].
    setMarks((now) => now.with(-1, [...(now.at(-1) ?? []), ...point]));
  };
  return (
    <FormDialog
      title={title}
      confirm={confirm}
      ready={failure === undefined}
      onSubmit={async () => onSave(marks)}
      onClose={onClose}
    >
      {failure !== undefined && <StateLine mark="fail">{failure}</StateLine>}
      {picture && (
        <canvas
          ref={canvas}
          className="marked-picture"
          role="img"
          aria-label="The picture, to draw on"
          width={picture.width}
          height={picture.height}
          onPointerDown={begin}
          onPointerMove={goOn}
        />
      )}
      <div className="line">
        <span className="fact">Draw on the picture to show what you mean.</span>
        <IconButton
          label="Take the last mark away"
          icon={Undo2}
          disabled={marks.length === 0}
          onClick={() => setMarks((now) => now.slice(0, -1))}
        />
      </div>
    </FormDialog>
  );
}

/** Fine enough for the eye, and short in a draft. */
const shareOf = (place: number, size: number): number =>
  Math.round(Math.min(1, Math.max(0, place / size)) * 2_000) / 2_000;

/**
 * Measured against the size on the page, not the picture's own pixels, so a mark fits at whatever
 * scale it is shown. At 100 of 300 the share is 0.3333, which times 2000 rounds to 667 and gives
 * 0.3335. A captured pointer can be outside the canvas; its place is then held to 0 or 1.
 */
function pointOf({ nativeEvent: { offsetX, offsetY }, currentTarget }: PointerEvent<HTMLCanvasElement>): PictureMark {
  return [shareOf(offsetX, currentTarget.clientWidth), shareOf(offsetY, currentTarget.clientHeight)];
}
