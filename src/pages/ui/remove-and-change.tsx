/** The two things that every entry of a list in the settings offers. */
export function RemoveAndChange({
  name,
  onRemove,
  onChange,
}: {
  name: string;
  onRemove: () => void;
  onChange: () => void;
}) {
  return (
    <>
      <button type="button" className="quiet" aria-label={`Remove ${name}`} onClick={onRemove}>
        Remove
      </button>
      <button type="button" className="plain" aria-label={`Change ${name}`} onClick={onChange}>
        Change
      </button>
    </>
  );
}
