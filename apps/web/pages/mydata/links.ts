/*
 * Two ways onward shared by the views: a link to the catalog page and a button that opens the
 * apply tab.
 */
import { html } from 'lit';
import { leadTo } from '../client/index.ts';
import { selectTab } from './navigation.ts';

export function toCatalog() {
  return html`<a href="catalog.html" @click=${leadTo('catalog')}>浏览全部可申请资产 →</a>`;
}

export function toForm() {
  return html`<button type="button" @click=${() => selectTab('apply', true)}>去申请</button>`;
}
