import '../client/page.ts';
import { request } from '#kit';

const MISSING = '这个页面还没有开放，会随以后的版本提供。';

// A section tells of its page only where there is one.
for (const section of document.querySelectorAll<HTMLElement>('[data-page]')) void check(section);

async function check(section: HTMLElement): Promise<void> {
  const { status } = await request(section.dataset.page!, { method: 'HEAD' });
  if (status === 404) section.querySelector('p')!.textContent = MISSING;
}
