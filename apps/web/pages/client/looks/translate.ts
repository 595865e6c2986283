/**
 * Translates the fixed texts of the pages that ask for it (`data-i18n-scope`) in place. Each application starts from the
 * texts as they first stood, so going back and forth translates nothing twice. Whatever a page draws anew while it runs
 * lies in a container marked `data-i18n-skip` and is translated by the page itself.
 */

const SKIP_IDS = [
  ...['sessionList', 'sessCtxFolders', 'viewTitle', 'statText', 'dshLine', 'toolbarModel', 'appVerFoot', 'appVer'],
  ...['accName', 'accGo', 'amName', 'amMeta', 'amAv', 'badge', 'statusKv', 'usageKv', 'wsFiles', 'builtinGrid'],
  ...['pluginList', 'pluginMarket', 'skillsList', 'sessCount', 'frame'],
];
const SKIP = ['[data-i18n-skip]', ...SKIP_IDS.map((id) => `#${id}`)].join();
const WORDLESS = 'script, style, noscript, textarea';
const ATTRIBUTES = ['title', 'placeholder', 'aria-label', 'alt'];

const texts = new Map<Text, string>();
const attributes = new Map<Element, Map<string, string>>();

/** Puts the original texts back, then translates them when a dictionary is given. */
export function translatePage(dictionary: ReadonlyMap<string, string> | null): void {
  for (const [node, text] of texts) node.data = text;
  for (const [element, values] of attributes) {
    for (const [name, value] of values) element.setAttribute(name, value);
  }
  if (!dictionary) return;
  for (const scope of document.querySelectorAll('[data-i18n-scope]')) {
    for (const node of textNodes(scope)) translateText(node, dictionary);
    for (const element of scope.querySelectorAll(ATTRIBUTES.map((name) => `[${name}]`).join())) {
      if (!element.closest(SKIP)) translateAttributes(element, dictionary);
    }
  }
}

function textNodes(scope: Element): Text[] {
  const walker = document.createTreeWalker(scope, NodeFilter.SHOW_TEXT);
  const found: Text[] = [];
  while (walker.nextNode()) {
    const node = walker.currentNode as Text;
    const parent = node.parentElement;
    if (parent && !parent.matches(WORDLESS) && !parent.closest(SKIP)) found.push(node);
  }
  return found;
}

function translateText(node: Text, dictionary: ReadonlyMap<string, string>): void {
  const source = texts.get(node) ?? node.data;
  texts.set(node, source);
  node.data = translated(source, dictionary);
}

function translateAttributes(element: Element, dictionary: ReadonlyMap<string, string>): void {
  const sources = attributes.get(element) ?? new Map<string, string>();
  for (const name of ATTRIBUTES) {
    const value = element.getAttribute(name);
    if (!value?.trim()) continue;
    const source = sources.get(name) ?? value;
    sources.set(name, source);
    element.setAttribute(name, translated(source, dictionary));
  }
  attributes.set(element, sources);
}

/** The English in place of the words, with the white space around them kept. */
function translated(source: string, dictionary: ReadonlyMap<string, string>): string {
  const key = source.trim();
  const english = key && dictionary.get(key);
  return english ? source.replace(key, () => english) : source;
}
