/** Leads the eyes to what the user has come for, or has just made. */
export function pointOut(element: HTMLElement, ms = 2500): void {
  element.scrollIntoView({ block: 'center' });
  element.classList.add('pointed-out');
  setTimeout(() => element.classList.remove('pointed-out'), ms);
}
