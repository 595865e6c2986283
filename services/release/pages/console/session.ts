/*
 * Defines the console's session: finding out who is there, the log-in form and signing out. A
 * person with a role came through the market, and the name is then fetched from there into
 * `operator`; anyone else uses the form, which puts the typed name there. `data.ts` takes its
 * sender from this session, while the calls here use the default one of `ask`.
 */
import { html } from 'lit';
import { until } from 'lit/directives/until.js';
import { consoleAccount, ownAccount } from '#contracts/market-people';
import * as calls from '#contracts/releases';
import { consoleSession, type Person } from '#kit';
import { ask } from './ask.ts';
import { ASKING, askEnvironment } from './environment.ts';
import { operator } from './operator.ts';

/**
 * The role itself is replaced by one fixed label and left out when there is none, so its presence
 * tells who came through the market.
 */
const personIn = ({ user, role }: { user?: string | null; role?: string } = {}): Person | null =>
  user ? { name: user, ...(role ? { role: '应用市场' } : {}) } : null;

/**
 * Takes over who is signed in at the market, before which this page then stands: with an account of one's own, or as an
 * administrator at the market's console. Whoever came there with the token has no name.
 */
async function comeFromMarket(): Promise<void> {
  const user = (await ask(ownAccount)).data?.user;
  if (user) return operator.comeFromMarket(user.name || user.username || user.email, user.services.env !== 'none');
  // Asked only when there is no account of one's own. If this gives none either, the name stays
  // empty and other environments stay hidden.
  const account = (await ask(consoleAccount)).data?.account;
  operator.comeFromMarket(account?.username ?? '', Boolean(account));
}

export const session = consoleSession({
  async who() {
    const known = personIn((await ask(calls.whoAmI)).data);
    if (!known?.role) return known;
    await comeFromMarket();
    // `comeFromMarket` has to finish first, as it sets `operator.name`.
    return { ...known, name: operator.name || known.name };
  },
  signIn: {
    title: '登录客户端版本发布台',
    text: '用发布经理账号登录。会话保持在 HttpOnly Cookie 里（12 小时），前端不保存密码。',
    fields: [
      {
        name: 'username',
        label: '账号',
        value: 'admin',
        placeholder: 'admin',
        required: '请输入账号和密码',
        autocomplete: 'username',
      },
      {
        name: 'password',
        label: '密码',
        kind: 'password',
        required: '请输入账号和密码',
        autocomplete: 'current-password',
      },
      { name: 'actor', label: '操作人（写进审计，可留空）', value: operator.name, placeholder: '姓名' },
    ],
    more: () => html`<p class="hint">${until(askEnvironment('未发布'), ASKING)}</p>`,
    async send({ username, password, actor }) {
      const reply = await ask(calls.signIn, {}, { username, password });
      if (!reply.ok) return reply.message || '登录失败';
      // With the name left empty and the account `admin`, this visit has no name, so dialogs with
      // a name field still ask for it, and `admin` is stored for the next visit.
      operator.set(actor, username);
      return personIn(reply.data) ?? { name: username };
    },
  },
  signOut: () => ask(calls.signOut),
});
