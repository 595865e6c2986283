export * from './manifest.ts';
export * from './sign.ts';
export * from './unpack.ts';
export * from './zip.ts';
export * from './zip-file.ts';
export * from './zip-write.ts';
