/*
 * Checks events, plans and thing models by going from a list to one of its entries. The plan
 * section starts the plan it found and looks up the resulting instance; the model section opens
 * the details of the first model. Each step takes its id from the reply before it, and where that
 * id is missing the section ends early, so the number of checks in a run can vary.
 */
import { recordsIn } from '#common';
import { succeeded } from '../lib/ask.ts';
import { type Context, NORTHBOUND, operator, shown } from './context.ts';

const EVER = 'startTime=0&endTime=9999999999999';

export async function checkEvents({ ask, check }: Context): Promise<void> {
  const found = await ask('GET', `${NORTHBOUND}/event/query?${EVER}&page=1&pageSize=10`);
  // If the reply has no total, undefined > 0 is false, and the check fails without throwing.
  const total = found.json?.data?.total;
  check('事件查询有数据', total > 0, `total=${total}`);
  check('事件统计可用', succeeded(await ask('GET', `${NORTHBOUND}/event/statistics?${EVER}`)));
}

export async function checkPlans({ ask, check }: Context): Promise<void> {
  const { json } = await ask('POST', `${NORTHBOUND}/plan/list`, { body: { page: 1, pageSize: 10 } });
  // The list is accepted under three names. An empty items still wins over plans, because ??
  // passes over null and undefined only.
  const { items, plans, list } = json?.data ?? {};
  const [plan] = recordsIn(items ?? plans ?? list);
  check('预案列表非空', plan, shown(json?.data, 120));

  const planId = plan?.planId ?? plan?.id ?? plan?.code;
  if (!planId) return;
  const started = await ask('POST', `${NORTHBOUND}/plan/start`, { body: { planId, operator } });
  check('预案可启动', succeeded(started), shown(started.json));

  const instanceId = started.json?.data?.instanceId ?? started.json?.data?.id;
  if (!instanceId) return;
  const detail = await ask('POST', `${NORTHBOUND}/plan/instance/detail`, { body: { instanceId } });
  check('预案实例可查', succeeded(detail), shown(detail.json));
}

export async function checkModels({ ask, check }: Context): Promise<void> {
  const models = '/meta/v2/thing-models';
  const { json } = await ask('GET', `${models}?systemCode=BAS&page=1&pageSize=10`);
  const [model] = recordsIn(json?.data?.items ?? json?.data?.list);
  check('物模型列表非空', model, shown(json));

  const code = model?.code ?? model?.modelCode;
  if (!code) return;
  // The code comes from the gateway's data and may hold characters such as & or #, which would
  // break the query unencoded.
  const detail = await ask('GET', `${models}/detail?systemCode=BAS&code=${encodeURIComponent(String(code))}`);
  check('物模型详情可查', succeeded(detail), shown(detail.json));
}
