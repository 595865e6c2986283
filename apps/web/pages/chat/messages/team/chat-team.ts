import { turnTeam } from '../../../data/chat/teams.ts';
import { mergeApprovals } from '../approval/approval-area.ts';
import { type Bubble, byElement } from '../bubble.ts';
import { followSoon } from '../conversation.ts';
import { applyAgentEvent, applyAgents, cancelRunning, renderTeam } from './team-card.ts';
import {
  clip,
  membersFromEvents,
  membersFromTrace,
  mergeMember,
  mergeMembers,
  normalizeMember,
  oneLine,
  orderMembers,
  safeRelPath,
  TEAM_STATUS_TEXT,
} from './team-model.ts';
import {
  attributedApprovals,
  elapsedText,
  failureText,
  foldedText,
  progressText,
  roleText,
  teamCounts,
  teamTitle,
} from './team-texts.ts';
import { closeTeam, openTeam, TEAM_CANCEL_FALLBACK } from './team-view.ts';

export { applyAgentEvent, applyAgents, cancelRunning, closeTeam, openTeam, renderTeam };

/** Draws the team of a stored turn from its steps, and gives how many members it had. */
export function seedFromTrace(bubble: Bubble, trace: unknown): number {
  const members = membersFromTrace(trace);
  return members.length ? applyAgents(bubble, members, { final: true }) : 0;
}

interface StoredTurn {
  sessionId: string;
  /** Empty where the turn is not stored under an id. */
  turnId: string;
  trace: unknown;
}

/** Shows the team of a turn from the history: at once what its steps tell, then what the gateway knows of each member. */
export async function mountFromHistory(bubble: Bubble, { sessionId, turnId, trace }: StoredTurn): Promise<number> {
  const seeded = seedFromTrace(bubble, trace);
  if (!seeded || !sessionId || !turnId) return seeded;
  const reply = await turnTeam(sessionId, turnId);
  const agents = (reply.ok && reply.data?.agents) || [];
  if (!agents.length) return seeded;
  applyAgents(bubble, agents, { final: true, control: reply.data?.control });
  mergeTeamApprovals(bubble, agents);
  followSoon();
  return agents.length;
}

const STORED_WITHIN_MS = 10_000;
const LOOK_AGAIN_MS = 500;

interface EndedTurn {
  sessionId: string;
  turnId?: string;
  /** How many members it had. */
  members: number;
}

/** Shows the writes that the members of a turn asked for. The gateway knows all once it has stored the turn, after its end. */
export async function showHeldWrites(bubble: Bubble, { sessionId, turnId, members }: EndedTurn): Promise<void> {
  for (let waited = 0; sessionId && turnId && waited < STORED_WITHIN_MS; waited += LOOK_AGAIN_MS) {
    const reply = await turnTeam(sessionId, turnId);
    const agents = (reply.ok && reply.data?.agents) || [];
    if (mergeTeamApprovals(bubble, agents)) followSoon();
    if (agents.length >= members) return;
    await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS));
  }
}

/** Shows the writes that members asked for among those of the bubble, and gives how many it did not have yet. */
export function mergeTeamApprovals(bubble: Bubble, members: unknown[]): number {
  return mergeApprovals(bubble, attributedApprovals(members));
}

// For scripts beside the page and for the browser's console.
const DavudovTeam = {
  renderTeam: byElement(renderTeam),
  applyAgentEvent: byElement(applyAgentEvent),
  applyAgents: byElement(applyAgents),
  seedFromTrace: byElement(seedFromTrace),
  mountFromHistory: byElement(mountFromHistory),
  cancelRunning: byElement(cancelRunning),
  mergeTeamApprovals: byElement(mergeTeamApprovals),
  openTeam,
  closeTeam,
  attributedApprovals,
  normalizeMember,
  mergeMember,
  mergeMembers,
  membersFromEvents,
  membersFromTrace,
  teamCounts,
  progressText,
  teamTitle,
  foldedText,
  elapsedText,
  orderMembers,
  failureText,
  roleText,
  safeRelPath,
  clip,
  oneLine,
  TEAM_STATUS_TEXT,
  TEAM_CANCEL_FALLBACK,
};
Object.assign(globalThis, { DavudovTeam });
export default DavudovTeam;
