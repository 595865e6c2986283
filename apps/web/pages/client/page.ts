import type { DesktopBridge } from '#contracts/desktop';
import { type DavudovEnv, openEnv } from './env.ts';
import { applyBrand, type Brand, startBrand } from './looks/brand.ts';
import { type DavudovPrefs, startPrefs } from './looks/prefs.ts';
import { type DavudovTheme, startTheme, wireThemeSelect } from './looks/theme.ts';

declare global {
  interface Window {
    /** The local gateway's address, written into the page by the server that sends it. */
    DAVUDOV_API?: string;
    davudovShell?: DesktopBridge;
    davudovEnv: DavudovEnv;
    davudovPrefs: DavudovPrefs;
    davudovTheme: DavudovTheme;
    davudovThemeSelect: typeof wireThemeSelect;
    davudovBrandApply: typeof applyBrand;
    davudovBrand?: Brand;
  }
}

// Every page imports this module first: text size, language, theme and brand hold from the first paint, and the page
// follows when another document of the client changes them.
window.davudovEnv = openEnv();
window.davudovPrefs = startPrefs();
window.davudovTheme = startTheme();
window.davudovThemeSelect = wireThemeSelect;
window.davudovBrandApply = applyBrand;
void startBrand(window.davudovEnv);

// A page inside another one, or opened as if it were, leaves out its own head and way back.
const embedded = window.top !== window || new URLSearchParams(location.search).has('embed');
document.documentElement.classList.toggle('embedded', embedded);
