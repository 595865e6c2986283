import { tellShell } from '#kit';

type Page = 'chat' | 'apps' | 'mydata' | 'env' | 'catalog' | 'settings' | 'model' | 'display';

/** Goes to another page of the client. Inside the frame page, the frame shows it, with everything around it. */
export function goToPage(page: Page): void {
  if (window.parent === window) location.assign(`${page}.html`);
  else tellShell({ type: 'davudov:goto', view: page });
}

/**
 * The same for a link, which keeps its own ways to open:
 *
 *     html`<a href="env.html" @click=${leadTo('env')}>去我的算力</a>`
 */
export function leadTo(page: Page): (event: Event) => void {
  return (event) => {
    if (window.parent === window) return;
    event.preventDefault();
    goToPage(page);
  };
}
