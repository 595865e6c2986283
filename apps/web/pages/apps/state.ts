import type { AppListItem, AppState, AppStatusView, AppUpdateInfo } from '#contracts/apps';

/** What the market says of an app; nothing but the state while that is all that anybody knows. */
export type AppStatus = Pick<AppStatusView, 'state'> & Partial<AppStatusView>;

/** What the page knows of the user's apps. An app is known by the name of its folder. */
export const page = {
  /** Run by the web client, which has no workspace. */
  inBrowser: false,
  workspace: '',
  /** Every app of the workspace, the one changed last first. */
  all: [] as AppListItem[],
  /** Those that pass the two filters. */
  apps: [] as AppListItem[],
  hidden: { examples: 0, history: 0 },
  /** The list has been read once. */
  loaded: false,
  /** Why it could not be read the last time. */
  fault: '',
  statuses: new Map<string, AppStatus>(),
  updates: new Map<string, AppUpdateInfo>(),
  /** The app in the preview panel. */
  current: undefined as AppListItem | undefined,
};

let redraw = () => {};

export function onChange(draw: () => void): void {
  redraw = draw;
}

export function changed(): void {
  if (pressing) due = true;
  else redraw();
}

let pressing = false;
let due = false;

/** A button that moves between press and release loses its click, so the page stands still for as long. */
export function holdWhilePressed(): void {
  const press = (now: boolean) => () => {
    pressing = now;
    if (now || !due) return;
    due = false;
    redraw();
  };
  addEventListener('pointerdown', press(true), { capture: true });
  for (const end of ['pointerup', 'pointercancel']) addEventListener(end, () => setTimeout(press(false))); // after its click
}

export function appNamed(name: string): AppListItem | undefined {
  return page.all.find((app) => app.name === name);
}

/** Until the market's word is there, an adopted app counts as adopted and no more. */
export function stateOf(name: string): AppState {
  return page.statuses.get(name)?.state ?? 'adopted';
}
