/*
 * Offers a form control for a varying number of data scopes and turns what was typed into the
 * shape that the service takes. Inputs write straight into their row's object; only adding,
 * removing and clearing draw again. `scopesIn` gives either the scopes or a message, so its caller
 * must tell the two apart.
 */
import { html } from 'lit';
import { repeat } from 'lit/directives/repeat.js';
import type { DataScope } from '#contracts/dataauth';
import { type Control, mount } from '#kit';

/** One range of data as it is typed. */
export interface ScopeRow {
  system: string;
  deviceType: string;
  dataDomains: string;
  access: string;
}

/**
 * Makes a new object each time, because rows are told apart by identity both in `remove` and in
 * `repeat`.
 */
const emptyRow = (): ScopeRow => ({ system: '', deviceType: '', dataDomains: '', access: 'read' });

const TEXTS = [
  ['system', '系统', '如 BAS 或 *'],
  ['deviceType', '设备类型', '如 pump 或 *'],
  ['dataDomains', '数据域（逗号分隔）', '如 runStatus,level'],
] as const;

/** The ranges of data that a key opens; as many as somebody adds. */
export function scopeRows(): Control<readonly ScopeRow[]> {
  const element = document.createElement('div');
  element.className = 'scope-rows';
  let rows = [emptyRow()];
  const typed =
    (row: ScopeRow, name: keyof ScopeRow) =>
    ({ currentTarget }: Event) => {
      // No redraw is needed, as the input already shows the text, and the row stays the same
      // object.
      row[name] = (currentTarget as HTMLInputElement).value;
    };
  const remove = (row: ScopeRow) => () => {
    rows = rows.filter((other) => other !== row);
    redraw();
    // The pressed button has gone with its row, so the focus moves to one that is there even
    // without rows.
    element.querySelector<HTMLElement>('.add')!.focus();
  };
  const add = () => {
    rows = [...rows, emptyRow()];
    redraw();
    requestAnimationFrame(() => element.querySelector<HTMLElement>('fieldset:last-of-type input')?.focus());
  };
  const redraw = mount(
    element,
    () => html`
      ${repeat(
        rows,
        (row) => row,
        (row) => html`
          <fieldset>
            ${TEXTS.map(
              ([name, label, placeholder]) => html`
                <label>${label}
                  <input placeholder=${placeholder} autocomplete="off" spellcheck="false" @input=${typed(row, name)}>
                </label>`,
            )}
            <label>访问
              <select @change=${typed(row, 'access')}>
                <option value="read">只读</option>
                <option value="write">读写</option>
              </select>
            </label>
            <button type="button" class="small" aria-label="移除该范围" @click=${remove(row)}>移除</button>
          </fieldset>`,
      )}
      <button type="button" class="small add" @click=${add}>添加范围</button>`,
  );
  return {
    element,
    get value() {
      return rows;
    },
    clear() {
      // The inputs have no bound value. They become empty because `repeat` meets a new object and
      // builds a new fieldset for it.
      rows = [emptyRow()];
      redraw();
    },
  };
}

/** What was typed as scopes, or what is wrong with it. A row without any text counts for nothing. */
export function scopesIn(rows: readonly ScopeRow[]): DataScope[] | string {
  // `BAS`, `pump` and `runStatus，level` become one scope with two domains. A row where only the
  // access was changed is dropped.
  const scopes = rows
    .map((row) => ({
      system: row.system.trim(),
      deviceType: row.deviceType.trim(),
      dataDomains: wordsIn(row.dataDomains),
      access: row.access,
    }))
    .filter(({ system, deviceType, dataDomains }) => system || deviceType || dataDomains.length);
  const isWhole = ({ system, deviceType, dataDomains }: (typeof scopes)[number]) =>
    system && deviceType && dataDomains.length;
  // One half-filled row refuses them all. No rows at all pass this test, hence the check of the
  // length after it.
  if (!scopes.every(isWhole)) return '每个范围都要填系统、设备类型和数据域（至少 1 项）';
  return scopes.length ? scopes : '至少添加 1 个数据范围（授权最小单位）';
}

/** Commas of either width and blanks stand between words. */
export const wordsIn = (text: string) => text.split(/[,，\s]+/).filter(Boolean);
