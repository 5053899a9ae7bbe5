import type { DocumentAnnotation, DocumentAnnotationInput } from '../../../lib/types/planning/document.ts';

export function openAnnotation<Section extends string>(
  input: DocumentAnnotationInput<Section>,
  id: string,
  createdAt: number,
): DocumentAnnotation<Section> {
  return { ...input, id, status: 'open', createdAt };
}

/** The list with another text for one of its annotations; undefined when it has none of this id. */
export function withAnnotationBody<Annotation extends DocumentAnnotation>(
  annotations: readonly Annotation[],
  id: string,
  body: string,
): Annotation[] | undefined {
  return replaced(annotations, id, (annotation) => ({ ...annotation, body }));
}

/** The list with one of its annotations resolved, as it was when that was resolved already; undefined when it has none of this id. */
export function withAnnotationResolved<Annotation extends DocumentAnnotation>(
  annotations: Annotation[],
  id: string,
  resolvedAt: number,
): Annotation[] | undefined {
  if (annotations.some((annotation) => annotation.id === id && annotation.status === 'resolved')) return annotations;
  return replaced(annotations, id, (annotation) => ({ ...annotation, status: 'resolved', resolvedAt }));
}

export function withAllResolved<Annotation extends DocumentAnnotation>(
  annotations: readonly Annotation[],
  resolvedAt: number,
): Annotation[] {
  return annotations.map((each) => (each.status === 'open' ? { ...each, status: 'resolved', resolvedAt } : each));
}

function replaced<Annotation extends DocumentAnnotation>(
  annotations: readonly Annotation[],
  id: string,
  change: (annotation: Annotation) => Annotation,
): Annotation[] | undefined {
  if (!annotations.some((annotation) => annotation.id === id)) return undefined;
  return annotations.map((annotation) => (annotation.id === id ? change(annotation) : annotation));
}

/** For whoever writes what comes after a document: all that its user still had to say of it when they let it pass. */
export function partingRemarks({
  annotations,
  decisionComments = [],
}: {
  annotations: readonly DocumentAnnotation[];
  decisionComments?: readonly { action: string; body: string }[];
}): string {
  const notes = decisionComments.map(({ action, body }) => `- ${action}: ${body}`);
  return [
    `Open annotations:\n${formatOpenAnnotations(annotations)}`,
    ...(notes.length > 0 ? [`Finalize notes:\n${notes.join('\n')}`] : []),
  ].join('\n\n');
}

/** For a prompt: what the user still wants to see answered. */
export function formatOpenAnnotations(annotations: readonly DocumentAnnotation[]): string {
  const open = annotations.filter(({ status }) => status === 'open');
  if (open.length === 0) return 'None.';
  return open
    .map(({ section, quote, body }) => `- ${section}${quote ? ` (on "${quote.replace(/\s+/g, ' ')}")` : ''}: ${body}`)
    .join('\n');
}
