import { withoutSlash } from '#common/text';
import { store } from '#kit';

/** Everything that the content frame shows, by name: the title in the toolbar and the page. */
export const VIEWS = {
  chat: { title: '新工作', page: 'chat.html' },
  apps: { title: '我的应用', page: 'apps.html' },
  mydata: { title: '我的数据', page: 'mydata.html' },
  env: { title: '我的算力', page: 'env.html' },
  market: { title: '应用市场', page: '' },
  catalog: { title: '数据目录', page: 'catalog.html' },
  selfcheck: { title: '自检', page: 'selfcheck.html' },
  settings: { title: '设置', page: 'settings.html' },
  model: { title: '模型与密钥', page: 'model.html' },
  display: { title: '语言字号调整', page: 'display.html' },
  about: { title: '关于', page: 'about.html' },
  audit: { title: '审计', page: 'audit.html' },
  cap: { title: '能力调测', page: 'cap.html' },
} as const;

export type View = keyof typeof VIEWS;

export function isView(name: string | null): name is View {
  return name !== null && Object.hasOwn(VIEWS, name);
}

let instead = '';

/** Shows one page in place of every view's own: a developer's, on another port perhaps. */
export function replacePages(address: string): void {
  instead = address;
}

/** The address of a view's page inside the frame. */
export function pageOf(view: View): string {
  const page = instead || (view === 'market' ? marketUrl() : VIEWS[view].page);
  return `${page}${page.includes('?') ? '&' : '?'}embed=1`;
}

/** The storefront: the configured market's, through the page server, unless another one was set by hand. */
function marketUrl(): string {
  const named = withoutSlash(store.get('davudov.market') ?? '');
  return named ? `${named}/` : '/market/';
}
