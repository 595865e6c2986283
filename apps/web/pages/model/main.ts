import '../client/page.ts';
import { initModelCard, refreshModelCard } from '../cards/model-card.ts';
import { $, say } from '../client/index.ts';

initModelCard();
$('reload').addEventListener('click', async () => {
  try {
    await refreshModelCard();
  } catch (fault) {
    say('cfgMsg', (fault as Error).message, 'bad');
  }
});
