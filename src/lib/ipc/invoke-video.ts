import { channel } from './channel.ts';

export const invokeVideoContract = {
  'video:studio': channel(),
  'video:save': channel(),
  'video:frameStrip': channel(),
  'video:editorEnable': channel(),
  'video:importAssets': channel(),
  'video:preview': channel(),
  'video:stopEditing': channel(),
  'video:jobs': channel(),
  'video:cancel': channel(),
  'video:export': channel(),
  'video:latestExport': channel(),
  'video:waveform': channel(),
};
