/*
 * Runs the review of one version in a dialog. The desk holds the findings of the gates, the
 * message and the rejection text; `confirmation` holds what the person has ticked and typed. Both
 * are changed in place, and `shown.update()` draws the dialog from them again. Opening it starts a
 * dry run; the two buttons then hand over to the desk, which reports success through `decided`,
 * and that closes the dialog. The caller's promise is resolved from `onClose` alone.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { live } from 'lit/directives/live.js';
import { dialog, type Layer, pageState, type Reply, toast } from '#kit';
import { card } from '../parts.ts';
import { awaiting, checkList, checkSummary, confirmed } from './checks.ts';
import { type Desk, refusalOf, reviewDesk } from './desk.ts';
import { stagingCard } from './staging.ts';

const SHORTEST_REASON = 6;

/** What a person says of the gates that no machine can decide. */
interface Confirmation {
  given: boolean;
  /** As it is typed. */
  reason: string;
}

type Change = (part: Partial<Confirmation>) => void;

/**
 * Shows what the gates say of a version under review, and where it runs; there somebody confirms what only a person can,
 * and decides. Ends with the dialog, and with what is still under way then; true when it was decided.
 */
export function openReviewModal(appId: string, version: string): Promise<boolean> {
  return new Promise((resolve) => {
    const place = { appId, version };
    const confirmation: Confirmation = { given: false, reason: '' };
    const staging = stagingCard(place);
    // The decision started last. `onClose` waits for it, so closing the dialog during a
    // publication still gives the caller the true result.
    let deciding: Promise<void> | undefined;
    let isDecided = false;
    const desk = reviewDesk(place, {
      redraw: () => shown.update(),
      isShown: () => shown.open,
      decided() {
        isDecided = true;
        shown.close();
      },
      refused,
    });
    const change: Change = (part) => {
      Object.assign(confirmation, part);
      // An earlier refusal or hint no longer fits once the confirmation changes.
      desk.message = '';
      shown.update();
    };
    const publish = () => {
      // The button only looks locked and stays clickable, so that this message can say what is
      // lacking.
      if (desk.checks && isLacking(desk, confirmation)) {
        desk.message = `这一版有一关需要管理员确认：请勾选「我已核实这一关」并填写至少 ${SHORTEST_REASON} 个字的确认理由，再点「通过并发布」`;
        shown.update();
      } else if (!desk.sending) deciding = desk.approve(acknowledgements(desk, confirmation));
    };
    const sendBack = () => {
      // A second call would return at once and replace the running promise in `deciding`; closing
      // the dialog would then end too early, with false.
      if (!desk.sending) deciding = desk.reject();
    };
    const shown: Layer = dialog({
      title: '审核发布',
      subtitle: `${appId}@${version}`,
      wide: true,
      content: () => html`
        ${probeRow(desk)} ${staging} ${evidence(desk, confirmation)}
        ${desk.checks && awaiting(desk.checks).length ? confirmationCard(confirmation, change) : nothing}
        ${commentBox(desk)}`,
      foot: () => html`
        <p class="grow ${desk.sending ? 'hint' : 'fault'}" role="status">${desk.message}</p>
        <button type="button" @click=${() => shown.close()}>关闭</button>
        <button type="button" class="primary ${isLacking(desk, confirmation) ? 'locked' : ''}" ?disabled=${!desk.checks}
          aria-busy=${desk.sending === 'approve'} @click=${publish}>通过并发布</button>
        <button type="button" class="danger" ?disabled=${!desk.checks} aria-busy=${desk.sending === 'reject'}
          @click=${sendBack}>驳回退回开发版</button>`,
      // `isDecided` is read after the wait and not at closing, because it may turn true in
      // between.
      onClose: () => void Promise.resolve(deciding).then(() => resolve(isDecided)),
    });
    // Has to come after `shown` is assigned: `examine` redraws before its first await, and that
    // already calls `shown.update()`.
    void desk.examine();
  });
}

/** Somebody has to confirm a gate first. */
function isLacking({ checks }: Desk, { given, reason }: Confirmation): boolean {
  // Spaces at the ends don't count: five characters between blanks are too few, six will do.
  // Without an open gate nothing is lacking, whatever was typed.
  return awaiting(checks ?? []).length > 0 && !(given && reason.trim().length >= SHORTEST_REASON);
}

/**
 * Gives each open gate the same reason: for gates `a` and `b` the result is an entry under either
 * id. Undefined when none is open, so an approval without confirmation carries no entries.
 */
function acknowledgements({ checks }: Desk, { reason }: Confirmation): Record<string, { reason: string }> | undefined {
  const open = awaiting(checks ?? []);
  return open.length ? Object.fromEntries(open.map(({ id }) => [id, { reason: reason.trim() }])) : undefined;
}

/**
 * The market may ask for a confirmation that the dry run didn't show. The desk takes over the
 * checks in such a reply, if it has any, and the confirmation card can then appear.
 */
function refused(reply: Reply<unknown>): string {
  if (reply.body?.error !== 'gate_required_ack') return refusalOf(reply);
  toast('需要管理员确认后才能发布', 'warn');
  return '这一版还有关需要管理员确认：勾选下方「管理员确认」并写清理由后再点「通过并发布」';
}

function probeRow(desk: Desk): TemplateResult {
  // The box starts ticked to match the default of `examine`. Each change asks the gates again, and
  // the newest question replaces one that is still running.
  const examine = ({ currentTarget }: Event) => void desk.examine((currentTarget as HTMLInputElement).checked);
  return html`
    <label class="row"><input type="checkbox" checked @change=${examine}>重跑探测（CS 后台健康检查等）</label>
    <p class="hint">打开弹窗只发 dryRun，不会改状态；只有显式点「通过并发布」才发布。</p>`;
}

function evidence({ checks, fault, loading }: Desk, { given, reason }: Confirmation): TemplateResult {
  const content = () => {
    if (loading) return pageState({ state: 'loading', text: '读取逐关证据…' });
    if (!checks) return html`<p class="notice bad" role="alert">${fault}</p>`;
    // A preview of the record. The desk's own checks stay as they are, so the gates remain open
    // there and the confirmation card doesn't vanish when the box is ticked.
    const shown = given ? confirmed(checks, reason.trim()) : checks;
    return html`${checkSummary(shown)} ${checkList(shown)}`;
  };
  return card({ title: '逐关证据', content: content() });
}

function confirmationCard({ given, reason }: Confirmation, change: Change): TemplateResult {
  const tick = ({ currentTarget }: Event) => change({ given: (currentTarget as HTMLInputElement).checked });
  const type = ({ currentTarget }: Event) => {
    const typed = (currentTarget as HTMLInputElement).value;
    // Typing a reason ticks the box as well; emptying the field doesn't untick it.
    change({ reason: typed, given: given || typed.trim() !== '' });
  };
  // `live` compares with what the control really holds, since the person changes it between two
  // drawings.
  return card({
    title: '管理员确认',
    hint: '只有人才能拍板的关，确认理由会写进审核记录与审计',
    content: html`
      <label class="row">
        <input type="checkbox" .checked=${live(given)} @change=${tick}>我已核实这一关，同意在确认后发布
      </label>
      <label class="field">确认理由（至少 ${SHORTEST_REASON} 个字，会写进审核记录）
        <textarea rows="2" placeholder="该应用无自有后台，数据经客户端注入，已确认" .value=${live(reason)}
          @input=${type}></textarea>
      </label>
      <p class="hint">没有自有后台的应用（数据由客户端直接取）本来就不需要探测后台；确实有后台的，请先在内网确认地址后再发布。</p>`,
  });
}

function commentBox(desk: Desk): TemplateResult {
  const type = ({ currentTarget }: Event) => {
    // Kept without a redraw. The field isn't bound back to the desk, so drawing the dialog again
    // leaves the typed text alone; the desk trims it when rejecting and refuses a blank one.
    desk.comment = (currentTarget as HTMLTextAreaElement).value;
  };
  return html`
    <label class="field part">驳回意见（驳回必填）
      <textarea rows="2" placeholder="例如：能力说明与数据范围不一致，请补充" @input=${type}></textarea>
    </label>`;
}
