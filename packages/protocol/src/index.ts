export type * from '#contracts/protocol';
export { describeEngine, type EngineConfig, engineBase, engineConfig, engineHeaders } from './engine.ts';
