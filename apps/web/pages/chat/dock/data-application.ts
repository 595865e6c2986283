import { DATA_DOMAINS } from '#contracts/data-domains';
import { actionDialog, formDialog, toast } from '#kit';
import { NO_MARKET } from '../../cards/not-set-up.ts';
import { openOutside } from '../../client/index.ts';
import { accountStatus, marketSignInUrl } from '../../data/client/accounts.ts';
import { marketRoot, serviceSettings } from '../../data/client/services.ts';
import { catalogSystems } from '../../data/station/catalog.ts';
import { requestData } from '../../data/station/data-requests.ts';

const USUAL_DAYS = 30;
const KINDS = DATA_DOMAINS.filter(({ access }) => access === 'read').map(({ title }) => ({ value: title, label: '' }));

/** Lets the user ask for more data, after a sign-in when nobody is signed in. */
export async function applyForData(sent: () => void): Promise<void> {
  const account = await accountStatus();
  if (!account.data?.currentUser) return askToSignIn();
  const rows = (await catalogSystems()).data?.rows ?? [];
  const systems = rows.map(({ code, name }) => ({ value: code, label: name || code }));
  const answer = await formDialog({
    title: '申请数据服务',
    fields: [
      {
        name: 'system',
        label: '子系统',
        kind: 'choice',
        value: systems[0]?.value,
        options: systems.length ? systems : [{ value: '', label: '（无可用子系统）' }],
      },
      {
        name: 'category',
        label: '申请哪类数据',
        placeholder: '例如：水泵振动数据 / 环控温湿度',
        suggestions: KINDS,
        hint: '可以从列表里选；别的说法审批人要先和你确认。',
      },
      { name: 'purpose', label: '用途', placeholder: '例如：做水泵监控页' },
      { name: 'days', label: '期限（天）', kind: 'number', value: USUAL_DAYS, min: 1, max: 365 },
    ],
    submit: '提交申请',
    failed: '提交失败',
    check: ({ system, category, purpose }) => (system && category && purpose ? '' : '子系统、数据类别、用途都要填'),
    send: (wish) => requestData({ ...wish, days: wish.days || USUAL_DAYS }),
  });
  if (!answer) return;
  toast('已提交，等待应用市场管理员审批', 'ok');
  sent();
}

function askToSignIn(): void {
  actionDialog({
    title: '需要登录后才能申请数据服务',
    text: '未登录时只能使用当前工程配置的一个连接器。更多数据需要登录Tarnello 账号（与应用市场同一套账号）后申请，由应用市场管理员审批。',
    action: '去登录',
    cancel: '稍后',
    busy: '正在打开登录页…',
    run: openMarketLogin,
  });
}

/** The market's account page sends the browser back to the gateway, which keeps the sign-in. */
async function openMarketLogin(): Promise<string> {
  const base = marketRoot((await serviceSettings()).data?.center?.base);
  if (!/^https?:\/\//.test(base)) return NO_MARKET;
  openOutside(marketSignInUrl(base));
  return '';
}
