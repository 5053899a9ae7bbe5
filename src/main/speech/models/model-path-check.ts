/*
 * Judges in stages whether a pasted path holds a speech model that the target machine can import:
 * the path is normalized, tested for access, probed for its runtime and compared with the
 * platform. The first stage that objects ends the check with its reason, and the normalized path
 * goes back with either verdict.
 */
import { errorText } from '../../../lib/error-text.ts';
import { normalizePastedPath } from '../../../lib/search/pasted-path.ts';
import { parseModelIdentityFromPath } from '../../../lib/speech/model-identity.ts';
import { isAppleSilicon } from '../../../lib/speech/speech-runtimes.ts';
import type { SpeechModelPathCheck, SpeechPlatformTarget } from '../../../lib/types/speech.ts';
import { pathIsAccessible } from '../../base/stored-files.ts';
import { runtimeOf } from './installed-speech-models.ts';

/** Whether a model can be imported from there. Never fails and changes nothing. */
export async function checkSpeechModelPath(raw: string, target: SpeechPlatformTarget): Promise<SpeechModelPathCheck> {
  const { normalized, wasNormalized } = normalizePastedPath(raw);
  const answer = {
    normalizedPath: normalized,
    wasNormalized,
    identity: parseModelIdentityFromPath(normalized) ?? null,
  };
  // A refusal keeps the identity that was read from the path alone, since the runtime may not be
  // known yet.
  const refused = (reason: string): SpeechModelPathCheck => ({ ...answer, ok: false, reason });
  if (normalized === '') return refused('Paste the path of a model file or folder.');
  if (!(await pathIsAccessible(normalized))) return refused('The model path does not exist.');
  try {
    const runtime = await runtimeOf(normalized);
    if ((runtime === 'mlx' || runtime === 'coreml') && !isAppleSilicon(target))
      return refused('Models of this format run on Apple Silicon only.');
    // Parsed again because the runtime is known now; it stands after the spread below and so
    // replaces the first reading.
    const identity = parseModelIdentityFromPath(normalized, runtime) ?? null;
    return { ...answer, identity, runtime, ok: true, reason: 'The model can be imported.' };
  } catch (error) {
    return refused(errorText(error));
  }
}
