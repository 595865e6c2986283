export { MARKET_COOKIES, targetAt, withoutCookies } from './hop.ts';
export { type PageServerOptions, startPageServer } from './server.ts';
