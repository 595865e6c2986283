/**
 * What a button does when that takes a while: it shows so, and a second click changes nothing.
 *
 *     html`<button type="button" @click=${whileBusy(() => start(pump))}>启动</button>`
 */
export function whileBusy(work: () => Promise<unknown>): (event: Event) => Promise<void> {
  return async ({ currentTarget }) => {
    const button = currentTarget as HTMLElement;
    if (button.ariaBusy === 'true') return;
    button.ariaBusy = 'true';
    try {
      await work();
    } finally {
      button.ariaBusy = null;
    }
  };
}
