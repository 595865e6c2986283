/*
 * Sets up the console's shared session, with the identity request and the login reply both reduced
 * to a person or null by one helper.
 */
import { consoleSession, type Person, type Reply, request } from '#kit';

const personIn = ({ ok, data }: Reply<Person>) => (ok ? data : null);

export const session = consoleSession({
  who: async () => personIn(await request<Person>('/api/me')),
  signIn: {
    title: '登录泵房值守台',
    text: '会话保持 12 小时，页面不保存密码。',
    fields: [
      { name: 'account', label: '账号', required: '请输入账号', autocomplete: 'username', wide: true },
      {
        name: 'password',
        label: '密码',
        kind: 'password',
        required: '请输入密码',
        autocomplete: 'current-password',
        wide: true,
      },
    ],
    async send(values) {
      const reply = await request<Person>('/api/login', { body: values });
      // A refused login gives null, so the whole reply goes back in its place.
      return personIn(reply) ?? reply;
    },
  },
  signOut: () => request('/api/logout', { method: 'POST' }),
});
