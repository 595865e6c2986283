/** What the chat shows of a held write. It is approved in the data service's workbench, never here. */
export {
  _resetAdminBase,
  applyAdminBase,
  approvalAdminBase,
  approvalUrl,
  currentAdminBase,
  ensureAdminBase,
} from './admin-base.ts';
export { approvalCardHtml, approvalCardsHtml, approvalStatusText } from './approval-card.ts';
export { type ApprovalCard, approvalsFromSteps, dedupeApprovals, parseApproval } from './approval-records.ts';
