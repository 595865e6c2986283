import '../client/page.ts';
import { whileBusy } from '#kit';
import { initModelCard, refreshModelCard } from '../cards/model-card.ts';
import { $ } from '../client/index.ts';
import { startAbilities } from './abilities/card.ts';
import { startHistory } from './history.ts';
import { startLooks } from './looks.ts';
import { startPlugins } from './plugins/library.ts';
import { startPluginMarket } from './plugins/market.ts';
import { loadRuntimeState, startRuntimeState } from './runtime-state.ts';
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

$('reload').addEventListener(
  'click',
  whileBusy(() => Promise.allSettled([loadRuntimeState(), loadWorkspace(), refreshModelCard()])),
);
