/*
 * Marks the buttons that match the current language and font, and sets a preference on a click.
 * The click handler marks nothing itself: `render` runs once at the start and then at each
 * `davudov:prefs` event.
 */
import '../client/page.ts';

const { lang, font, setLang, setFont } = window.davudovPrefs;
const buttons = document.querySelectorAll<HTMLElement>('[data-lang-opt], [data-font-opt]');

for (const button of buttons) {
  const { langOpt, fontOpt } = button.dataset;
  button.addEventListener('click', () => {
    if (langOpt) setLang(langOpt);
    if (fontOpt) setFont(fontOpt);
  });
}
render();
document.addEventListener('davudov:prefs', render); // also when another page of the client changed them

function render(): void {
  for (const button of buttons) {
    const { langOpt, fontOpt } = button.dataset;
    const on = langOpt === lang() || fontOpt === font().id;
    button.classList.toggle('on', on);
    button.ariaPressed = String(on);
  }
}
