/** So long the browser may be reading it, or asking where to put it. */
const KEPT_MS = 60_000;

/** Gives the user a file, made of the data itself: a link to an address could lead away from the page instead. */
export function saveFile(name: string, data: Blob): void {
  const link = document.createElement('a');
  link.href = URL.createObjectURL(data);
  link.download = name;
  link.click();
  setTimeout(() => URL.revokeObjectURL(link.href), KEPT_MS);
}
