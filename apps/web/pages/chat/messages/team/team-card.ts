import { html, nothing, type TemplateResult } from 'lit';
import type { TeamControl } from '#contracts/chat';
import { type Bubble, change } from '../bubble.ts';
import {
  mergeMember,
  mergeMembers,
  oneLine,
  orderMembers,
  TEAM_STATUS_TEXT,
  type Team,
  type TeamMember,
} from './team-model.ts';
import { failureText, foldedText, progressText, roleText, teamCounts, teamTitle, timeText } from './team-texts.ts';
import { markHtml, openTeam } from './team-view.ts';

interface TeamNews {
  final?: boolean;
  control?: TeamControl;
}

const NO_TEAM: Team = { agents: [], control: undefined, final: false, expanded: undefined };

/** Takes one event of a running turn, and gives how many members are new by it. */
export function applyAgentEvent(bubble: Bubble, event: { kind: string }): number {
  if (event.kind !== 'agent') return 0;
  const team = bubble.team ?? NO_TEAM;
  const agents = mergeMember(team.agents, event);
  change(bubble, { team: { ...team, agents } });
  return agents.length - team.agents.length;
}

/** Takes a whole list of members, and gives how many the turn has then. */
export function applyAgents(bubble: Bubble, list: unknown[], news: TeamNews = {}): number {
  return renderTeam(bubble, news, mergeMembers(bubble.team?.agents ?? [], list));
}

/** The user has stopped the turn, and with it the members still at work. Gives how many. */
export function cancelRunning(bubble: Bubble): number {
  const { team = NO_TEAM } = bubble;
  const running = team.agents.filter(({ status }) => status === 'running');
  const agents = team.agents.map((one) => (running.includes(one) ? { ...one, status: 'cancelled' as const } : one));
  if (running.length) change(bubble, { team: { ...team, agents, final: true } });
  return running.length;
}

/** Takes what is known of a turn's sub-agents, and gives how many there are. */
export function renderTeam(bubble: Bubble, news: TeamNews = {}, agents = bubble.team?.agents ?? []): number {
  const team = bubble.team ?? NO_TEAM;
  const control = news.control ?? team.control;
  change(bubble, { team: { ...team, agents, control, final: team.final || news.final === true } });
  return agents.length;
}

/** The card of a message whose turn has sub-agents. */
export function teamHtml(bubble: Bubble): TemplateResult | typeof nothing {
  const { team } = bubble;
  if (!team?.agents.length) return nothing;
  const { control, agents } = team;
  const members = orderMembers(agents);
  const { failed, files } = teamCounts(members);
  const expanded = team.expanded ?? !team.final;
  const open = (index: number) => openTeam({ agents, index, control, bubble });
  const toggle = () => change(bubble, { team: { ...team, expanded: !expanded } });
  return html`<div class="team-card" role="group" aria-label="本轮的智能体团队">
    <header>
      <b>${teamTitle(members)}</b>
      <span class="team-progress ${failed ? 'failed' : ''}">${progressText(members)}</span>
      <button type="button" class="small quiet" aria-expanded=${expanded} @click=${toggle}>
        ${expanded ? '收起' : '展开'}
      </button>
      <button type="button" class="small quiet" aria-label="查看子智能体详情" @click=${() => open(0)}>查看</button>
    </header>
    ${
      expanded
        ? html`<div class="team-members">${members.map((member, index) => rowHtml(member, () => open(index)))}</div>`
        : html`<p class="team-folded">${foldedText(members)}${files ? '（查看）' : nothing}</p>`
    }
  </div>`;
}

function rowHtml(member: TeamMember, open: () => void): TemplateResult {
  const { name, role, status } = member;
  return html`<button type="button" class="team-member" aria-label="查看 ${name || roleText(role)} 的详情" @click=${open}>
    ${markHtml(status)}
    <span class="team-name">${name || '子智能体'}</span>
    <span class="team-role">${roleText(role)}</span>
    <span class="team-sub cut">${sayingOf(member)}</span>
    <span class="team-status ${status}">${TEAM_STATUS_TEXT[status]}</span>
    <span class="team-time">${timeText(member)}</span>
  </button>`;
}

/** What a member does, or what came of it, in a line. */
function sayingOf(member: TeamMember): string {
  if (member.status === 'running') return '正在执行…';
  return failureText(member) || oneLine(member.resultSummary, 60) || '没有返回结论';
}
