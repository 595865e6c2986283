/*
 * Draws a view from fixed values: tiles, status tags and two page states, with a button that opens
 * a dialog of facts. It asks the service nothing, so its numbers do not follow the pumps held
 * there.
 */
import { html } from 'lit';
import { dialog, facts, pageState, statTiles, statusTag, type View } from '#kit';

export function overview(): View {
  const explain = () =>
    dialog({
      title: '连接器配置 · duv-pump',
      subtitle: 'duv-pump@1.2.0',
      content: () =>
        facts([
          ['驱动', 'duv-pump@1.2.0'],
          ['目标地址', 'http://10.20.30.40:9012/Collector/GetRunStatus?station=S9901AB&kind=pump'],
          ['最近心跳', undefined],
        ]),
    });
  return {
    id: 'overview',
    label: '概览',
    // The notes are written out and have to agree with the shares by hand: 7 of 8 is 87.5, shown
    // as 88%, and 72 of 64 is 112.5, shown as 113%, a share above the whole.
    draw: () => html`
      ${statTiles([
        { label: '潜污泵', value: 5000, note: '运行 4 820 · 停止 180' },
        { label: '待处理报警', value: 3, note: '去处理 →', href: '#/pumps' },
        { label: '已用 vCPU', value: 7, note: '占配额 88%', share: { used: 7, of: 8 } },
        { label: '已用内存', value: 72, note: 'GB · 占配额 113%', share: { used: 72, of: 64 } },
        { label: '已用磁盘', value: 120, note: 'GB · 占配额 24%', share: { used: 120, of: 500 } },
      ])}
      <div class="card row">
        ${statusTag('ok', '运行中')} ${statusTag('warn', '启动中')} ${statusTag('bad', '告警中')}
        ${statusTag('info', '开发版')} ${statusTag('plain', '已停止')}
        <button type="button" class="small" @click=${explain}>查看配置</button>
      </div>
      <div class="card">${pageState({ state: 'failed', text: '环境服务没有应答', more: '其余数据不受影响。', act() {} })}</div>
      <div class="card">${pageState({ state: 'empty', text: '还没有登记宿主。', action: '登记宿主', act() {} })}</div>
    `,
  };
}
