/** The server on the device refuses a client of another version. */
export const SCRCPY_VERSION = '4.1';
