import type { IncomingMessage } from 'node:http';
import { textOf } from '#common';
import { clearCookie, parseCookies, writeCookie } from '#identity';

/** What a route's context is, as far as it tells who asks. */
export type Asked = { req: IncomingMessage };

const DEV_COOKIE = 'qz_dev';
const USER_COOKIE = 'qz_user';

/** Seconds that an account's and a developer's session live. */
const MAX_AGE = 7 * 86_400;

export const devToken = ({ req }: Asked) => parseCookies(req).get(DEV_COOKIE) ?? '';
export const userToken = ({ req }: Asked) => parseCookies(req).get(USER_COOKIE) ?? '';
/** The desktop client has no cookies of the market; it sends the token in a header, which wins. */
export const requestUserToken = (asked: Asked) => textOf(asked.req.headers['x-davudov-token']) || userToken(asked);

/** Texts for `Set-Cookie`. */
export const devCookie = (token: string) => writeCookie(DEV_COOKIE, token, { maxAge: MAX_AGE });
export const userCookie = (token: string) => writeCookie(USER_COOKIE, token, { maxAge: MAX_AGE });
export const clearDevCookie = () => clearCookie(DEV_COOKIE);
export const clearUserCookie = () => clearCookie(USER_COOKIE);
