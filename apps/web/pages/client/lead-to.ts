import { tellShell } from '#kit';

/**
 * For a link to another page of the client: inside the frame page, the frame shows that page, with everything around it.
 *
 *     html`<a href="env.html" @click=${leadTo('env')}>去我的算力</a>`
 */
export function leadTo(view: 'chat' | 'apps' | 'env' | 'catalog' | 'settings'): (event: Event) => void {
  return (event) => {
    if (window.parent === window) return;
    event.preventDefault();
    tellShell({ type: 'davudov:goto', view });
  };
}
