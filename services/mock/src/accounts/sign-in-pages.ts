import { escapeHtml } from '#common';
import { accountPage, type MarketSignIn } from './market-sign-in.ts';

interface Page {
  title: string;
  colour?: string;
  text: string;
  /** Shown when it has an address. */
  link?: { label: string; address: string };
}

/**
 * The page on which a sign-in ends when it failed, or when there is no frame page to go `back` to. `callback` is this
 * gateway's own.
 */
export function signInPage(result: MarketSignIn, callback: string, back: string): string {
  if (result.ok) {
    return render({ title: '登录成功', colour: '#007d73', text: `已登录：${result.name}，请回到Tarnello。` });
  }
  return render({
    title: '登录失败',
    colour: '#c0392b',
    text: `登录未完成：${result.message}`,
    // the market would only send the same account again
    link: result.kept
      ? { label: '返回Tarnello', address: back }
      : { label: '重新登录', address: accountPage(callback) },
  });
}

/** A registration is an application: nobody is signed in yet, and nothing has failed. */
export function registeredPage(back: string): string {
  const approval = '管理员审批通过后，即可用这个账号登录Tarnello。';
  const title = '注册申请已提交';
  if (!back) {
    return render({
      title,
      text: `${approval}可以关闭本页，回到Tarnello 客户端；管理员审批通过后再点「去登录」。`,
    });
  }
  const address = new URL(back);
  address.searchParams.set('registered', '1');
  return render({ title, text: approval, link: { label: '返回Tarnello', address: address.href } });
}

function render({ title, colour = '#1f2933', text, link }: Page): string {
  const action = link?.address ? `<p><a href="${escapeHtml(link.address)}">${escapeHtml(link.label)}</a></p>` : '';
  return `<!doctype html>
<html lang="zh-CN">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${escapeHtml(title)}</title>
<style>
  body { margin: 20vh auto; max-width: 480px; padding: 0 24px; color: #1f2933; font: 15px/1.7 system-ui, sans-serif }
  h1 { color: ${colour}; font-size: 22px }
  a { color: #007d73 }
</style>
<h1>${escapeHtml(title)}</h1>
<p>${escapeHtml(text)}</p>
${action}
</html>
`;
}
