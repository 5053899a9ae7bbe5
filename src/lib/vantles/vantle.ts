/** The machine that the app itself runs on. */
export const LOCAL_VANTLE_ID = 'local';

export function isRemoteVantleId(id: unknown): id is string {
  return typeof id === 'string' && id !== '' && id !== LOCAL_VANTLE_ID;
}
