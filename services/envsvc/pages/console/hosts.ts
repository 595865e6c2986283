/*
 * Lists the hosts with their driver, whether they can execute, the presence of their agent and how
 * much of their share is in use. Rows come from the source `hosts`, and the functions at the end
 * turn one record into cell text. They share a rule for gaps: missing usage counts as 0, while a
 * missing limit shows as a dash.
 */
import { html } from 'lit';
import { type HostView, listHosts } from '#contracts/environments';
import { pageHead, statusTag, titled, twoLines, type View } from '#kit';
import { list, rowsOf } from './list.ts';
import { ensure } from './loads.ts';
import { refreshButton } from './refresh-button.ts';
import { onlineTag, timeText } from './words.ts';

export function hosts(redraw: () => void): View {
  const all = list<HostView>({
    label: '宿主清单',
    key: ({ id }) => id,
    source: 'hosts',
    load: rowsOf(listHosts, 'hosts'),
    sum(rows) {
      // Offline is the remainder, so 4 hosts with 3 online give 3 and 1.
      const online = rows.filter((host) => host.online).length;
      return `共 ${rows.length} 台 · 在线 ${online} · 离线 ${rows.length - online}`;
    },
    redraw,
    columns: [
      { title: '宿主 ID', value: ({ id }) => id, class: 'code' },
      { title: '名称', value: ({ name, id }) => name || id, class: 'name' },
      {
        title: '驱动',
        value: ({ driver }) => driver,
        cell: ({ driver }) => html`<span class="tag">${driver || '—'}</span>`,
      },
      {
        title: '可执行',
        value: ({ executable }) => (executable ? '可执行' : '只读'),
        cell: ({ executable }) => (executable ? statusTag('ok', '可执行') : statusTag('plain', '只读')),
      },
      { title: '状态 · Agent', value: ({ online }) => (online ? '在线' : '离线'), cell: presence, class: 'presence' },
      { title: '规格与用量', cell: (host) => twoLines(shareText(host), noteText(host)), class: 'long' },
    ],
    empty: '无宿主。检查 ENV_HOSTS_FILE 或服务端配置。',
  });

  return {
    id: 'hosts',
    label: '宿主',
    group: '资源与告警',
    enter: () => void ensure('hosts'),
    draw: () => html`
      ${pageHead({ title: '宿主', line: '本机与远程宿主、可执行状态、Agent 在线情况与配额用量', tools: refreshButton('hosts') })}
      ${titled({ title: '宿主清单', hint: all.hint, content: all.element })}`,
  };
}

function presence({ online, agentVersion, lastSeenAt }: HostView) {
  // Each part is left out when its field is empty, and the filter keeps a separator from being
  // left over; a host with neither gets an empty second line.
  const agent = [agentVersion && `Agent ${agentVersion}`, lastSeenAt && `最近心跳 ${timeText(lastSeenAt)}`];
  return twoLines(onlineTag(online, 'bad'), agent.filter(Boolean).join(' · '));
}

function shareText({ usage, cpu, memMB, diskGB }: HostView): string {
  // Usage and host both have `memMB` and `diskGB`, so the used amounts are renamed here. With 2 of
  // 8 cores used the text starts with `2/8C`, and without `usage` with `0/8C`.
  const { vcpu = 0, memMB: memory = 0, diskGB: disk = 0 } = usage ?? {};
  return `${vcpu}/${cpu ?? '—'}C · ${memory}/${memMB ?? '—'}MB · ${disk}/${diskGB ?? '—'}GB`;
}

function noteText({ usage, maxVms, adapter }: HostView): string {
  // Only an explicit `false` counts as unavailable and shows the error; otherwise the adapter's
  // note appears, if there is one.
  const driver = adapter?.available === false ? `驱动不可用：${adapter.error ?? ''}` : adapter?.note;
  return `${usage?.vms ?? 0}/${maxVms ?? '—'} 台${driver ? ` · ${driver}` : ''}`;
}
