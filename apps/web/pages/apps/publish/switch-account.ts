/*
 * Asks for an email and password in a dialog, signs in with them through signInPublisher, and
 * brings the session up to date before the caller hears the outcome.
 */
import { failureText, formDialog } from '#kit';
import { signInPublisher } from '../../data/apps/publishing.ts';
import { resyncSession } from './session.ts';

/** Lets another developer publish from this client. True once that one is signed in. The page keeps no password. */
export async function openLogin(): Promise<boolean> {
  const answer = await formDialog({
    title: '切换账号',
    subtitle: '正常提交会用客户端账号自动同步；只有换人时才需要在这里登录另一个开发者账号',
    fields: [
      { name: 'email', label: '邮箱', placeholder: '注册应用中心时用的邮箱', autocomplete: 'username', wide: true },
      {
        name: 'password',
        label: '密码',
        kind: 'password',
        placeholder: '只用于本次登录，页面不保存',
        autocomplete: 'off',
        wide: true,
      },
    ],
    note: () => '切换账号后回到提交表单；正常情况下用客户端账号自动同步即可，不用再输密码。',
    submit: '登录',
    busy: '正在登录…',
    check: ({ email, password }) => (email && password ? '' : '请填写邮箱和密码。'),
    async send({ email, password }, _button, form) {
      const reply = await signInPublisher(email, password);
      // Emptied whether or not the sign-in worked, so another try needs the password typed again.
      form.set({ password: '' });
      return reply.ok ? '' : failureText(reply, '登录失败', '网关不可达，稍后再试。');
    },
  });
  // Awaited, so that a caller who gets true already finds the new session; a null answer skips
  // this and gives false.
  if (answer) await resyncSession();
  return answer !== null;
}
