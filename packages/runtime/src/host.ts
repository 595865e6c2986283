export { codeRoot as ROOT } from '#common';
export { classifyError } from '#contracts/agent-failures';
export { readWorkspaceDir } from '#profile';
export {
  agentEntryIn,
  bundledDsh,
  readRuntimeConfig,
  resolveApiKey,
  resolveDsh,
  resolveModelConfig,
  resolveNode,
} from './launch/agent.ts';
export { buildLaunch } from './launch/launch.ts';
export { patchFiles, sweepPatchFiles } from './launch/patch-files.ts';
export { fixedPatch } from './launch/patches.ts';
export { ask, askStream, askStreamInner } from './turn/ask.ts';
export { boundedToolResult, boundToolInput, boundToolResult } from './turn/bounds.ts';
export { applyModeGuard, DETAIL_FOLDER, saveDetail } from './turn/length-guard.ts';
export type { FileAccess, TurnOptions } from './turn/options.ts';
export { extractAnswer } from './turn/output.ts';
export { stopAnswer, stopJob } from './turn/queue.ts';
