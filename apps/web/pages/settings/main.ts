import '../client/page.ts';
import { whileBusy } from '#kit';
import { initModelCard, refreshModelCard } from '../cards/model-card.ts';
import { $ } from '../client/index.ts';
import { startAbilities } from './abilities/card.ts';
import { startHistory } from './history.ts';
import { startLooks } from './looks.ts';
import { startPlugins } from './plugins/library.ts';
import { startPluginMarket } from './plugins/market.ts';
import { hasConnected, loadRuntimeState, startRuntimeState } from './runtime-state.ts';
import { startServices } from './services/card.ts';
import { loadSchedules, startSchedules } from './settings-schedule.ts';
import { startSkills } from './skills.ts';
import { startUsage } from './usage.ts';
import { loadWorkspace, startWorkspace } from './workspace.ts';

startRuntimeState();
startWorkspace();
initModelCard();
startServices();
startSkills();
startUsage();
startHistory();
startLooks();
startPlugins();
startPluginMarket();
startAbilities({ saved: loadSchedules }); // one of the abilities is whether there are scheduled tasks at all
startSchedules();

$('reload').addEventListener('click', whileBusy(refresh));

/** Where nothing was ever read, there is nothing to keep either: all cards begin anew. */
async function refresh(): Promise<void> {
  if (!hasConnected()) return location.reload();
  await Promise.allSettled([loadRuntimeState(), loadWorkspace(), refreshModelCard()]);
}
