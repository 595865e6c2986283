import type { GateCheck, Review, VersionPlace } from '#contracts/market-apps';
import { latest, type Reply, toast } from '#kit';
import { releaseOf, reviewVersion } from '../../calls/apps.ts';
import { whyNot } from '../../calls/market.ts';

/** A version under review, with what is known of it and what becomes of it. */
export interface Desk {
  readonly place: VersionPlace;
  /** What the gates found; null until they have answered, and when they can't: then nothing can be decided. */
  readonly checks: readonly GateCheck[] | null;
  /** Why there are none. */
  readonly fault: string;
  readonly loading: boolean;
  readonly sending: '' | 'approve' | 'reject';
  /** Stands beside the buttons. */
  message: string;
  /** What the developer is told with a rejection, as it is typed. */
  comment: string;
  /** Lets the gates look, and decides nothing. Without `probe` the app's own back end is left alone. */
  examine(probe?: boolean): Promise<void>;
  /** Publishes the version. `ack` names the gates that a person lets pass, and why. */
  approve(ack?: Record<string, { reason: string }>): Promise<void>;
  /** Sends it back to its developer. */
  reject(): Promise<void>;
}

interface DeskOptions {
  redraw: () => void;
  /** Somebody can still read the message. */
  isShown: () => boolean;
  decided: () => void;
  /** What to say of a refusal, where that differs. */
  refused?: (reply: Reply<unknown>) => string;
}

/** The gates ask an app's back end, the data service and the systems' catalogue. */
const GATES_MS = 60_000;

export function reviewDesk(place: VersionPlace, { redraw, isShown, decided, refused = refusalOf }: DeskOptions): Desk {
  const newest = latest();
  const name = `${place.appId}@${place.version}`;
  const state = {
    checks: null as GateCheck[] | null,
    fault: '',
    loading: true,
    sending: '' as Desk['sending'],
    message: '',
    comment: '',
  };
  const change = (part: Partial<typeof state>) => {
    Object.assign(state, part);
    redraw();
  };
  const decide = async (
    review: Omit<Review, keyof VersionPlace>,
    timeoutMs: number,
  ): Promise<Reply<unknown> | null> => {
    const sending = review.decision;
    newest(); // what the gates said before must not replace what they say now
    change({ sending, message: sending === 'approve' ? '发布中…' : '驳回中…', loading: false });
    const reply = await reviewVersion({ ...place, ...review }, { timeoutMs });
    state.sending = '';
    if (!reply.ok) return reply;
    change({ message: '' });
    decided();
    return null;
  };
  const explain = (message: string, reply: Reply<unknown>) => {
    change({ message, checks: checksIn(reply) ?? state.checks });
    if (!isShown()) toast(message, 'bad');
  };
  return Object.assign(state, {
    place,
    async examine(probe = true) {
      const signal = newest();
      change({ loading: true });
      const trying = { ...place, decision: 'approve', comment: '', probe, dryRun: true } as const;
      const reply = await reviewVersion(trying, { signal, timeoutMs: GATES_MS });
      if (signal.aborted) return;
      const checks = reply.ok ? checksIn(reply) : null;
      change({ loading: false, checks, fault: checks ? '' : whyNot(reply) });
    },
    async approve(ack?: Record<string, { reason: string }>) {
      if (!state.checks || state.sending) return;
      const reply = await decide({ decision: 'approve', comment: '', ack }, 0); // a market may be set to deploy what is approved
      if (reply) return explain(refused(reply), reply);
      toast(`已发布 ${name}`, 'ok');
      void sayIfHidden(place.appId);
    },
    async reject() {
      if (!state.checks || state.sending) return;
      const comment = state.comment.trim();
      if (!comment) return change({ message: '驳回必须写意见' });
      const reply = await decide({ decision: 'reject', comment }, GATES_MS);
      if (!reply) return toast(`已驳回 ${name}，退回开发版`, 'ok');
      explain(whyNot(reply), reply);
    },
  });
}

const READING_MS = 8000;

/** An approved version is not online by itself, and whoever approved it may look for it in vain. */
async function sayIfHidden(appId: string): Promise<void> {
  const reply = await releaseOf(appId);
  if (!reply.ok || (reply.data.listingState === 'listed' && reply.data.version)) return;
  const text = `${appId} 还没有公开：管理员在应用的「版本」里点「发布到线上」后，访客才能看到`;
  toast(text, 'warn', READING_MS);
}

/** What a reply says of the gates; null when it says nothing. */
function checksIn({ body }: Reply<unknown>): GateCheck[] | null {
  const found = body?.checks ?? body?.detail?.checks;
  return Array.isArray(found) ? found : null;
}

/** Why a version was not published; what matters most is also said in passing. */
export function refusalOf(reply: Reply<unknown>): string {
  if (reply.status === 409) toast('该版本状态已变化，请刷新', 'warn');
  if (reply.status !== 422) return whyNot(reply);
  toast('审核关未通过，未发布', 'bad');
  const failed = (checksIn(reply) ?? []).filter(({ ok }) => ok === false).map(({ name, id }) => name || id);
  return `硬关未过：${failed.join('、') || reply.message || '审核未通过'}`;
}
