/** What somebody reads who opened an address of the app centre that once was, and where it leads. */
export interface Notice {
  heading?: string;
  lead?: string;
  hint: string;
  action: { text: string; href: string };
  /** Whether the page goes there by itself. */
  leads: boolean;
  /** The address that was opened. */
  address: string;
  /** Asked to stay, whatever was opened. */
  stays: boolean;
}

const CONSOLE = { text: '打开市场控制台', href: '/market/console/' };
const MOVED = '应用中心已并入市场控制台。';

export function noticeFor({ hash, search, searchParams }: URL): Notice {
  const route = hash.replace(/^#\/?/, '').replace(/\/+$/, '');
  const address = `/center/${route && `#/${route}`}${search}`;
  return { ...destinationOf(route), address, stays: searchParams.get('stay') === '1' };
}

function destinationOf(route: string): Omit<Notice, 'address' | 'stays'> {
  switch (route) {
    case 'my':
    case 'my/apps':
      return {
        heading: '我的应用请在客户端打开',
        lead: MOVED,
        hint: '「我的应用」需要桌面客户端里的应用中心；浏览器端不再提供这个入口。',
        action: CONSOLE,
        leads: false,
      };
    case 'my/env':
      return {
        heading: '应用环境请在客户端查看',
        lead: MOVED,
        hint: '请在客户端「应用环境」里查看。',
        action: CONSOLE,
        leads: false,
      };
    case 'reviews':
      return {
        hint: '目标：市场控制台 · 审核中心',
        action: { text: '立即前往审核中心', href: '/market/console/#/reviews' },
        leads: true,
      };
    default:
      return {
        hint: '目标：市场控制台 · 应用管理',
        action: { text: '立即前往应用管理', href: '/market/console/#/apps' },
        leads: true,
      };
  }
}
