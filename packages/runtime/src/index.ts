export * from './services-config.ts';
export * from './turn/ask.ts';
export * from './turn/options.ts';
export * from './turn/running.ts';
