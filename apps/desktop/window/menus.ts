import type { Menu, MenuItem, Tray } from '../platform/host-platform.ts';
import type { ShellOptions, WindowShell } from './window-shell.ts';

const VIEWS = {
  chat: '对话',
  catalog: '数据目录',
  market: '应用市场',
  cap: '能力调测',
  audit: '审计',
  settings: '设置',
};
type View = keyof typeof VIEWS;

export function applicationMenus(shell: WindowShell, options: ShellOptions): Menu[] {
  const { platform, settings, quit } = options;
  const views = Object.entries(VIEWS).map(([view, label]) => ({ label, click: () => void shell.openView(view) }));
  return [
    {
      label: '界面',
      items: [
        ...views,
        'separator',
        { label: '重新加载', click: () => void shell.window?.reload() },
        { label: '退出', click: quit },
      ],
    },
    {
      label: '帮助',
      items: [
        { label: '打开数据目录', click: () => void platform.open(settings.userDataDir) },
        { label: '关于', click: () => void showAbout(options) },
      ],
    },
  ];
}

function showAbout({ platform, settings, appVersion }: ShellOptions): Promise<void> {
  return platform.showMessage({
    kind: 'info',
    title: '关于',
    text: `Tarnello ${appVersion()}`,
    detail: [
      `本地服务：mock ${settings.gatewayPort} / 页面 ${settings.pagesPort}`,
      `运行时：${platform.viewVersion()} / Node ${process.versions.node}`,
    ].join('\n'),
  });
}

/** It is built anew after each switch of its box, which shows what the system made of the wish. */
export function trayMenu(shell: WindowShell, tray: Tray, options: ShellOptions): MenuItem[] {
  const view = (name: View): MenuItem => ({
    label: VIEWS[name],
    async click() {
      await shell.showWindow();
      await shell.openView(name);
    },
  });
  return [
    { label: '打开Tarnello', click: () => void shell.showWindow() },
    'separator',
    view('chat'),
    view('catalog'),
    view('audit'),
    view('settings'),
    'separator',
    {
      label: '开机自启',
      checked: tray.startsAtLogin,
      click() {
        tray.startsAtLogin = !tray.startsAtLogin;
        options.log('开机自启 ->', tray.startsAtLogin);
        tray.setMenu(trayMenu(shell, tray, options));
      },
    },
    { label: '退出', click: options.quit },
  ];
}
