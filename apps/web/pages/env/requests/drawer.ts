/*
 * Opens the form for an environment request: empty, filled from an earlier request to send that
 * one again, or filled as a copy. `openCreate` shows the drawer first and then reads the user's
 * apps into a shared `apps` object, which the app field consults whenever it is drawn or checked.
 * On sending, the values become a draft, the user confirms it, and the draft goes to the service.
 * After success the drawer closes and the list of requests opens at the new entry.
 */
import { html, nothing } from 'lit';
import type { EnvRequest, EnvRequestDraft } from '#contracts/market-environments';
import { confirm, drawer, type Form, form } from '#kit';
import { sendEnvRequest } from '../../data/apps/environments.ts';
import { requireAccount } from '../account.ts';
import { httpError, noticeSignedOut } from '../faults.ts';
import { load } from '../load.ts';
import { setView } from '../navigation.ts';
import { toast } from '../say.ts';
import { state } from '../state.ts';
import { loadCreateApps, type OwnApps } from './own-apps.ts';

/** What an earlier request is taken up for: to be sent again, or as the pattern of a new one. */
interface Earlier {
  request?: EnvRequest;
  copy?: boolean;
}

/**
 * `prod` is listed but can't be picked, so that its label can say where such an environment is
 * made.
 */
const TYPES = [
  { value: 'dev', label: 'dev · 开发' },
  { value: 'test', label: 'test · 测试' },
  { value: 'staging', label: 'staging · 预发' },
  { value: 'prod', label: 'prod · 对外正式环境（需在环境管理员后台创建）', disabled: true },
];

/**
 * Used twice: as the first values of the form, and by `createPayload` for a number field left
 * empty.
 */
const USUAL = { cpu: 1, memMB: 512, diskGB: 10 };
/**
 * The messages and hints of the field state this 6 in words of their own, so a change has to reach
 * them too.
 */
const SHORTEST_REASON = 6;

/** The form in which the user asks for an environment. */
export async function openCreate({ request, copy = false }: Earlier = {}): Promise<void> {
  if (!(await requireAccount()) || document.querySelector('dialog[open]')) return; // the first of two clicks opened it
  if (state.canWrite === false) return toast('当前账号只读，不能申请算力', 'bad');
  // Only a request to be sent again stays here. A copy fills the fields but leaves this undefined,
  // so no id is sent and a new request arises.
  const resent = copy ? undefined : request;
  const texts = textsFor(resent, copy);
  // `loadCreateApps` changes this very object later; the fields hold on to it, so it must not be
  // replaced by another.
  const apps: OwnApps = { hint: '从「我的应用」读取；只能为自己的应用申请算力' };
  const inner = form({
    fields: fieldsFor(request, apps),
    submit: texts.submit,
    failed: resent ? '重新提交失败' : '提交失败',
    send: async (values, _button, sending) => {
      // The draft is made before the question, so the user confirms the numbers that will really
      // be sent, defaults included.
      const draft = createPayload(values);
      if (!(await confirm({ ...questionFor(draft, resent), ready: true }))) return sending.say('');
      sending.say(resent ? '正在重新提交…' : '正在提交申请…');
      const reply = await sendEnvRequest(draft, resent?.id);
      noticeSignedOut(reply);
      // A refusal leaves the drawer open with all values, ready for another try.
      if (!reply.ok) return `${httpError(reply)}（可直接重试）`;
      sending.say('');
      shown.close();
      await showSent(reply.data.request ?? resent, draft.name, resent !== undefined);
    },
    back: () => html`<button type="button" @click=${() => shown.close()}>取消</button>`,
  });
  const shown = drawer({
    title: texts.title,
    subtitle: texts.subtitle,
    content: () => html`
      ${resent?.rejectReason ? html`<p class="notice bad"><b>上次被驳回</b> ${resent.rejectReason}</p>` : nothing}
      ${inner.element}`,
    focus: 'input',
  });
  // Awaited only after the drawer is open, so that the user can begin to type; the redraw then
  // brings in the hint and the suggestions.
  await loadCreateApps(apps);
  inner.redraw();
}

function textsFor(resent: EnvRequest | undefined, copy: boolean) {
  if (resent) {
    // `attempt` counts the submissions so far: a request sent once has 1, and this says 第 2 次提交.
    const round = `第 ${resent.attempt + 1} 次提交`;
    const subtitle = `修改后回到「待审批」，审批人看到的是这张申请单的最新版本（${round}）`;
    return { title: '编辑并重新提交', subtitle, submit: '重新提交' };
  }
  if (copy) {
    const subtitle = '按这张旧申请的值新建一张待审批申请；旧单状态不变';
    return { title: '复制为新申请', subtitle, submit: '提交申请' };
  }
  const subtitle = '提交后由环境管理员审批；通过后环境会自动出现在「我的算力」里';
  return { title: '申请环境', subtitle, submit: '提交申请' };
}

function fieldsFor(request: EnvRequest | undefined, apps: OwnApps) {
  // Empty text counts as 1 and passes, as the default is filled in later. "0" and "1.5" are
  // refused: "0" is a non-empty string, so `||` doesn't replace it.
  const whole = (text: string) =>
    Number(text || 1) >= 1 && Number.isInteger(Number(text || 1)) ? '' : '至少 1，填整数';
  return [
    {
      name: 'name',
      label: '名称',
      value: request?.name,
      placeholder: '如 pump-card-demo 后端',
      required: '请填写环境名称',
      maxLength: 60,
      wide: true,
    },
    {
      name: 'appId',
      label: '绑定应用',
      value: request?.appId,
      placeholder: '选择你名下的应用（必填）',
      required: '请选择所属应用：算力必须挂在你的应用上',
      // Reads `apps` at the time of the check, not when the fields are built, when the apps aren't
      // known yet.
      check: (appId: string) => notOwn(appId, apps),
      suggestions: () => (apps.found ?? []).map(({ appId, name }) => ({ value: appId, label: name })),
      // A getter, because the hint changes once the apps are read; a plain value would keep the
      // first text.
      get hint() {
        return apps.hint;
      },
      wide: true,
    },
    {
      name: 'envType',
      label: '类型',
      kind: 'choice',
      value: request?.envType ?? 'test',
      options: TYPES,
      hint: 'prod 不可在客户端申请；对外正式环境请走环境管理员后台。',
      wide: true,
    },
    { name: 'cpu', label: 'vCPU', kind: 'number', value: request?.cpu || USUAL.cpu, min: 1, check: whole },
    {
      name: 'memMB',
      label: '内存（MB）',
      kind: 'number',
      value: request?.memMB || USUAL.memMB,
      min: 128,
      // Empty passes, since the default of 512 follows. 192 is 3 × 64 and passes; 200 leaves 8
      // over and is refused, and 64 is below the minimum.
      check: (text: string) => (text && (Number(text) < 128 || Number(text) % 64) ? '至少 128，且是 64 的倍数' : ''),
    },
    {
      name: 'diskGB',
      label: '磁盘（GB）',
      kind: 'number',
      value: request?.diskGB || USUAL.diskGB,
      min: 1,
      check: whole,
    },
    {
      name: 'reason',
      label: '用途 / 申请理由',
      kind: 'area',
      value: request?.reason,
      placeholder: '例如：水泵故障对比大屏联调，需要 test 环境验证接口（至少 6 个字）',
      check: (text: string) =>
        text.length < SHORTEST_REASON ? '请填写用途/申请理由（至少 6 个字），方便管理员判断' : '',
      hint: '管理员按用途判断规格是否合适；至少 6 个字。',
      maxLength: 200,
      wide: true,
    },
  ] as const;
}

/** Why an environment can't be asked for this app. When the user's apps couldn't be read, the market decides. */
function notOwn(appId: string, { found }: OwnApps): string {
  // Also the case while the apps are still being read, so a quick user isn't held up. An empty
  // list is different: it is known that there are none.
  if (!found) return '';
  if (!found.length) return '先在「我的应用」提交一次应用，算力必须挂在应用上';
  if (found.some((app) => app.appId === appId)) return '';
  return '这不是你的应用：请从下拉列表选择市场上你自己的应用';
}

function createPayload(values: Form<ReturnType<typeof fieldsFor>>['values']): EnvRequestDraft {
  const { cpu, memMB, diskGB } = values;
  const envType = values.envType as EnvRequestDraft['envType'];
  // `??` fills in only what is null or undefined, so a 0 would go through here; it is the checks
  // of the fields that keep it out.
  return { ...values, envType, cpu: cpu ?? USUAL.cpu, memMB: memMB ?? USUAL.memMB, diskGB: diskGB ?? USUAL.diskGB };
}

function questionFor({ name, envType, cpu, memMB, diskGB, appId }: EnvRequestDraft, resent: EnvRequest | undefined) {
  if (resent) {
    const round = `第 ${resent.attempt + 1} 次提交`;
    const text = `把「${name}」的修改重新提交审批？这张单会回到「待审批」（${round}），管理员会看到你改了什么。`;
    return { title: '重新提交申请', text, action: '重新提交' };
  }
  const wish = `${envType}，${cpu} vCPU / ${memMB} MB / ${diskGB} GB，绑定应用 ${appId}`;
  const text = `提交「${name}」（${wish}）的算力申请？提交后由环境管理员审批，通过后环境自动创建。`;
  return { title: '申请环境', text, action: '提交申请' };
}

async function showSent(request: EnvRequest | undefined, name: string, again: boolean): Promise<void> {
  toast(again ? `已重新提交：${name}（回到待审批）` : `申请已提交：${name}（等环境管理员审批）`, 'ok');
  // Set before the view changes, so that the request is already unfolded when the list is drawn.
  if (request) state.expandedReq = request.id;
  setView('requests');
  // `setView` draws nothing when the list was already showing; the load brings the new entry and a
  // redraw in either case.
  await load();
}
