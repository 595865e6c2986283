/*
 * Opens the forms in which categories and tags are made or changed. Each function serves both
 * cases: with a record it edits that one and locks the identifier, without one it creates. The
 * form's `send` calls the market and passes the reply back through `refusalOf`; once the form is
 * done, a toast tells of success and the boolean tells the caller whether to load the list again.
 */
import type { AdminCatalogView } from '#contracts/market-admin';
import { TAG_COLORS, type TagColor } from '#contracts/market-catalog';
import { formDialog, type Reply, toast } from '#kit';
import * as catalog from '../../calls/catalog.ts';
import { whyNot } from '../../calls/market.ts';

export type Category = AdminCatalogView['categories'][number];
export type Tag = AdminCatalogView['tags'][number];

/**
 * The pattern allows 2 to 24 characters: one letter, then 1 to 23 letters, digits or hyphens.
 */
const ID_LABEL = '标识（[a-z][a-z0-9-]{1,23}）';

/** Edits a category, or makes one. False: whoever was asked left it. */
export async function openCategoryModal(category?: Category): Promise<boolean> {
  const saved = await formDialog({
    title: category ? '编辑分类' : '新增分类',
    subtitle: category ? category.id : '标识创建后不可修改',
    fields: [
      {
        name: 'id',
        label: ID_LABEL,
        placeholder: '如 dashboard',
        value: category?.id ?? '',
        disabled: Boolean(category),
        reasons: ['bad_category_id', 'category_exists'],
      },
      nameField('如 数据看板', category?.name),
      { name: 'order', label: '排序', kind: 'number', value: category?.order ?? 100 },
    ],
    submit: '保存',
    async send({ id, name, order: typed }) {
      // An order left blank is saved as 0, although the form of a new category starts with 100.
      const order = typed ?? 0;
      // An update takes the identifier from the record and not from the form, whose field is
      // disabled then.
      const saving = category
        ? catalog.updateCategory(category.id, { name, order })
        : catalog.createCategory({ id, name, order });
      // A reply with status 0 becomes a message from `whyNot`. Any other goes back unchanged,
      // because the form compares its reason with the `reasons` of the fields.
      return refusalOf(await saving);
    },
  });
  if (saved) toast(category ? '分类已更新' : '分类已新增', 'ok');
  // Null is the one result that stands for a form that was left; whatever else comes back counts
  // as saved.
  return saved !== null;
}

/** The same for a tag. */
export async function openTagModal(tag?: Tag): Promise<boolean> {
  const saved = await formDialog({
    title: tag ? '编辑标签' : '新增标签',
    subtitle: tag ? tag.id : '颜色只能从枚举里选',
    fields: [
      {
        name: 'id',
        label: ID_LABEL,
        placeholder: '如 pump',
        value: tag?.id ?? '',
        disabled: Boolean(tag),
        reasons: ['bad_tag_id', 'tag_exists'],
      },
      nameField('如 泵房', tag?.name),
      {
        name: 'color',
        label: '颜色',
        kind: 'choice',
        value: tag?.color ?? 'gray',
        options: TAG_COLORS.map((color) => ({ value: color, label: color })),
      },
    ],
    submit: '保存',
    async send({ id, name, color: chosen }) {
      // The form hands the choice over as plain text; the cast rests on the options being built
      // from `TAG_COLORS`.
      const color = chosen as TagColor;
      const saving = tag ? catalog.updateTag(tag.id, { name, color }) : catalog.createTag({ id, name, color });
      return refusalOf(await saving);
    },
  });
  if (saved) toast(tag ? '标签已更新' : '标签已新增', 'ok');
  return saved !== null;
}

/**
 * Both forms share this field, hence the refusal reasons of categories and of tags together.
 * Without a value, as for a new record, it starts empty.
 */
const nameField = (placeholder: string, value = '') =>
  ({
    name: 'name',
    label: '名称（1–20 字）',
    placeholder,
    value,
    required: '名称不能为空',
    reasons: ['bad_category_name', 'bad_tag_name'],
  }) as const;

/** The form finds the field that a refusal is about. */
const refusalOf = (reply: Reply<unknown>) => (reply.status === 0 ? whyNot(reply) : reply);
