import type { IncomingMessage } from 'node:http';
import { askedHost } from '#server';
import type { Settings } from '../../settings.ts';

type Where = Pick<Settings, 'deliveryBase' | 'downloadPolicy'>;

/**
 * A published web app acts with whatever cookies its visitor has on the origin it runs on. So apps run on an origin of
 * their own where there is one, and visitors of the market's are sent there: this gives the address, or null when the
 * app is to be served here. Where only accounts may use apps, the other origin would never get their cookie.
 */
export function appAddressElsewhere(req: IncomingMessage, { deliveryBase, downloadPolicy }: Where): string | null {
  if (!hasOwnOrigin({ deliveryBase, downloadPolicy })) return null;
  return URL.parse(deliveryBase)?.host === askedHost(req) ? null : deliveryBase + req.url;
}

/** What an operator should know at the start; null when apps are kept apart. */
export function originWarning(where: Where): string | null {
  if (hasOwnOrigin(where)) return null;
  const advice =
    where.downloadPolicy === 'users'
      ? 'MARKET_DOWNLOAD_POLICY=users 时无法隔开，请只上架可信的应用'
      : '把 MARKET_DELIVERY_BASE 设为另一个域名即可隔开';
  return `已发布的 Web 应用与市场同源运行，能以访问者的身份调用市场接口；${advice}`;
}

const hasOwnOrigin = ({ deliveryBase, downloadPolicy }: Where) =>
  downloadPolicy !== 'users' && URL.canParse(deliveryBase);
