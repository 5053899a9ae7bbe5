/** The keychain is there, but its key cannot be had: it is locked and stays so. What was encrypted with it is unharmed. */
export class KeychainClosedError extends Error {
  override readonly name = 'KeychainClosedError';
}
