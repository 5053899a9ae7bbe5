/*
 * Proves that a package was signed by the key its header was read for. It finds that key's proof,
 * compares the signed id with the key's own, and then verifies the signature over the header data
 * and the archive. A missing part, a mismatch and a failed signature all end in the same error.
 */
import { createPublicKey, createVerify } from 'node:crypto';
import { type CrxFileHeader, ECDSA_PROOFS, RSA_PROOFS } from './crx-header.ts';
import { deriveExtensionId, extensionIdText } from './extension-key.ts';
import { fieldsOf, firstBytesOf } from './protobuf.ts';

/**
 * The closing zero byte belongs to the signed bytes.
 */
const SIGNATURE_CONTEXT = Buffer.from('CRX3 SignedData\0');
const SIGNED_HEADER_DATA = 10_000;
const PUBLIC_KEY = 1;
const SIGNATURE = 2;
/** In the signed data: the bytes that the id is written from. */
const ID_BYTES = 1;
const UNPROVEN = 'The package is damaged, or was changed after its publisher signed it';

/** Throws unless the header's key has signed this very archive, under the id that is drawn from the key. */
export function verifyCrxProof({ publicKey, id, header }: CrxFileHeader, archive: Buffer): void {
  const fields = fieldsOf(header);
  const signedData = firstBytesOf(fields, SIGNED_HEADER_DATA);
  const proofs = fields
    .filter(({ number, bytes }) => bytes && (number === RSA_PROOFS || number === ECDSA_PROOFS))
    .map(({ bytes = Buffer.alloc(0) }) => fieldsOf(bytes));
  // The signature must come from the proof of this very key; one beside another key doesn't count.
  const proof = publicKey && proofs.find((each) => firstBytesOf(each, PUBLIC_KEY)?.equals(publicKey));
  const signature = proof && firstBytesOf(proof, SIGNATURE);
  const signedId = signedData && firstBytesOf(fieldsOf(signedData), ID_BYTES);
  // The id in the signed data, the id in the header and the id drawn from the key must all agree.
  if (!publicKey || !signature || !signedId || extensionIdText(signedId) !== id || id !== deriveExtensionId(publicKey))
    throw new Error(UNPROVEN);
  const length = Buffer.alloc(4);
  length.writeUInt32LE(signedData.length);
  // The order is that of the signed bytes. The length goes in as four little-endian bytes, so 18
  // becomes 12 00 00 00 in hex.
  const verifier = createVerify('sha256').update(SIGNATURE_CONTEXT).update(length).update(signedData).update(archive);
  if (!isSigned(verifier, publicKey, signature)) throw new Error(UNPROVEN);
}

function isSigned(verifier: ReturnType<typeof createVerify>, publicKey: Buffer, signature: Buffer): boolean {
  // Crypto throws for a key it can't read; that counts as unsigned, so the caller gives its usual
  // sentence.
  try {
    return verifier.verify(createPublicKey({ key: publicKey, format: 'der', type: 'spki' }), signature);
  } catch {
    return false;
  }
}
