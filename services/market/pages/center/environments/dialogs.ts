/*
 * Asks for and sends the two changes that can be made to environments here: creating one and
 * setting its type. Both dialogs share the type field, the tick for production and the rules in
 * `isSettled` and `typeOf`, so production needs the same confirmation in either. Each resolves to
 * true only once the change is made, and the caller then reloads the page.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { ENVIRONMENT_WORK_MS } from '#contracts/environment-work';
import { changeVm, createVm, ENV_TYPE_LABEL, ENV_TYPES, type EnvType } from '#contracts/environments';
import { type Field, formDialog, toast } from '#kit';
import { askBehind } from '../../calls/market.ts';
import { here, page, writeFault } from '../session.ts';
import { envTypeText } from '../words.ts';

/**
 * Both writes are sent with this time limit.
 */
const WORK = { timeoutMs: ENVIRONMENT_WORK_MS.page };

/** Below it, the tick shows while a production environment is chosen. */
const typeField = (label: string, value: EnvType, options = ENV_TYPE_LABEL) =>
  ({
    name: 'envType',
    label,
    kind: 'choice',
    value,
    options: ENV_TYPES.map((type) => ({ value: type, label: options[type] })),
  }) as const satisfies Field;

/**
 * Its name has to stay the same as in `Chosen`, since the form's values reach `isSettled` and
 * `typeOf` under the names of the fields.
 */
const CONFIRMATION = {
  name: 'confirmProd',
  label: '我确认这是生产环境（prod 必须二次确认）',
  kind: 'tick',
} as const satisfies Field;

interface Chosen {
  envType: string;
  confirmProd: boolean;
}

/**
 * Holds the dialog back while production is chosen and the tick is missing; for other types the
 * tick does not matter.
 */
const isSettled = ({ envType, confirmProd }: Chosen) => envType !== 'prod' || confirmProd;

/**
 * The confirmation goes along only with production. Somebody who ticks it and then changes to test
 * sends `{ envType: 'test' }`, without the leftover tick.
 */
function typeOf({ envType, confirmProd }: Chosen) {
  const type = envType as EnvType;
  return type === 'prod' ? { envType: type, confirmProd } : { envType: type };
}

/**
 * Gives the complaint, or '' if there is none: with a least of 256, "128" yields "至少 256" and
 * "256" passes. Empty text passes too, because `createEnvironment` puts a default in its place.
 */
const atLeast = (least: number) => (text: string) => (text && Number(text) < least ? `至少 ${least}` : '');

/** Makes an environment; true once there is one. */
export async function createEnvironment(): Promise<boolean> {
  const made = await formDialog({
    title: '新建环境',
    fields: [
      { name: 'name', label: '名称', placeholder: '城西站-水泵看板-01' },
      { name: 'cpu', label: 'vCPU', kind: 'number', value: 1, min: 1, check: atLeast(1) },
      { name: 'memMB', label: '内存 MB', kind: 'number', value: 1024, min: 256, check: atLeast(256) },
      { name: 'diskGB', label: '磁盘 GB', kind: 'number', value: 20, min: 1, check: atLeast(1) },
      { name: 'host', label: '宿主', kind: 'choice', options: [{ value: '', label: '自动调度' }] },
      typeField('环境类型（手选，系统不推断）', 'test', { ...ENV_TYPE_LABEL, test: `${ENV_TYPE_LABEL.test}（默认）` }),
      CONFIRMATION,
    ],
    submit: '创建',
    busy: '创建中…',
    ready: isSettled,
    // The rest of the values goes through `typeOf`, which picks out the type and the confirmation.
    async send({ name, cpu, memMB, diskGB, ...type }) {
      // These repeat the starting values of the fields, for a number that somebody has emptied.
      const size = { cpu: cpu ?? 1, memMB: memMB ?? 1024, diskGB: diskGB ?? 20 };
      const vm = { name: name || '未命名环境', ...size, ...typeOf(type) };
      const reply = await askBehind(createVm, {}, vm, WORK);
      // Undefined means success; otherwise the fault is handed back to the dialog.
      return reply.ok ? undefined : writeFault('创建', reply);
    },
  });
  if (made) toast(`已创建环境（${envTypeText(made.envType)}）`, 'ok');
  return made !== null;
}

/**
 * A null type means that nobody has set one yet.
 */
interface Environment {
  id: string;
  name: string;
  envType: EnvType | null;
}

/** Says what an environment is for; true once it is said. */
async function setType({ id, name, envType }: Environment): Promise<boolean> {
  // An environment without a type starts at the first of `ENV_TYPES`, though the subtitle still
  // shows its present state.
  const set = await formDialog({
    title: `设置环境类型 · ${name || id}`,
    subtitle: `envType 只能人工指定，系统不会按名称/用途推断。当前：${envTypeText(envType)}`,
    fields: [typeField('环境类型', envType ?? ENV_TYPES[0]), CONFIRMATION],
    submit: '保存',
    busy: '保存中…',
    ready: isSettled,
    async send(chosen) {
      const reply = await askBehind(changeVm, { id }, typeOf(chosen), WORK);
      return reply.ok ? undefined : writeFault('保存', reply);
    },
  });
  if (set) toast(`已设为 ${envTypeText(set.envType)}`, 'ok');
  return set !== null;
}

/** For administrators; nobody else may say it. */
export function typeButton(environment: Environment): TemplateResult | typeof nothing {
  // Others get nothing in place of the button, so callers can put the result straight into a cell
  // or a line.
  if (here.role !== 'admin') return nothing;
  // Reloads only after a change, so closing the dialog leaves the page as it was.
  const open = async () => {
    if (await setType(environment)) page.reload();
  };
  return html`<button type="button" class="small" @click=${open}>设置类型</button>`;
}
