export { type PageServerOptions, startPageServer } from './server.ts';
