export {
  generateKeyPair,
  loadPrivateKey,
  loadPublicKey,
  loadPublicKeys,
  sha256Hex,
  signBytes,
  verifyAny,
  verifyBytes,
} from '#artifact';
