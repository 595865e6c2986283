/*
 * Wires up the page on which a developer tries the endpoints. `caller` gets the list, the samples
 * and `send`; choosing an entry fills the fields that `send` reads again when the call is made.
 * The health check is separate and has its own button, but writes to the page's answer field.
 */
import '../client/page.ts';
import { html } from 'lit';
import { whileBusy } from '#kit';
import { type CallResult, caller } from '../cards/caller.ts';
import { askAtField } from '../cards/plane.ts';
import { $ } from '../client/index.ts';
import { askRaw } from '../data/raw.ts';
import { ENDPOINTS, type Endpoint } from './endpoints.ts';

askAtField();
caller<Endpoint>({
  items: () => ENDPOINTS,
  entry: ({ id, title }) => html`<b>${title}</b><code>${id}</code>`,
  sample: ({ sample }) => sample,
  chosen({ title, method, path }) {
    $('name').textContent = title;
    $('endpoint').textContent = `${method} ${path}`;
    // Each choice sets the box back to the endpoint's own method, so a change made for one doesn't
    // carry over to the next.
    $<HTMLInputElement>('asGet').checked = method === 'GET';
  },
  call: send,
});
$('check').addEventListener('click', whileBusy(checkHealth));

/** The box decides, not the list: a developer may want to see what an endpoint says to the other method. */
async function send({ path }: Endpoint, params: unknown): Promise<CallResult> {
  const { status, text, json, ms } = $<HTMLInputElement>('asGet').checked
    ? await askRaw(path + queryOf(params), { headers: credentials() })
    : await askRaw(path, {
        method: 'POST',
        headers: { 'content-type': 'application/json', ...credentials() },
        body: JSON.stringify(params),
      });
  // Status 0 means that no answer came; `text` then says why.
  if (!status) return { timing: '请求失败', tone: 'bad', answer: text };
  const answer = json === undefined ? text : JSON.stringify(json, null, 2);
  return { timing: `${status} · ${ms} ms`, tone: status < 400 ? 'ok' : 'bad', answer };
}

function queryOf(params: unknown): string {
  // `{ page: 1, pageSize: 5 }` becomes `?page=1&pageSize=5`; null or an empty object adds nothing,
  // not even the question mark.
  const query = new URLSearchParams(Object.entries(params ?? {}).map(([name, value]) => [name, String(value)]));
  return query.size ? `?${query}` : '';
}

/** Without a token the gateway knows this machine's pages by themselves. */
function credentials(): Record<string, string> {
  const token = $<HTMLInputElement>('token').value.trim();
  return token ? { authorization: `AppToken ${token}` } : {};
}

async function checkHealth(): Promise<void> {
  const { status, text, json } = await askRaw('/health');
  const up = json?.data?.status === 'up';
  $('health').className = `dot ${up ? 'on' : 'bad'}`;
  $('healthText').textContent = up ? '正常' : '异常';
  // `json` is missing for two reasons: an answer that isn't JSON, which has a status, or no answer
  // at all.
  const fault = status ? '返回的不是 JSON' : text;
  $('answer').textContent = json === undefined ? `连接失败：${fault}` : JSON.stringify(json, null, 2);
}
