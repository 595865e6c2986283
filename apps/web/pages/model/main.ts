import '../client/page.ts';
import { initModelCard, refreshModelCard } from '../cards/model-card.ts';
import { $ } from '../client/index.ts';

initModelCard();
$('reload').addEventListener('click', async () => {
  try {
    await refreshModelCard();
  } catch (fault) {
    $('cfgMsg').textContent = (fault as Error).message;
    $('cfgMsg').className = 'bad';
  }
});
