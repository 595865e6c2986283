import { type Call, type PathValues, requestOf } from '#contracts/call';
import { $ } from '../client/index.ts';
import { askRaw, type RawReply } from '../data/raw.ts';
import { dataKey } from '../data/station/data-key.ts';

const SHOWN = 12;

/** An answer in the form of both services that know capabilities. */
interface Told<Given> extends RawReply {
  json: { code?: number; message?: string; data?: Given } | undefined;
}

/** Asks with the user's own key, where there is one; else the gateway adds the client's. */
export function api<Given>(
  call: Call<unknown, Given>,
  values: PathValues = {},
  sent: unknown = null,
): Promise<Told<Given>> {
  const key = ($<HTMLInputElement>('key').value || dataKey.read()).trim();
  const headers = {
    accept: 'application/json',
    'content-type': 'application/json',
    ...(key && { 'x-data-api-key': key }),
  };
  const { address, method, body } = requestOf(call, values, sent);
  return askRaw(address, { method, headers, body: JSON.stringify(body) });
}

/** A key that is entered is kept for the next visit, and for this page inside the frame, where its field is hidden. */
export function bindKeyInput(changed: () => void): void {
  const field = $<HTMLInputElement>('key');
  const hint = () => {
    const kept = dataKey.read();
    if (kept) field.placeholder = `已保存（${kept.slice(0, SHOWN)}…），重新输入可替换`;
  };
  field.addEventListener('change', () => {
    const key = field.value.trim();
    if (!key) return;
    dataKey.keep(key);
    field.value = '';
    hint();
    changed();
  });
  hint();
}
