import { html, nothing, render, type TemplateResult } from 'lit';
import type { TeamControl } from '#contracts/chat';
import { mergeMember, mergeMembers, oneLine, orderMembers, TEAM_STATUS_TEXT, type TeamMember } from './team-model.ts';
import { failureText, foldedText, progressText, roleText, teamCounts, teamTitle, timeText } from './team-texts.ts';
import { markHtml, openTeam } from './team-view.ts';

/** What a bubble shows of the sub-agents of its turn. */
interface TeamCardState {
  agents: TeamMember[];
  /** Whether single members can be cancelled, once the gateway has said so. */
  control: TeamControl | undefined;
  /** The turn is over. */
  final: boolean;
  /** The reader's own choice; without one the card is open while the turn runs. */
  expanded: boolean | undefined;
}

interface TeamNews {
  final?: boolean;
  control?: TeamControl;
}

const CARDS = new WeakMap<HTMLElement, TeamCardState>();

function stateOf(bubble: HTMLElement): TeamCardState {
  let state = CARDS.get(bubble);
  if (!state) {
    state = { agents: [], control: undefined, final: false, expanded: undefined };
    CARDS.set(bubble, state);
  }
  return state;
}

/** Takes one event of a running turn, and gives how many members are new by it. */
export function applyAgentEvent(bubble: HTMLElement, event: { kind: string }): number {
  if (event.kind !== 'agent') return 0;
  const state = stateOf(bubble);
  const before = state.agents.length;
  state.agents = mergeMember(state.agents, event);
  renderTeam(bubble);
  return state.agents.length - before;
}

/** Takes a whole list of members, and gives how many the bubble has then. */
export function applyAgents(bubble: HTMLElement, list: unknown[], news: TeamNews = {}): number {
  const state = stateOf(bubble);
  state.agents = mergeMembers(state.agents, list);
  renderTeam(bubble, news);
  return state.agents.length;
}

/** The user has stopped the turn, and with it the members still at work. Gives how many. */
export function cancelRunning(bubble: HTMLElement): number {
  const state = CARDS.get(bubble);
  const running = state?.agents.filter(({ status }) => status === 'running') ?? [];
  for (const member of running) member.status = 'cancelled';
  if (running.length) renderTeam(bubble, { final: true });
  return running.length;
}

/** Draws the card of a bubble whose turn has sub-agents, and gives how many. */
export function renderTeam(bubble: HTMLElement, { final, control }: TeamNews = {}): number {
  const state = stateOf(bubble);
  state.control = control ?? state.control;
  state.final ||= final === true;
  const members = orderMembers(state.agents);
  if (members.length) render(cardHtml(bubble, state, members), cardOf(bubble));
  return members.length;
}

function cardOf(bubble: HTMLElement): HTMLElement {
  const known = bubble.querySelector<HTMLElement>('.team-card');
  if (known) return known;
  const card = document.createElement('div');
  card.className = 'team-card';
  card.role = 'group';
  card.ariaLabel = '本轮的智能体团队';
  const files = bubble.querySelector('.msg-arts');
  const answer = bubble.querySelector('.body');
  if (files) files.before(card);
  else if (answer) answer.after(card);
  else bubble.append(card);
  return card;
}

function cardHtml(bubble: HTMLElement, state: TeamCardState, members: TeamMember[]): TemplateResult {
  const expanded = state.expanded ?? !state.final;
  const { control } = state;
  const open = (index: number) => openTeam({ agents: state.agents, index, control, bubble });
  const toggle = () => {
    state.expanded = !expanded;
    renderTeam(bubble);
  };
  return html`<header>
      <b>${teamTitle(members)}</b>
      <span class="team-progress">${progressText(members)}</span>
      <button type="button" class="small quiet" aria-expanded=${expanded} @click=${toggle}>
        ${expanded ? '收起' : '展开'}
      </button>
      <button type="button" class="small quiet" aria-label="查看子智能体详情" @click=${() => open(0)}>查看</button>
    </header>
    ${
      expanded
        ? html`<div class="team-members">${members.map((member, index) => rowHtml(member, () => open(index)))}</div>`
        : html`<p class="team-folded">${foldedText(members)}${teamCounts(members).files ? '（查看）' : nothing}</p>`
    }`;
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
