/*
 * Lets the user confirm a clean-up in a layer, has the gateway remove all records of a session or
 * the broken ones, and brings the page in line with the result. `clean` sends one of two requests,
 * which both end in an `Outcome`, and `show` moves the layer from open to busy and on to done.
 * After a failure it goes back to open, so that the same button can try again.
 */
import { html, nothing } from 'lit';
import type { CleanupReport } from '#contracts/outcomes';
import { type Layer, layer, type Reply } from '#kit';
import { clearArtifacts, clearBrokenArtifacts } from '../../data/chat/artifacts.ts';
import { announce, S } from '../chat-state.ts';
import { dropCachedArts } from '../history/chat-cache.ts';
import { dropArts } from '../messages/artifacts/artifact-list.ts';

const ARTS_CLEAR_TEXT = {
  all: { title: '清理成果记录', text: '只清除会话里的成果卡片记录，不删除工作区文件；确认清理？' },
  broken: {
    title: '清理失效记录',
    text: '只清理文件已不存在（或已不可读）的成果记录，仍能读到的会保留；不删除任何文件。确认清理？',
  },
};

/** Asks before the records of a session's files are removed. No file is. */
export function cleanupDialog(sessionId: string, mode: 'all' | 'broken', reload: () => void): void {
  const { title, text } = ARTS_CLEAR_TEXT[mode];
  let state: 'open' | 'busy' | 'done' = 'open';
  let message = '';
  // `view` is assigned further down. That is early enough, because `show` is first called from a
  // click in the layer.
  const show = (next: typeof state, said: string) => {
    state = next;
    message = said;
    view.update();
  };
  const clean = async () => {
    show('busy', '正在清理…');
    const { ok, said, count } = await (mode === 'all' ? clearAll(sessionId) : clearBroken(sessionId));
    show(ok ? 'done' : 'open', said);
    // After a failure the cached records stay as they are, and nobody is told of a change.
    if (!ok) return;
    // The confirm button is left out once the state is done, so the focus moves to the button that
    // remains.
    view.element.querySelector<HTMLElement>('.leave-cleanup')?.focus();
    dropCachedArts(sessionId);
    if (mode === 'all') announce('artifacts-updated', { sessionId, cleared: count });
    else reload();
  };
  const view: Layer = layer({
    label: title,
    focus: '.primary',
    fixed: () => state === 'busy',
    content: () => html`<h2>${title}</h2>
      <p>${text}</p>
      <p class="message" role="status">${message}</p>
      <div class="actions">
        <button type="button" class="leave-cleanup" ?disabled=${state === 'busy'} @click=${() => view.close()}>
          ${state === 'done' ? '关闭' : '取消'}
        </button>
        ${
          state === 'done'
            ? nothing
            : html`<button type="button" class="primary danger" ?disabled=${state === 'busy'} @click=${clean}>确认清理</button>`
        }
      </div>`,
  });
}

/** What to say of a clean-up, and how many records it removed. */
interface Outcome {
  ok: boolean;
  said: string;
  count: number;
}

async function clearAll(sessionId: string): Promise<Outcome> {
  const reply = await clearArtifacts(sessionId);
  if (!reply.ok) return failure(reply);
  // The user may have gone to another session while the request ran. The cards on the page are
  // then not the ones that were cleared, and they stay.
  if (S.sessionId === sessionId) dropArts();
  const count = reply.data?.cleared || 0;
  const said = count ? `已清理 ${count} 条成果记录（工作区文件都还在）` : '没有可清理的成果记录';
  return { ok: true, said, count };
}

async function clearBroken(sessionId: string): Promise<Outcome> {
  const reply = await clearBrokenArtifacts(sessionId);
  if (!reply.ok) return failure(reply);
  const { checked = 0, removed = 0, kept = 0, removedIds = [] }: Partial<CleanupReport> = reply.data ?? {};
  if (S.sessionId === sessionId) dropArts(new Set(removedIds));
  // With 5 checked, 2 removed and 3 kept, the text names the 2 and the 3; with none removed it
  // names the 5 that were checked.
  const said = removed
    ? `已清理 ${removed} 条失效记录，保留 ${kept} 条可读记录（文件都没删）`
    : `没有失效记录（检查 ${checked} 条，全部可读）`;
  return { ok: true, said, count: removed };
}

function failure({ status, message, body }: Reply<unknown>): Outcome {
  // The first that isn't empty counts: the message, the body's reason, then the bare status. With
  // status 0 the gateway wasn't reached, and the reason goes unused.
  const reason = message || body?.reason || `HTTP ${status}`;
  const said = status ? `清理失败：${reason}（可以重试）` : '网关不可达，清理失败（可以重试）';
  return { ok: false, said, count: 0 };
}
