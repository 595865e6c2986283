export type * from '#contracts/protocol';
export * from './engine.ts';
