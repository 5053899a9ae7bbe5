import { startTransition, useEffect, useMemo, useState } from 'react';
import { useWorkspace } from '../state/workspace.ts';
import { fittedTo, type Piece } from './pieces.ts';

/** Everything else would wait for the colours of a longer text. */
const MOST_COLOURED = 150_000;

/** The whole text at once, and its colours a moment later. A text that grows keeps those it has. */
export function usePieces(text: string, language: string): readonly Piece[] {
  const { highlighter } = useWorkspace();
  const [answered, setAnswered] = useState<readonly Piece[]>([]);
  const kept = useMemo(() => highlighter.kept({ text, language }), [highlighter, text, language]);
  useEffect(() => {
    if (kept || !text || !language || text.length > MOST_COLOURED) return;
    return highlighter.ask({ text, language }, (pieces) => startTransition(() => setAnswered(pieces)));
  }, [highlighter, kept, text, language]);
  return useMemo(() => kept ?? fittedTo(text, answered), [kept, text, answered]);
}
