const POINTED_MS = 2500;

/** Leads the eyes to what the user has come for, or has just made, if it is there. */
export function pointOut(selector: string): void {
  const element = document.querySelector(selector);
  element?.scrollIntoView({ block: 'center' });
  element?.classList.add('pointed-out');
  setTimeout(() => element?.classList.remove('pointed-out'), POINTED_MS);
}
