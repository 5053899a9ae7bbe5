import type { VoiceRecordingShortcut } from '../types/app-config.ts';
import { isRecord } from '../validation.ts';

/** What a modifier key alone reports; only these can be tapped twice. */
export const MODIFIER_KEY_CODES: readonly string[] = [
  'AltLeft',
  'AltRight',
  'ControlLeft',
  'ControlRight',
  'MetaLeft',
  'MetaRight',
  'ShiftLeft',
  'ShiftRight',
];

const KEY_CODE = /^[A-Z][A-Za-z0-9]{0,31}$/;

/** Undefined for what can't start a recording: a plain letter would start one while the user writes. */
export function normalizeVoiceRecordingShortcut(value: unknown): VoiceRecordingShortcut | undefined {
  if (!isRecord(value)) return undefined;
  const { code, ctrl, meta, alt, shift, doubleTap } = value;
  if (typeof code !== 'string' || !KEY_CODE.test(code)) return undefined;
  if (typeof ctrl !== 'boolean' || typeof meta !== 'boolean' || typeof alt !== 'boolean') return undefined;
  if (typeof shift !== 'boolean' || typeof doubleTap !== 'boolean') return undefined;
  const isModifier = MODIFIER_KEY_CODES.includes(code);
  const isHeld = ctrl || meta || alt;
  const fits = doubleTap ? isModifier && !isHeld && !shift : isHeld || isModifier;
  return fits ? { code, ctrl, meta, alt, shift, doubleTap } : undefined;
}
