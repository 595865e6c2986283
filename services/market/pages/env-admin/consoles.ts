import { html, nothing } from 'lit';
import { goTo, pageState, type View } from '#kit';

const CONSOLE = '/env/console/?embed=1';

const NAMES = {
  overview: ['概览', '总览'],
  release: ['发布', '发布与变更'],
  history: ['历史', '发布与变更'],
  canary: ['灰度', '发布与变更'],
  builds: ['制品', '资源'],
  hosts: ['宿主', '资源'],
  alerts: ['告警', '资源'],
} as const;

export type ConsoleView = keyof typeof NAMES;

/** The views of the environment service's own console. They all are one page in a frame, which follows its address. */
export function consoles(redraw: () => void): Record<ConsoleView, View> {
  const frame = document.createElement('iframe');
  frame.title = '环境运维';
  const place = () => frame.contentWindow!.location;
  const shown = () => /^#\/([a-z]+)/.exec(place().hash)?.[1] ?? '';

  function show(id: string): void {
    if (!frame.src) frame.src = `${CONSOLE}#/${id}`;
    else if (shown() !== id) place().replace(`${CONSOLE}#/${id}`);
  }

  frame.addEventListener('load', () => {
    // Without the service there is no page, only a reason for programs.
    frame.hidden = frame.contentDocument?.contentType !== 'text/html';
    redraw();
    frame.contentWindow!.addEventListener('hashchange', () => {
      // A link in there leads to another view: the navigation out here goes along.
      if (frame.checkVisibility() && Object.hasOwn(NAMES, shown())) goTo(`#/${shown()}`, { replace: true });
    });
  });

  const draw = () => html`
    ${frame.hidden ? pageState({ state: 'failed', text: '环境服务的运维台现在打不开', act: () => place().reload() }) : nothing}
    ${frame}`;
  const view = (id: ConsoleView): View => {
    const [label, group] = NAMES[id];
    return { id, label, group, room: 'console', enter: () => show(id), draw };
  };
  return Object.fromEntries(Object.keys(NAMES).map((id) => [id, view(id as ConsoleView)])) as Record<ConsoleView, View>;
}
