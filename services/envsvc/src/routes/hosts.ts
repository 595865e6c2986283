/*
 * Connects remote hosts to the job queue and lists the hosts for everybody else. An agent reports
 * itself, takes a job and later sends in its result under the job's id; all three calls pass the
 * agent gate and meet in the shared `jobs`. The group is public to the service's usual check
 * because the gate asks for another token.
 */
import { asRecord, Refusal, sameSecret, textOf } from '#common';
import type { AgentJobResult } from '#contracts/environment-agents';
import * as calls from '#contracts/environment-agents';
import { listHosts } from '#contracts/environments';
import { type RouteContext, type RouteSpec, routeGroup, serve } from '#server';
import { hostViews } from '../hosts/views.ts';
import type { Parts } from '../parts.ts';
import { usage } from '../store/quota.ts';

export function hostRoutes(parts: Parts): RouteSpec[] {
  const { settings, store } = parts;
  return [
    ...routeGroup({ public: true, caller: agentGate(settings.agentToken) }, agentRoutes(parts)),
    serve(listHosts, {}, () => ({
      hosts: hostViews(parts),
      usage: usage(store.vms()),
      quota: settings.quota,
    })),
  ];
}

/** Agents have a token of their own, which opens nothing else. */
function agentGate(token: string) {
  // The missing setting is looked at first, so that a closed interface is told apart from a wrong
  // token: 503 against 401.
  return ({ req }: RouteContext) => {
    if (!token) throw new Refusal('agent_disabled', '未配置 ENV_AGENT_TOKEN，agent 接口关闭');
    if (sameSecret(textOf(req.headers['x-agent-token']), token)) return;
    throw new Refusal('agent_token_invalid', '缺少或错误的 X-Agent-Token');
  };
}

const MOST_RESULT_BYTES = 8 << 20;

function agentRoutes({ jobs }: Parts): RouteSpec[] {
  return [
    serve(calls.reportAgent, {}, ({ body }) => {
      const { hostId: given, version, run } = asRecord(body);
      const hostId = textOf(given);
      if (!hostId) throw new Refusal('host_required', 'hostId 必填');
      // Comes after the check, so a report without a host id leaves no trace among the jobs.
      jobs.heartbeat(hostId, textOf(version), textOf(run));
      return { hostId, online: true };
    }),
    serve(calls.takeJob, {}, ({ query }) => ({ job: jobs.take(query.hostId ?? '') })),
    serve(calls.finishJob, { limit: MOST_RESULT_BYTES }, ({ params, body }) => {
      const id = params.id;
      if (!jobs.finish(id, resultIn(asRecord(body)))) throw new Refusal('job_not_found', `任务不存在：${id}`);
      return { id, done: true };
    }),
  ];
}

/**
 * Success is the default: `{}` becomes `{ ok: true, result: null }`, and nothing but a literal
 * `false` makes a failure.
 */
function resultIn({ ok, result, error }: Record<string, unknown>): AgentJobResult {
  return ok === false ? { ok, error: textOf(error) } : { ok: true, result: result ?? null };
}
