/** An extension without a picture has its first letter: the puzzle piece stands for all of them. */
export function ExtensionIcon({ address, name }: { address: string | null; name: string }) {
  return address ? (
    <img className="extension-icon" src={address} alt="" draggable={false} />
  ) : (
    <span className="extension-icon letter" aria-hidden>
      {name.slice(0, 1).toUpperCase()}
    </span>
  );
}
