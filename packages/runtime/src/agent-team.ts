export {
  type AgentDispatch,
  agentsFromEvents,
  agentsFromTrace,
  approvalFromText,
  childIdFromResult,
  roleOfTool,
  SUBAGENT_TOOLS,
} from './agent-team/dispatches.ts';
export {
  readRecentSessions,
  sessionDirName,
  sessionDirNameLegacy,
  sessionsRootOf,
  summarizeSession,
} from './agent-team/sessions.ts';
export { AGENT_PROMPT_MAX, AGENT_RESULT_MAX, clipText, oneLine } from './agent-team/text.ts';
export {
  AGENT_FILES_MAX,
  AGENT_MAX_DEPTH,
  AGENT_MAX_MEMBERS,
  AGENT_STATUSES,
  hasRunningAgents,
  relPathInside,
  structureFromSessions,
  teamCounts,
} from './agent-team/tree.ts';
