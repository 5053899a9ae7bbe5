/** What happened to a file: a letter for the eye, a word for the ear. */
export const KindLetter = ({ letter, label }: { letter: string; label: string }) => (
  <span className="kind" role="img" aria-label={label} title={label}>
    {letter}
  </span>
);
