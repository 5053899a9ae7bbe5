import { folderOf, nameOf } from './path-names.ts';

interface Props {
  path: string;
  isShown: boolean;
  /** What there is to say of it. */
  fact?: string;
  onClick: () => void;
}

/** A file that stands in a list by its name, with its folder behind it. */
export function FileRow({ path, isShown, fact, onClick }: Props) {
  return (
    <button type="button" className="item change" aria-current={isShown || undefined} title={path} onClick={onClick}>
      <span className="name">
        {nameOf(path)}
        <span className="dir">{folderOf(path)}</span>
      </span>
      {fact && <span className="fact">{fact}</span>}
    </button>
  );
}
