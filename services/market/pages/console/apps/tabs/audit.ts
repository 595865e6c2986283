/*
 * Shows one timeline for an app, put together from the market's journal, its keys, its key
 * requests and the deployments of its versions. The four are read side by side, `appEvents` merges
 * them, and `entry` draws each result. The journal is the source that the tab can't do without;
 * the others may be missing.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { dayAndTime, pageState } from '#kit';
import { readAudit, showApp } from '../../../calls/admin.ts';
import { listKeyRequests, listKeys } from '../../../calls/keys.ts';
import { pill } from '../../../shared/pills.ts';
import { card, loaded, timeline } from '../../parts.ts';
import { type AppEvent, aboutApp, appEvents } from './events.ts';
import type { OpenApp, Tab } from './tab.ts';

/** What happened to an app, from the market's journal and from what else is on record. */
export function renderAppAuditTab({ appId }: OpenApp): Tab {
  const found = loaded<AppEvent[]>('加载审计…', async (signal) => {
    // The journal is asked for all it gives: apps whose name goes on after this one's are among it.
    const [journal, keys, requests, detail] = await Promise.all([
      readAudit({ limit: 500, target: `app:${appId}` }, signal),
      listKeys(signal, appId),
      listKeyRequests(signal, { appId }),
      showApp(appId, signal),
    ]);
    // Only a failed journal fails the tab. A failure of the other three counts as an empty list
    // below, and their events are then absent from the timeline.
    if (!journal.ok) return { ...journal, data: undefined };
    // The limit of 100 comes after `aboutApp` has sorted out the neighbours. The other way round,
    // entries of `pump-2` could use up the places of `pump`. It holds for the journal alone, so
    // the timeline can be longer.
    const data = appEvents({
      audit: aboutApp(appId, journal.data.rows).slice(0, 100),
      keys: keys.ok ? keys.data.keys : [],
      requests: requests.ok ? requests.data.requests : [],
      versions: detail.ok ? detail.data.app.versions : [],
    });
    // Keeps the journal's status and swaps its rows for the merged events, so that `loaded` gets a
    // single reply.
    return { ...journal, data };
  });
  return {
    load: found.load,
    draw: () =>
      found.shown((events) =>
        card({
          title: '应用相关审计',
          hint: `${events.length} 条 · 审核 / KEY / 授权 / 部署`,
          content: html`
            ${
              events.length
                ? timeline(events.map(entry))
                : pageState({ state: 'empty', text: '还没有该应用的审计事件' })
            }
            <p class="hint">审核事件来自市场审计日志；KEY 与授权事件来自市场 KEY 库与申请单记录（服务未单独写这两类审计，不伪造审计行）。</p>`,
        }),
      ),
  };
}

/**
 * From the mark of an event to the code that gives the pill its look; the text of the pill is the
 * event's `kind`. An empty mark stays empty.
 */
const CODES = { approve: 'approved', reject: 'rejected', submit: 'dev', offline: 'offline', '': '' };

const entry = ({ at, kind, mark, title, by, detail }: AppEvent): TemplateResult => html`
  ${pill(CODES[mark], kind)}
  <div class="grow">
    ${title}
    <div class="hint">${dayAndTime(at)}${by ? ` · ${by}` : nothing}</div>
    ${detail ? html`<div class="hint">${detail}</div>` : nothing}
  </div>`;
