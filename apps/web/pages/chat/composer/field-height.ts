/** Makes a field as high as its words, in browsers whose style sheets can't (`field-sizing`). */
export function fitToWords(field: HTMLTextAreaElement): void {
  if (CSS.supports('field-sizing', 'content')) return;
  const fit = () => {
    field.style.height = 'auto'; // it may have become shorter
    field.style.height = `${field.scrollHeight}px`;
  };
  field.addEventListener('input', fit);
  // No event tells of words that a script puts there or takes away.
  const { get, set } = Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value')!;
  Object.defineProperty(field, 'value', {
    get,
    set(words: string) {
      set!.call(field, words);
      fit();
    },
  });
  fit();
}
