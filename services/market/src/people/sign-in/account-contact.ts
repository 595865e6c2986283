import { cutPoints, installPath, isRecord, parseJson, readJson, textOf } from '#common';
import type { AccountContact } from '#contracts/market-people';

/**
 * Whom to ask for a new password: what `MARKET_ACCOUNT_CONTACT` says, else `config/account-contact.json`. An operator
 * shows nobody by naming a contact without name, phone and e-mail.
 */
export function accountContact(): AccountContact | null {
  const contact =
    contactFrom(parseJson(process.env.MARKET_ACCOUNT_CONTACT ?? '')) ??
    contactFrom(readJson<unknown>(installPath('config', 'account-contact.json'), null));
  return contact && (contact.name || contact.phone || contact.email) ? contact : null;
}

function contactFrom(found: unknown): AccountContact | null {
  if (!isRecord(found)) return null;
  const field = (name: keyof AccountContact, most: number) => cutPoints(textOf(found[name]), most);
  return { name: field('name', 40), phone: field('phone', 40), email: field('email', 120), note: field('note', 200) };
}
