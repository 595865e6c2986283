export { KEY_KINDS } from '#contracts/dataauth';
export * from './administration.ts';
export * from './dev.ts';
export * from './key.ts';
export { nodesToScopes, validateScopes } from './requested-scopes.ts';
export * from './scope.ts';
export * from './store.ts';
export * from './validity.ts';
export * from './verify.ts';
