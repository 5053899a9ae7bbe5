/*
 * One share, worked out from `received` and `total`, feeds the bar, its spoken label and the
 * figure beside it, so the three agree.
 */
import { percent } from './amounts.ts';
import { Scale } from './scale.tsx';

/** How far a download has come, and the button that stops it. */
export function DownloadScale({
  of,
  received,
  total,
  onStop,
}: {
  of: string;
  received: number;
  total: number;
  onStop: () => void;
}) {
  // Without the test a `total` of 0 would give NaN.
  const share = total === 0 ? 0 : received / total;
  return (
    <span className="do">
      <span className="limit">
        <Scale value={share} ticks={20} label={`${percent(share)} downloaded`} />
        <b>{percent(share)}</b>
      </span>
      <button type="button" className="quiet" aria-label={`Stop: ${of}`} onClick={onStop}>
        Stop
      </button>
    </span>
  );
}
