/** A double-quoted YAML scalar that reads back as exactly this text, whatever it holds. */
export function yamlText(value: string): string {
  // JSON leaves some characters as they are that end a line in YAML
  return JSON.stringify(value).replace(
    /[\u007f-\u009f\u2028\u2029\ufeff\ufffe\uffff]/g,
    (character) => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`,
  );
}

/** A block scalar's lines: the text as it is, every line indented. */
export function yamlBlock(text: string, indent: number): string {
  return text
    .split('\n')
    .map((line) => `${' '.repeat(indent)}${line}\n`)
    .join('');
}
