/** A path as somebody pastes it: file managers and shells put it into quotes. */
export function normalizePastedPath(raw: string): { normalized: string; wasNormalized: boolean } {
  const trimmed = raw.trim();
  const inside = /^(["'])(.*)\1$/s.exec(trimmed)?.[2]?.trim();
  const normalized = inside || trimmed;
  return { normalized, wasNormalized: normalized !== raw };
}
