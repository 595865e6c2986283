import { html, nothing, svg, type TemplateResult } from 'lit';

/** A name in the bar or in the navigation that leads to another page, in a window of its own. */
export interface ViewLink {
  href: string;
  label: string;
  group?: string;
}

export interface Bar {
  title: string;
  subtitle?: string;
  /** In words, as in `环境 dev`. */
  environment?: string;
  /** Where that is known from; its own text when not given. */
  environmentTip?: string;
  /** Other consoles; each opens in a window of its own. */
  ways?: readonly ViewLink[];
  /** What only this page has there. */
  more?: unknown;
  /** Who works here, and the way out. */
  person?: unknown;
}

/** The top of every console and of the pages beside them: what one looks for has the same place on each. */
export function consoleBar({
  title,
  subtitle,
  environment,
  environmentTip,
  ways = [],
  more,
  person,
}: Bar): TemplateResult {
  return html`
    <header class="console-bar">
      ${LOGO}
      <h1>${title}</h1>
      ${subtitle ? html`<span class="subtitle cut">${subtitle}</span>` : nothing}
      ${environment ? html`<span class="environment cut" title=${environmentTip ?? environment}>${environment}</span>` : nothing}
      <div class="bar">${more ?? nothing}${ways.map(wayTo)}${person ?? nothing}</div>
    </header>`;
}

const ENVIRONMENTS = '/env/console/';

/**
 * The consoles behind one address, without the one at `here`. The one for environments signs out whoever has no right
 * there, so it is offered only to those who are known to have one.
 */
export function otherConsoles(here: string, seesEnvironments = false): ViewLink[] {
  return CONSOLES.filter(({ href }) => href !== here && (seesEnvironments || href !== ENVIRONMENTS));
}

const CONSOLES: readonly ViewLink[] = [
  { href: '/market/console/', label: '市场控制台' },
  { href: ENVIRONMENTS, label: '环境管理台' },
  { href: '/data/admin/', label: '数据资产审批' },
  { href: '/release/console/', label: '版本发布台' },
];

export function wayTo({ href, label }: ViewLink): TemplateResult {
  return html`<a href=${href} target="_blank" rel="noreferrer">${label} ↗</a>`;
}

/** The maker's, in the colour of the text around it. */
export const LOGO = html`
  <svg class="logo" role="img" aria-label="Dorvane" viewBox="0 0 24 24">
    ${svg`<path d="M5 4h6.5a8 8 0 0 1 0 16H5"/><path d="M5 9.3h6.2a2.7 2.7 0 0 1 0 5.4H5" stroke-opacity=".72"/>`}
  </svg>`;
