/*
 * Resets an account's password through a form dialog, and opens a second dialog if the server's
 * answer contains a password. That password passes from `send` to the second dialog in a local
 * variable.
 */
import { html } from 'lit';
import type { PublicUser } from '#contracts/market-people';
import { copyText, dialog, formDialog, toast } from '#kit';
import { whyNot } from '../../calls/market.ts';
import { resetPassword as reset } from '../../calls/people.ts';

/** Gives somebody who has forgotten it a new password. One that the market makes up is shown this once. */
export async function resetPassword({ id, name, username, email }: PublicUser): Promise<void> {
  const who = name || username || email;
  let made: string | undefined;
  const sent = await formDialog({
    title: '重置密码',
    subtitle: who,
    fields: [
      {
        name: 'newPassword',
        label: '新密码',
        kind: 'password',
        reveal: true,
        placeholder: '留空则自动生成',
        hint: '至少 8 位。重置后，该账号在各处的登录立即失效。',
        // Empty is allowed and leaves the choice to the market. Typed text needs 8 characters: 7
        // are refused, 8 pass.
        check: (text) => (text && text.length < 8 ? '新密码至少 8 位' : ''),
        autocomplete: 'new-password',
        wide: true,
      },
    ],
    submit: '重置密码',
    failed: '重置失败',
    async send({ newPassword }) {
      const reply = await reset(id, newPassword);
      // A refusal returns its reason to the form and leaves `made` undefined.
      if (!reply.ok) return whyNot(reply);
      made = reply.data.password;
    },
  });
  // Closing the dialog without a reset ends here, with no success message.
  if (!sent) return;
  toast('密码已重置', 'ok');
  if (made) showOnce(who, made);
}

function showOnce(who: string, password: string): void {
  const copy = ({ currentTarget }: Event) => void copyText(password, currentTarget as HTMLElement);
  dialog({
    title: '新密码',
    subtitle: who,
    content: () => html`
      <p class="row"><code class="grow secret">${password}</code><button type="button" @click=${copy}>复制</button></p>
      <p class="hint">只显示这一次，请现在转告本人，并请其登录后改掉。</p>`,
  });
}
