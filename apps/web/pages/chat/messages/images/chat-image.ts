/*
 * Shows one picture in a layer, with the same actions as a row of buttons and as a menu on right
 * click. The open menu is a variable of the call; `showMenu` sets it and redraws the layer.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { type Layer, layer } from '#kit';
import { IMAGE_ACTIONS, imageAction } from './image-actions.ts';

export { imageAction } from './image-actions.ts';

/** The room that the menu takes from its upper left corner. */
const MENU_ROOM = 170;

/** Shows a picture over the whole window. */
export function openLightbox(address: string, alt: string): void {
  /** Where the menu of the picture is open. */
  let menu: { x: number; y: number } | undefined;
  // Without an argument it closes the menu. `view` is defined further down, which works because
  // this runs only on later events.
  const showMenu = (at?: typeof menu) => {
    menu = at;
    view.update();
  };
  const buttons = (role?: 'menuitem') =>
    IMAGE_ACTIONS.map(([action, label]) => {
      const click = (event: Event) => act(event, action);
      return html`<button type="button" role=${role ?? nothing} @click=${click}>${label}</button>`;
    });
  const act = (event: Event, action: string) => {
    // Otherwise the click would reach the layer, which closes on any click.
    event.stopPropagation();
    showMenu();
    void imageAction(action, address);
  };
  const openMenu = (event: MouseEvent) => {
    event.preventDefault();
    // Else the layer's own `contextmenu` listener would close the menu at once.
    event.stopPropagation();
    // Moved in from the edges: in a window 1000 wide, a click at 950 opens the menu at 830.
    showMenu({
      x: Math.min(event.clientX, innerWidth - MENU_ROOM),
      y: Math.min(event.clientY, innerHeight - MENU_ROOM),
    });
  };
  const view: Layer = layer({
    label: alt || '图片',
    class: 'lightbox',
    content: () => html`
      <img src=${address} alt=${alt} @contextmenu=${openMenu}>
      <div class="lightbox-tools" @click=${(event: Event) => event.stopPropagation()}>${buttons()}</div>
      ${menu ? menuHtml(menu, buttons('menuitem')) : nothing}
      <p>右键图片可复制 / 下载 / 另存为 / 在文件夹显示 · 点击空白处关闭</p>`,
  });
  view.element.addEventListener('click', view.close);
  view.element.addEventListener('contextmenu', () => showMenu());
  view.element.addEventListener('keydown', (event) => {
    // With no menu open, Escape is left to the layer.
    if (event.key !== 'Escape' || !menu) return;
    event.preventDefault(); // the picture stays
    showMenu();
  });
}

function menuHtml({ x, y }: { x: number; y: number }, entries: TemplateResult[]): TemplateResult {
  return html`<div
    class="lightbox-menu"
    role="menu"
    aria-label="图片"
    style="left: ${x}px; top: ${y}px"
    @click=${(event: Event) => event.stopPropagation()}
  >${entries}</div>`;
}
