/*
 * Builds the 403 pages for people who are signed in but lack the right to approve data assets or
 * to use the release desk. The exported functions differ just in their three texts; a shared
 * builder sets the headers and puts the escaped texts into one fixed HTML page.
 */
import { escapeHtml } from '#common';
import { answer } from '#server';

interface Texts {
  title: string;
  lead: string;
  tip: string;
}

/** What somebody reads who is signed in and may not decide about data. */
export function dataForbidden() {
  return forbiddenPage({
    title: '没有数据资产审批权限',
    lead: '当前账号没有数据资产审批权限，请联系管理员在应用市场「使用者与授权」里分配。',
    tip: '分配后重新打开本页即可。',
  });
}

export function releaseForbidden() {
  return forbiddenPage({
    title: '没有发布台权限',
    lead: '当前账号已登录，但还没有「发布台」权限。',
    tip: '请联系管理员（运维 / 管理员）在应用市场控制台「使用者与授权」里分配发布台权限。',
  });
}

function forbiddenPage(texts: Texts) {
  // `no-store` matters because the page depends on the account's rights at that moment: once the
  // right is granted, reopening the address must ask again.
  const headers = {
    'content-type': 'text/html; charset=utf-8',
    'cache-control': 'no-store',
    'x-content-type-options': 'nosniff',
  };
  return answer({ status: 403, headers, body: serviceForbiddenHtml(texts) });
}

function serviceForbiddenHtml({ title, lead, tip }: Texts): string {
  // Order carries the mapping here: title, lead and tip become heading, why and hint.
  const [heading, why, hint] = [title, lead, tip].map(escapeHtml);
  return `<!doctype html>
<html lang="zh-CN">
  <head>
    <meta charset="utf-8">
    <meta name="viewport" content="width=device-width">
    <title>${heading}</title>
    <link rel="icon" href="/market/assets/icon-tile.png">
    <link rel="stylesheet" href="/market/assets/css/tokens.css">
    <link rel="stylesheet" href="/market/assets/css/base.css">
    <link rel="stylesheet" href="/market/assets/css/entry.css">
  </head>
  <body class="entry">
    <main class="entry-card">
      <h1>${heading}</h1>
      <p>${why}</p>
      <p class="hint">${hint}</p>
      <a href="/market/user/">返回应用中心</a>
    </main>
  </body>
</html>
`;
}
