import type { DesktopBridge, DesktopReply } from '#contracts/desktop';

/** How the bridge reaches the program. A call that fails there fails here too, with the same message. */
export interface PageLine {
  platform: string;
  /** Tells, and waits for nothing. */
  tell(channel: string, payload?: unknown): void;
  // biome-ignore lint/suspicious/noExplicitAny: what a channel answers is said by the bridge's own type
  ask(channel: string, payload?: unknown): Promise<any>;
  /** Gives a function that ends it. */
  hear(channel: string, listener: (payload: unknown) => void): () => void;
}

/** Makes `davudovShell`. It is sent to the page as text, so it uses nothing from outside itself. */
export function createBridge({ platform, tell, ask, hear }: PageLine): DesktopBridge {
  const text = (value: unknown) => (value === undefined || value === null ? '' : String(value));
  const control = (action: string) => () => tell('davudov:win', action);
  const picture = (channel: string) => (url: string, name?: string) =>
    ask(channel, { url: text(url), name: text(name) }) as Promise<DesktopReply>;
  const listen = <T>(channel: string, listener: (payload: T) => void, take: (payload: unknown) => T) =>
    typeof listener === 'function' ? hear(channel, (payload) => listener(take(payload))) : () => {};
  return {
    platform,
    setTitleBar(colors) {
      if (typeof colors?.color !== 'string') return;
      tell('davudov:titlebar', { color: colors.color, symbolColor: text(colors.symbolColor) || '#ffffff' });
    },
    openExternal: (url) => ask('davudov:open-external', text(url)),
    windowControls: {
      minimize: control('minimize'),
      toggleMaximize: control('toggle-maximize'),
      close: control('close'),
      reload: control('reload'),
    },
    image: {
      copy: (url) => ask('davudov:image-copy', text(url)),
      download: picture('davudov:image-download'),
      saveAs: picture('davudov:image-save-as'),
      reveal: picture('davudov:image-reveal'),
    },
    artifact: {
      reveal: (id) => ask('davudov:artifact-reveal', text(id)),
      open: (id) => ask('davudov:artifact-open', text(id)),
    },
    notify: {
      done(report) {
        tell('davudov:notify-done', {
          title: text(report?.title).slice(0, 80),
          sessionId: text(report?.sessionId).slice(0, 120),
          ok: report?.ok !== false,
          stopped: report?.stopped === true,
        });
      },
      onOpen: (listener) => listen('davudov:open-session', listener, text),
    },
    update: {
      status: () => ask('davudov:update-status'),
      check: (options) => ask('davudov:update-check', options ?? {}),
      apply: () => ask('davudov:update-apply'),
      onStatus: (listener) => listen('davudov:update-state', listener, (status) => status as never),
    },
  };
}
