/*
 * Turns the steps of an account's life, from registering to signing out, into calls on the
 * market's interface. The functions add the path and the body and hand back whatever `request`
 * gives; none of them looks at the status, so the caller has to tell a refusal from an answer.
 */
import type { DeliveryFields } from '#contracts/market-apps';
import type { PublicUser } from '#contracts/market-people';
import { request } from '#kit';

const API = '/market/api/v1';

/** An app that the signed-in account may use. */
export interface GrantedApp extends DeliveryFields {
  appId: string;
  name: string;
  description: string;
}

export interface Contact {
  name?: string;
  phone?: string;
  email?: string;
  note?: string;
}

export interface MyApps {
  user: PublicUser;
  apps: GrantedApp[];
}

export const loadMyApps = () => request(`${API}/users/apps`);
export const signIn = (identifier: string, password: string) =>
  request(`${API}/users/login`, { body: { identifier, password } });
/**
 * `confirm` is filled in from the password itself, so a typing slip has to be caught before this
 * call.
 */
export const register = (person: { email: string; name: string; password: string }) =>
  request(`${API}/users/register`, { body: { ...person, confirm: person.password } });
export const changePassword = (body: { oldPassword: string; newPassword: string }) =>
  request(`${API}/auth/password`, { body });
export const signOut = () => request(`${API}/users/logout`, { method: 'POST' });
export const loadContact = () => request(`${API}/users/account-contact`);
export const issueCode = () => request(`${API}/sso/code`, { method: 'POST' });
