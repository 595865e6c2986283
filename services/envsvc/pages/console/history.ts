/*
 * Shows the latest releases with their outcome and, folded away, their steps. The list asks the
 * source `releases` for up to 50 records, and after loading it passes a deployment id found among
 * them to `nameEnvironment`, so the caller learns it from the same reply. The view itself changes
 * no release.
 */
import { html } from 'lit';
import { type EnvRelease, listReleases } from '#contracts/environment-releases';
import { pageHead, titled, twoLines, type View } from '#kit';
import { list, rowsOf } from './list.ts';
import { ensure } from './loads.ts';
import { refreshButton } from './refresh-button.ts';
import { outcomeTag, stepRows } from './steps.ts';
import { timeText } from './words.ts';

/** `nameEnvironment` is told which deployment the records come from. */
export function history(nameEnvironment: (id: string) => void, redraw: () => void): View {
  const releases = list<EnvRelease>({
    label: '发布历史',
    key: ({ id }) => id,
    source: 'releases',
    most: 50,
    load: rowsOf(listReleases, 'releases', { limit: 50 }),
    hint: '最近 50 条',
    sum: (rows) => `最近 ${rows.length} 条`,
    redraw,
    loaded(rows) {
      // The first record with a deployment id is taken, so records without one are passed over;
      // when none has it, the callback is not called.
      const named = rows.find(({ environmentId }) => environmentId);
      if (named) nameEnvironment(named.environmentId);
    },
    columns: [
      { title: '时间', value: ({ at }) => at, cell: ({ at }) => timeText(at) },
      { title: '环境', value: ({ vmId }) => vmId, cell: ({ vmId, id }) => twoLines(vmId || '—', id), class: 'code' },
      {
        title: '应用',
        value: ({ appId }) => appId,
        cell: ({ appId, version, environmentId }) => twoLines(`${appId || '—'} @ ${version || '—'}`, environmentId),
      },
      {
        title: '结果',
        value: ({ ok }) => (ok ? '成功' : '失败'),
        // The second argument is the wording for a failure, which also tells whether a rollback
        // followed.
        cell: ({ ok, rolledBack }) => outcomeTag(ok, rolledBack ? '失败（已回滚）' : '失败'),
      },
      {
        title: '步骤',
        // A record may lack `steps`; its count then reads 0.
        cell: ({ steps }) =>
          html`<details><summary>${steps?.length ?? 0} 步 · 展开明细</summary>${stepRows(steps)}</details>`,
        class: 'long',
      },
    ],
    empty: '还没有发布记录。到「发布」页发起一次发布。',
  });

  return {
    id: 'history',
    label: '历史',
    group: '环境与发布',
    enter: () => void ensure('releases'),
    draw: () => html`
      ${pageHead({ title: '历史', line: '发布记录与逐步明细；展开「步骤」可查看每一步的状态、耗时与错误原文', tools: refreshButton('releases') })}
      ${titled({ title: '发布历史', hint: releases.hint, content: releases.element })}`,
  };
}
