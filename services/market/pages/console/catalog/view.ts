/*
 * Draws the page on which categories and tags are listed, added, changed and deleted. One load
 * fills both tables, because both lists come in the same catalogue. Every change goes through a
 * dialog or a confirmation first, then to the market, and ends with loading the catalogue again,
 * so the tables show what the market has and are not patched by hand. That also brings the app
 * counts up to date.
 */
import { html, type TemplateResult } from 'lit';
import { confirm, dataTable, toast, type View, whileBusy } from '#kit';
import { deleteCategory, deleteTag } from '../../calls/catalog.ts';
import { whyNot } from '../../calls/market.ts';
import { tagChip } from '../../shared/pills.ts';
import { card, head } from '../parts.ts';
import { loadedCatalog } from './catalog.ts';
import { type Category, openCategoryModal, openTagModal, type Tag } from './dialogs.ts';

const IN_USE = '内置「其他」不可删除（可改名）；被应用引用的分类删除会返回 409，先把应用改到其他分类。';
const COLORS = '颜色枚举 teal / blue / green / amber / violet / gray；被引用的标签删除会返回 409。';

/** The categories and tags by which people find apps. */
export function pageCatalog(): View {
  // The tables are declared further down. This works because the callback runs after a load has
  // replied, when both exist.
  const shown = loadedCatalog('加载分类与标签…', ({ categories, tags }) => {
    categoryTable.show(categories);
    tagTable.show(tags);
  });
  // Takes the promise of a dialog that is already open. Leaving the dialog gives false and spares
  // the load.
  const edit = async (answer: Promise<boolean>) => {
    if (await answer) await shown.load();
  };
  // The word does double duty: it goes into the texts and also picks the call, so it has to match
  // the kind of record passed with it.
  const remove = async (what: '分类' | '标签', { id, name }: Category | Tag) => {
    const title = `删除${what}`;
    const text = `删除${what}「${name}」？被应用引用时会被拒绝。`;
    if (!(await confirm({ title, text, action: '删除', danger: true }))) return;
    const reply = await (what === '分类' ? deleteCategory(id) : deleteTag(id));
    // After a refusal nothing was deleted, so the tables stay as they are and no load follows.
    if (!reply.ok) return toast(whyNot(reply), 'bad');
    toast(`${what}已删除`, 'ok');
    await shown.load();
  };
  // Both arguments are functions, so that nothing opens or is deleted while the row is drawn. Null
  // for `drop` leaves the delete button out.
  const actions = (change: () => Promise<boolean>, drop: (() => Promise<void>) | null) => html`
    <button type="button" class="small" @click=${() => edit(change())}>编辑</button>
    ${drop ? html`<button type="button" class="small danger" @click=${whileBusy(drop)}>删除</button>` : ''}`;

  const categoryTable = dataTable<Category>({
    label: '应用分类',
    key: ({ id }) => id,
    empty: '还没有分类',
    columns: [
      { title: '标识', class: 'code', value: ({ id }) => id },
      {
        title: '名称',
        value: ({ name }) => name,
        // The mark for built-in categories is added to the cell alone; the column's value remains
        // the bare name.
        cell: ({ name, builtin }) => html`${name} ${builtin ? html`<span class="hint">内置</span>` : ''}`,
      },
      { title: '排序', class: 'number', value: ({ order }) => order },
      {
        title: '应用数（已上架 / 总数）',
        class: 'number',
        // The cell shows two numbers, such as 3 / 5, but the column's value is the total, here 5.
        value: ({ appCount }) => appCount,
        cell: ({ publishedCount, appCount }) => `${publishedCount} / ${appCount}`,
      },
      {
        title: '操作',
        class: 'actions',
        // A built-in category can be edited but gets no delete button, in line with the note below
        // the table.
        cell: (one) => actions(() => openCategoryModal(one), one.builtin ? null : () => remove('分类', one)),
      },
    ],
  });
  const tagTable = dataTable<Tag>({
    label: '标签',
    key: ({ id }) => id,
    empty: '还没有标签',
    columns: [
      { title: '标识', class: 'code', value: ({ id }) => id },
      { title: '名称', value: ({ name }) => name, cell: tagChip },
      { title: '颜色', value: ({ color }) => color },
      { title: '应用数', class: 'number', value: ({ appCount }) => appCount },
      {
        title: '操作',
        class: 'actions',
        cell: (one) =>
          actions(
            () => openTagModal(one),
            () => remove('标签', one),
          ),
      },
    ],
  });
  // The button's word is the last two characters of the title: 应用分类 gives 新增分类, and 标签 gives 新增标签.
  // A title that does not end in its two-character noun would get a wrong button.
  const part = (title: string, add: () => Promise<boolean>, table: HTMLElement, note: string): TemplateResult =>
    card({
      title,
      tools: html`<button type="button" @click=${() => edit(add())}>新增${title.slice(-2)}</button>`,
      content: html`${table}<p class="hint">${note}</p>`,
    });

  return {
    id: 'catalog',
    label: '分类与标签',
    enter: () => void shown.load(),
    draw: () => html`
      ${head('分类与标签', '只影响门面展示，不改变应用状态', shown.load)}
      ${shown.shown(
        () => html`
          ${part('应用分类', () => openCategoryModal(), categoryTable.element, IN_USE)}
          ${part('标签', () => openTagModal(), tagTable.element, COLORS)}`,
      )}`,
  };
}
