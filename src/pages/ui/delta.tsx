export function Delta({ added, removed }: { added: number; removed: number }) {
  return (
    <span className="delta">
      {added ? <ins>+{added}</ins> : <i />}
      {removed ? <del>−{removed}</del> : <i />}
    </span>
  );
}
