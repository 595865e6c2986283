/*
 * Lists the data that the app declares, grouped by system and device type, and marks how far the
 * key covers each row. rowStatus judges the rows twice with the same arguments, once for the tally
 * in the header and once for each row's tag, so the two agree. useOf supplies the capability and
 * fields of a domain, while purpose, frequency and retention come from the manifest. The buttons
 * only switch the view: a pending request leads to its progress, anything else to the application
 * form.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { asRecord } from '#common/text';
import type { DataKeyStatus } from '#contracts/app-keys';
import type { AppManifest } from '#contracts/apps';
import { facts, orDash, statusTag } from '#kit';
import { deviceTypeName, domainName, systemName } from '../data-scopes.ts';
import { useOf } from './domains.ts';
import { WRITE_HINT } from './identity.ts';
import { ROW_STATUS, type RowStatus, rowStatus } from './permissions.ts';
import type { Config, PermissionRow } from './records.ts';

/** What the app declares, and how much of it the key covers. */
export function permissionSection(config: Config, status: DataKeyStatus, declared: PermissionRow[]): TemplateResult {
  const isPending = status.status === 'pending';
  const next = isPending ? '查看申请' : status.status === 'approved' ? '补充申请' : '申请';
  // Uses the same test as the label above, so 查看申请 opens the pending view, and both 补充申请 and 申请
  // open the form.
  const go = () => config.go(isPending ? 'pending' : 'apply');
  return html`<section>
    <header class="row">
      <h3 class="grow">数据权限清单</h3>
      ${summary(status, declared)}
      <button type="button" class="small" @click=${go}>${next}</button>
    </header>
    <p class="hint">声明 = app.json requestedScopes；授权 = KEY 的覆盖范围；点一行展开字段、用途与频率。实际调用暂无审计数据时不显示数字。</p>
    ${
      declared.length
        ? groupsOf(declared).map((rows) => group(rows, status, config.app.manifest))
        : html`<div class="empty">
            <p>这个应用没有声明数据范围。如果应用需要取数，先申请；申请时可以从数据目录选择系统、设备类型和数据域。</p>
            <button type="button" @click=${() => config.go('apply')}>申请数据授权</button>
          </div>`
    }
  </section>`;
}

function summary(status: DataKeyStatus, declared: PermissionRow[]): TemplateResult {
  const found = declared.map((row) => rowStatus(row, status));
  const count = (...wanted: RowStatus[]) => found.filter((one) => wanted.includes(one)).length;
  // A row counts as a gap if the key leaves it out or if there are no granted scopes at all. Five
  // rows of which three are covered, one uncovered and one unaligned give 已授权 3, 缺口 1 and 待对齐 1.
  const [gap, unaligned] = [count('uncovered', 'none'), count('unaligned')];
  const said = html`<span class="tag">声明 ${declared.length}</span>`;
  // In the unknown and pending states rowStatus gives that state to each row, so the counts of
  // covered and missing rows would all be 0. These two returns show one tag for the whole list
  // instead.
  if (status.status === 'unknown') return html`${said} ${statusTag('plain', '授权状态未知')}`;
  if (status.status === 'pending') return html`${said} ${statusTag('warn', `待审批 ${declared.length}`)}`;
  return html`${said} ${statusTag('ok', `已授权 ${count('covered')}`)}
    ${gap ? statusTag('bad', `缺口 ${gap}`) : nothing} ${unaligned ? statusTag('warn', `待对齐 ${unaligned}`) : nothing}`;
}

/** By system and type of device, in the order of the declaration. */
function groupsOf(rows: PermissionRow[]): PermissionRow[][] {
  // Map.groupBy keeps the order in which keys first appear, so rows of one pair come together even
  // if others stand between them in the manifest. Both parts belong to the key, since one device
  // type may occur in several systems.
  return [...Map.groupBy(rows, ({ system, deviceType }) => `${system}|${deviceType}`).values()];
}

function group(rows: PermissionRow[], status: DataKeyStatus, manifest: AppManifest | null): TemplateResult {
  // A group exists only because some row produced its key, so the first element is there. Its
  // system and device type hold for the whole group.
  const { system, deviceType } = rows[0]!;
  return html`<div class="permissions">
    <h4>${inOneLine(system, systemName(system))} · ${inOneLine(deviceTypeName(deviceType), deviceType)}
      <span class="hint">${rows.length} 项</span></h4>
    ${rows.map((row) => permission(row, status, manifest))}
  </div>`;
}

/** A name and its code, unless one of them says it all. */
const inOneLine = (...texts: [string, string]) => [...new Set(texts)].filter((text) => text !== '*').join(' ');

function permission(row: PermissionRow, status: DataKeyStatus, manifest: AppManifest | null): TemplateResult {
  const { domain, access, lines, stations } = row;
  const { capability, fields } = useOf(domain);
  const { text, tone } = ROW_STATUS[rowStatus(row, status)];
  // Purpose, frequency and retention are read from the manifest's dataScope and not from the row,
  // so they are the same in each row of the list. A purpose set directly on dataScope goes before
  // the one under platformData.
  const use = asRecord(manifest?.dataScope);
  const platform = asRecord(use.platformData);
  const filters = [lines.length && `线路 ${lines.join('、')}`, stations.length && `车站 ${stations.join('、')}`];
  return html`<details>
    <summary>
      <b>${domainName(domain)}</b> <code>${domain}</code>
      ${access === 'write' ? html`<span class="tag bad">写</span>` : nothing}
      <span class="hint grow">${capability} · ${fields.length || '—'} 个字段 · ${access === 'write' ? '读写' : '只读'}</span>
      ${statusTag(tone, text)}
    </summary>
    ${facts([
      ['字段', fields.length ? fields.map((field) => html`<code class="tag">${field}</code> `) : '未列字段'],
      ['业务用途', orDash(use.purpose || platform.purpose)],
      ['范围与过滤', filters.filter(Boolean).join('；')],
      ['调用频率', platform.frequency],
      ['留存', platform.retention || platform.persistence],
      ['实际使用', '近 30 天暂无调用审计数据（—）'],
    ])}
    ${access === 'write' ? html`<p class="hint">${WRITE_HINT}</p>` : nothing}
  </details>`;
}
