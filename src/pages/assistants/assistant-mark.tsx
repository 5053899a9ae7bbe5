/*
 * Turns the colour, icon and own picture of an assistant into a mark. The picture comes later than
 * the rest: the effect asks for it, loadPicture puts it into the shared store, and the selector
 * draws the mark again.
 */
import { useEffect } from 'react';
import type { Assistant } from '../../lib/types/assistant.ts';
import { pickColorForSeed } from '../../lib/workspace/project-colors.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { LookMark, type Look } from '../ui/look-mark.tsx';
import { assistantsOf } from './assistants.ts';

type Looks = Pick<Assistant, 'name'> & { color?: string; iconType?: string; customSvg?: string };

export function lookOf({ name, color = pickColorForSeed(name), iconType, customSvg }: Looks): Look {
  return { color, ...(iconType && { iconType }), ...(customSvg && { customSvg }) };
}

export function AssistantMark({ assistant }: { assistant: Assistant }) {
  const assistants = assistantsOf(useWorkspace());
  // The key has to be built as in loadPicture. A changed icon name makes a new key, so the old
  // picture is not shown for it.
  const picture = useSelected(assistants.pictures, (pictures) => pictures.get(`${assistant.id}/${assistant.icon}`));
  useEffect(() => {
    void assistants.loadPicture(assistant);
  }, [assistants, assistant]);
  return <LookMark look={lookOf(assistant)} picture={picture} />;
}
