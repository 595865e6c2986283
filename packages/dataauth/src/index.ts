export { KEY_KINDS } from '#contracts/dataauth';
export * from './dev.ts';
export * from './key.ts';
export * from './scope.ts';
export * from './store.ts';
export { currentEnvId, DataKeyError, resolveKey } from './verify.ts';
