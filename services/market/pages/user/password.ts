/*
 * Lets the signed-in person change their password in a dialog, which checks the input, sends it
 * and shows a refusal. A toast follows only if the dialog reports a change.
 */
import { formDialog, toast } from '#kit';
import { whyNot } from '../calls/market.ts';
import { changePassword } from '../calls/people.ts';

/** Whoever got a password from somebody else gives themselves one that nobody knows. */
export async function changeOwnPassword(): Promise<void> {
  const changed = await formDialog({
    title: '修改密码',
    fields: [
      {
        name: 'oldPassword',
        label: '原密码',
        kind: 'password',
        reveal: true,
        required: '请输入原密码',
        autocomplete: 'current-password',
        wide: true,
      },
      {
        name: 'newPassword',
        label: '新密码',
        kind: 'password',
        reveal: true,
        placeholder: '至少 8 位',
        hint: '修改后，这个账号在其他地方（包括Tarnello 客户端）要重新登录。',
        check: (text) => (text.length < 8 ? '新密码至少 8 位' : ''),
        autocomplete: 'new-password',
        wide: true,
      },
      {
        name: 'confirm',
        label: '确认新密码',
        kind: 'password',
        reveal: true,
        placeholder: '请再输入一次',
        required: '请再输入一次新密码',
        autocomplete: 'new-password',
        wide: true,
      },
    ],
    // Sits on the dialog because it needs two fields at once; the check on `newPassword` sees only
    // its own text.
    check: ({ newPassword, confirm }) => (newPassword === confirm ? '' : '两次输入的密码不一致'),
    submit: '修改密码',
    // `confirm` stays behind, as it has done its work by now. No text means success; a text is the
    // reason for the refusal.
    async send({ oldPassword, newPassword }) {
      const reply = await changePassword(oldPassword, newPassword);
      return reply.ok ? undefined : whyNot(reply, '修改失败');
    },
  });
  if (changed) toast('密码已修改', 'ok');
}
