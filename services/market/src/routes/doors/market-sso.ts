/** Tells the data service's workbench that its user is signed in at the market, and where its calls go. */
const MARKET_SSO_SNIPPET = '<script>window.__DAVUDOV_SSO__=true;</script>';

const TOKEN_FIELD = /<!--\s*LEGACY_TOKEN_UI_START\b[\s\S]*?<!--\s*LEGACY_TOKEN_UI_END\s*-->/;

/** The workbench as the market shows it: nobody types a token here. */
export function injectMarketSso(page: string): string {
  const html = page.replace(TOKEN_FIELD, '');
  if (html.includes(MARKET_SSO_SNIPPET)) return html;
  const head = html.search(/<\/head\s*>/i);
  return head < 0 ? MARKET_SSO_SNIPPET + html : html.slice(0, head) + MARKET_SSO_SNIPPET + html.slice(head);
}
