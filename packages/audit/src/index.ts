export { listRotated, type RotationOptions, rotateIfNeeded } from '#common';
export { OUTCOMES } from '#contracts/audit';
export { chainHash, verifyChain, ZERO_HASH } from './chain.ts';
export * from './log.ts';
export * from './params.ts';
