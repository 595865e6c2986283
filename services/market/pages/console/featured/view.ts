/*
 * Puts two editors that are saved separately, the featured slots and the announcement, on one page
 * behind a shared load. The catalog decides whether that load succeeds; a failure to read the apps
 * only reaches the slot editor, as text. Each successful save loads again, which refills both
 * editors.
 */
import { html } from 'lit';
import { form, readAddress, toast, type View } from '#kit';
import { listApps } from '../../calls/admin.ts';
import { announce } from '../../calls/catalog.ts';
import { whyNot } from '../../calls/market.ts';
import { readCatalog } from '../catalog/catalog.ts';
import { card, head, loaded } from '../parts.ts';
import { slots } from './slots.ts';

/** What the storefront puts in front: chosen apps and one line of news. */
export function pageFeatured(): View {
  // The arrow puts off reading `shown`, a `const` declared further down; passing `shown.load`
  // directly would throw here.
  const chosen = slots(() => shown.load());
  const announcement = form({
    fields: [
      {
        name: 'text',
        label: '公告内容',
        placeholder: '例如：本周五 20:00 平台例行维护',
        maxLength: 200,
        wide: true,
      },
      { name: 'enabled', label: '启用', kind: 'tick' },
    ],
    submit: '保存公告',
    busy: '保存中…',
    async send(values) {
      const reply = await announce(values);
      if (!reply.ok) return whyNot(reply);
      toast('公告已保存', 'ok');
      await shown.load();
    },
  });
  const shown = loaded('加载运营位…', async (signal) => {
    const [catalog, apps] = await Promise.all([readCatalog(signal), listApps(signal)]);
    if (catalog.ok && !signal.aborted) {
      chosen.take(catalog.data.featured, apps.ok ? apps.data.apps : whyNot(apps));
      announcement.set(catalog.data.announcement);
    }
    return catalog;
  });
  let away = true;
  addEventListener('hashchange', () => {
    // Once another path was seen this stays true until `enter` clears it, so coming back from
    // another page loads afresh.
    away ||= readAddress().path[0] !== 'featured';
  });
  return {
    id: 'featured',
    label: '运营位',
    enter() {
      // Whoever only had to log in again goes on with what isn't saved yet.
      if (away || !shown.value) void shown.load();
      away = false;
    },
    draw: () => html`
      ${head('运营位', '推荐位最多 6 个、按顺序展示；公告显示在门面工具栏下方', shown.load)}
      ${shown.shown(
        () => html`
          ${card({ title: '推荐位', hint: '只可选已上架应用；已下架应用会被保存拒绝', content: chosen.draw() })}
          ${card({ title: '公告', hint: '单行文本 ≤200 字；空文本强制关闭', content: announcement.element })}`,
      )}`,
  };
}
