import type { TeamControl } from '#contracts/chat';

/** Why a page offers no button to cancel a single member of a team. */
const TEAM_CANCEL = {
  supported: false,
  reason:
    '当前引擎（headless 一次性进程）没有单独取消子智能体的控制通道，成员详情里不提供取消按钮；要中断请用气泡上的「停止」结束整轮。',
} as const;

export function teamControl(): TeamControl {
  return { cancelSupported: TEAM_CANCEL.supported, cancelReason: TEAM_CANCEL.reason };
}
