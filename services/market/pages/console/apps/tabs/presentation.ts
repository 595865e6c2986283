/*
 * Builds the form for an app's category, tags, featured flag and changelog. The values are
 * checked, sent under the app's ID and, once accepted, followed by a toast and the caller's
 * `saved`. The tag picker is a control of its own that keeps its state in the checkboxes and reads
 * them whenever its value is asked for. Choices come from the shared catalogue, completed with
 * what the app already has.
 */
import { html } from 'lit';
import type { AdminAppDetail } from '#contracts/market-admin';
import { type Control, form, mount, toast } from '#kit';
import { presentApp } from '../../../calls/catalog.ts';
import { whyNot } from '../../../calls/market.ts';
import { tagChip } from '../../../shared/pills.ts';
import { known } from '../../known.ts';

const MAX_TAGS = 5;

/** How the storefront shows an app. */
export function presentationForm(app: AdminAppDetail, saved: () => Promise<void>): HTMLElement {
  const { appId, category, featured, changelog } = app;
  const shown = form({
    fields: [
      {
        name: 'categoryId',
        label: '分类',
        kind: 'choice',
        value: category.id,
        // A function, so the catalogue is read when the form asks for the options and not when the
        // field is described.
        options: () =>
          withOwn(known.catalog?.categories, [category]).map(({ id, name }) => ({
            value: id,
            label: `${name}（${id}）`,
          })),
      },
      { name: 'tagIds', label: `标签（最多 ${MAX_TAGS} 个）`, control: tagPicker(app), wide: true },
      { name: 'featured', label: '推荐位（门面顶部推荐应用，最多 6 个）', kind: 'tick', value: featured, wide: true },
      {
        name: 'changelog',
        label: '更新日志（≤1000 字，门面详情里展示）',
        kind: 'area',
        value: changelog,
        maxLength: 1000,
        placeholder: '例如：修复泵房卡片在 1280 宽下的溢出',
        wide: true,
      },
    ],
    submit: '保存运营设置',
    busy: '保存中…',
    // An empty text means that nothing is wrong: five tags pass, six give the message.
    check: ({ tagIds }) => (tagIds.length > MAX_TAGS ? `标签最多 ${MAX_TAGS} 个` : ''),
    async send(values) {
      const reply = await presentApp(appId, values);
      return reply.ok ? undefined : whyNot(reply);
    },
    done() {
      toast('运营设置已保存（只影响门面展示）', 'ok');
      void saved();
    },
  });
  return shown.element;
}

function tagPicker({ tags }: AdminAppDetail): Control<string[]> {
  const element = document.createElement('div');
  element.className = 'tag-picker';
  // Queried anew at each use, because rendering can replace the boxes and a list kept from before
  // could hold old ones.
  const boxes = () => [...element.querySelectorAll('input')];
  mount(element, () => {
    const all = withOwn(known.catalog?.tags, tags);
    if (!all.length) return html`<span class="hint">还没有标签</span>`;
    // lit writes a bound property only when its value changes, and this gives the same answer at
    // each render. So ticks made by hand survive a redraw as long as the list of tags stays the
    // same.
    const ticked = (id: string) => tags.some((tag) => tag.id === id);
    return all.map(
      (tag) => html`<label><input type="checkbox" value=${tag.id} .checked=${ticked(tag.id)}>${tagChip(tag)}</label>`,
    );
  });
  return {
    element,
    get value() {
      return boxes()
        .filter(({ checked }) => checked)
        .map(({ value }) => value);
    },
    clear() {
      for (const box of boxes()) box.checked = false;
    },
  };
}

/** What there is to choose from. Where the catalogue could not be read, saving must not take away what the app has. */
function withOwn<Entry extends { id: string }>(all: readonly Entry[] = [], own: readonly Entry[]): Entry[] {
  // With a and b in the catalogue and b and c on the app, the result is a, b, c: the catalogue's
  // entries win, and nothing appears twice.
  return [...all, ...own.filter(({ id }) => !all.some((entry) => entry.id === id))];
}
