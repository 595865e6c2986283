/** A picture that the user attached is shown in the page instead of being followed as a link. */
export function bindPictures(): void {
  document.addEventListener('click', async (event) => {
    const { target, ctrlKey, metaKey, shiftKey, altKey } = event;
    const link = target instanceof Element && target.closest<HTMLAnchorElement>('.att-image');
    if (!link || ctrlKey || metaKey || shiftKey || altKey) return;
    event.preventDefault();
    const image = link.querySelector('img');
    const { openLightbox } = await import('../messages/images/chat-image.ts');
    openLightbox(link.href || image?.src || '', image?.alt ?? '');
  });
}
